/** The part of the package that `x11.ts` uses; it brings no types of its own. */
declare module 'x11' {
  export interface Display {
    readonly client: Client;
    readonly screen: readonly { readonly root: number }[];
  }
  export interface Property {
    readonly data: Buffer;
  }
  export type Reply<Result> = (error: Error | null, result: Result) => void;
  export interface Client {
    on(event: 'error' | 'end', listener: () => void): void;
    InternAtom(onlyIfExists: boolean, name: string, reply: Reply<number>): void;
    GetProperty(
      remove: 0 | 1,
      window: number,
      name: number,
      type: number,
      offset: number,
      length: number,
      reply: Reply<Property>,
    ): void;
    ChangeProperty(mode: 0, window: number, name: number, type: number, unitBits: 32, data: Buffer): void;
    GetInputFocus(reply: Reply<unknown>): void;
    SendEvent(window: number, propagate: 0 | 1, eventMask: number, event: Buffer): void;
    MapWindow(window: number): void;
    UnmapWindow(window: number): void;
    terminate(): void;
  }
  const x11: { createClient(options: { display?: string }, ready: Reply<Display>): void };
  export default x11;
}
