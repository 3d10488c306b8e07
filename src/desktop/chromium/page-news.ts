import type { EditMenuTexts } from '../port.ts';

/** What the scripts in a page are told about it. */
export interface PageScriptOptions {
  readonly origin: string;
  /** The random name of the events between the two worlds. */
  readonly channel: string;
  readonly ownTitleBar: boolean;
  readonly systemTitleBar: boolean;
  readonly editMenu: EditMenuTexts | undefined;
}

/** What a page tells the host beside its requests. */
export type PageNews =
  | { kind: 'started'; key: string; url: string }
  | { kind: 'resized' }
  | { kind: 'quit' }
  | { kind: 'focus'; isFocused: boolean }
  | { kind: 'file'; id: number }
  | { kind: 'outsideAddress'; url: string }
  | ({ kind: 'drag' } & DragStart)
  | { kind: 'edit'; command: string };

/** The user took the window at this point of its page, or by these edges: compass letters such as "ne". */
export interface DragStart {
  edges: string;
  x: number;
  y: number;
}

export type Tell = (news: PageNews) => void;
