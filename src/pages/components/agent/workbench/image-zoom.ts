/** How a picture lies in its viewer: drawn at `scale`, its middle moved by `x` and `y`. */
export interface ImageView {
  readonly scale: number;
  readonly x: number;
  readonly y: number;
}

export const fittedView: ImageView = { scale: 1, x: 0, y: 0 };

const SMALLEST = 0.1;
const LARGEST = 5;

/** The point of the picture under the pointer stays there; `pointer` is measured from the middle of the viewer. */
export function zoomAt({ scale, x, y }: ImageView, wanted: number, pointer: { x: number; y: number }): ImageView {
  const next = Math.min(Math.max(wanted, SMALLEST), LARGEST);
  if (Math.abs(next - 1) <= 0.001) return fittedView;
  const growth = next / scale;
  return { scale: next, x: pointer.x - (pointer.x - x) * growth, y: pointer.y - (pointer.y - y) * growth };
}

/** Of pixels, lines and pages. */
const unitSizes = [1, 16, 100];

/** A pinch on a touch pad comes as a turn with the control key, in small steps. */
export const zoomOfWheel = ({ deltaY, deltaMode, ctrlKey }: WheelEvent): number =>
  Math.exp(-deltaY * (unitSizes[deltaMode] ?? 1) * (ctrlKey ? 0.012 : 0.005));
