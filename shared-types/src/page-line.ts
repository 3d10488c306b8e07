/**
 * The private line between a page of the program and the host, laid by the desktop shell: text up, text down.
 * What the texts mean is settled above it, on both ends.
 */
export interface PageLine {
  request(text: string): Promise<string>;
  /** Blocks the page until the host has answered. */
  requestSync(text: string): string;
  onPush(listener: (text: string) => void): void;
  /** The local path of a picked or dropped file; empty for one that a script made. */
  pathOf(file: object): Promise<string>;
}
