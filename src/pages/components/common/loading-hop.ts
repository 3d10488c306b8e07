/** The movement of the loading figure: it squashes, rises, turns a little and lands. */
export const hopPeriod = 1120;
/** The figure is on its way up when it first shows; in parts of the period. */
export const startOffset = 0.22;

/**
 * The three parts of the period meet at nearly equal shapes, so a change at one end needs its
 * neighbour changed too. Flight starts at height 1.112 against 1.115 at the end of take-off, and
 * ends at 1.137 against 1.135 at the start of landing. Landing ends at exactly the 1.14 by 0.78
 * with which take-off starts, which closes the loop.
 */
const takeOffEnd = 0.105;
const flightEnd = 0.91;
const liftHeight = 124;

interface Shape {
  readonly width: number;
  readonly height: number;
  /** 0 on the ground, 1 at the top. */
  readonly lift?: number;
  readonly drift?: number;
  readonly rotation?: number;
}

/** The styles of figure and shadow at a phase from 0 to 1. */
export function hopAt(phase: number, direction: 1 | -1) {
  const { width, height, lift = 0, drift = 0, rotation = 0 } = shapeAt(phase, direction);
  const scaled = (value: number): number => round(value, 4);
  return {
    actor: `translate(calc(-50% + ${round(drift, 3)}px), ${round(-liftHeight * lift, 3)}px) rotate(${round(rotation, 3)}deg)`,
    deformer: `scale(${scaled(width)}, ${scaled(height)})`,
    shadow: {
      transform: `translate(-50%) scale(${scaled(1 - 0.44 * lift)}, ${scaled(1 - 0.28 * lift)})`,
      opacity: String(round(0.3 - 0.19 * lift, 3)),
      filter: `blur(${round(4 + 3 * lift, 2)}px)`,
    },
  };
}

function shapeAt(phase: number, direction: 1 | -1): Shape {
  if (phase < takeOffEnd) {
    const time = phase / takeOffEnd;
    const eased = smootherstep(time);
    const wave = Math.sin(Math.PI * time);
    return { width: blend(1.14, 0.945, eased) - 0.012 * wave, height: blend(0.78, 1.115, eased) + 0.024 * wave };
  }
  if (phase < flightEnd) {
    const time = (phase - takeOffEnd) / (flightEnd - takeOffEnd);
    const distance = Math.abs(1 - 2 * time);
    // Lift rises steeply and lingers near the top: a quarter into the flight the distance is 0.5
    // and the lift already 0.89, about 110 of the 124 pixels.
    const lift = 1 - distance ** 3.2;
    // Follows the slope of the lift curve, so the stretch is greatest at both ends of the flight
    // and gone at the top.
    const speed = distance ** 2.2;
    // The last term is 0 until time 0.76, as smoothstep clamps, then adds up to 0.025 to lead into
    // the landing.
    const height = 1 - 0.018 * lift + 0.112 * speed ** 1.35 + 0.025 * smoothstep((time - 0.76) / 0.24);
    return {
      height,
      width: 1 / Math.sqrt(height),
      lift,
      drift: direction * 1.8 * lift,
      rotation: direction * 1.55 * lift - 0.65 * Math.sin(2 * Math.PI * time),
    };
  }
  const time = (phase - flightEnd) / (1 - flightEnd);
  const eased = 1 - (1 - time) ** 3;
  const wave = 0.025 * Math.sin(Math.PI * time) * (1 - time);
  return { width: blend(0.935, 1.14, eased) + wave, height: blend(1.135, 0.78, eased) - 0.75 * wave };
}

const clamped = (value: number): number => Math.min(1, Math.max(0, value));
const smoothstep = (value: number): number => clamped(value) ** 2 * (3 - 2 * clamped(value));
/**
 * Without a clamp, unlike smoothstep, so the value must lie from 0 to 1.
 */
const smootherstep = (value: number): number => value ** 3 * (value * (6 * value - 15) + 10);
const blend = (from: number, to: number, part: number): number => from + (to - from) * part;
const round = (value: number, digits: number): number => Number(value.toFixed(digits));
