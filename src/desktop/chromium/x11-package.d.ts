/** The part of the package that `x11.ts` uses; it brings no types of its own. */
declare module 'x11' {
  export interface Display {
    readonly client: Client;
    readonly screen: readonly { readonly root: number }[];
    readonly min_keycode: number;
    readonly max_keycode: number;
  }
  export interface Property {
    readonly data: Buffer;
  }
  export interface Pointer {
    readonly rootX: number;
    readonly rootY: number;
    readonly keyMask: number;
  }
  export interface TestExtension {
    readonly KeyPress: number;
    readonly KeyRelease: number;
    readonly ButtonPress: number;
    readonly ButtonRelease: number;
    readonly MotionNotify: number;
    FakeInput(type: number, key: number, time: number, window: number, x: number, y: number): void;
  }
  export interface Geometry {
    readonly xPos: number;
    readonly yPos: number;
  }
  export interface WindowEvent {
    readonly name: string;
    readonly wid: number;
    readonly atom: number;
    readonly width: number;
  }
  export type Reply<Result> = (error: Error | null, result: Result) => void;
  export interface Client {
    on(event: 'error' | 'end', listener: () => void): void;
    on(event: 'event', listener: (event: WindowEvent) => void): void;
    off(event: 'event', listener: (event: WindowEvent) => void): void;
    ChangeWindowAttributes(window: number, values: { eventMask: number }): void;
    AllocID(): number;
    GetGeometry(window: number, reply: Reply<Geometry>): void;
    CreateWindow(window: number, parent: number, x: number, y: number, width: number, height: number): void;
    ReparentWindow(window: number, parent: number, x: number, y: number): void;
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
    QueryPointer(window: number, reply: Reply<Pointer>): void;
    GetKeyboardMapping(first: number, count: number, reply: Reply<number[][]>): void;
    require(extension: 'xtest', reply: Reply<TestExtension>): void;
    terminate(): void;
  }
  const x11: { createClient(options: { display?: string }, ready: Reply<Display>): void };
  export default x11;
}
