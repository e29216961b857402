// The part of the package `x11` that the application uses; the package itself has no types.

declare module 'x11' {
  type Reply<T> = (error: Error | null, reply: T) => void;
  export type Event = {
    name: string;
    wid: number;
    /** The same for what extensions tell. */
    window?: number;
    atom?: number;
    x?: number;
    overrideRedirect?: boolean;
    width?: number;
    height?: number;
  };
  export type Image = { depth: number; data: Buffer };
  export type Client = {
    /** The numbers that the server has given to names. */
    atoms: Readonly<Record<string, number>>;
    on(event: 'event', listener: (event: Event) => void): void;
    on(event: 'error', listener: (error: Error) => void): void;
    on(event: 'end', listener: () => void): void;
    require(name: string, loaded: Reply<unknown>): void;
    terminate(): void;
    InternAtom(onlyIfExists: boolean, name: string, reply: Reply<number>): void;
    GetSelectionOwner(selection: number, reply: Reply<number>): void;
    ChangeWindowAttributes(window: number, values: { eventMask?: number; backgroundPixel?: number }): void;
    ChangeProperty(mode: 0, window: number, name: number, type: number, units: 8 | 16 | 32, data: Buffer): void;
    DeleteProperty(window: number, name: number): void;
    GetProperty(
      remove: 0,
      window: number,
      name: number,
      type: 0,
      offset: number,
      length: number,
      reply: Reply<{ type: number; data: Buffer }>,
    ): void;
    SendEvent(window: number, propagate: 0, mask: number, event: Buffer): void;
    MapWindow(window: number): void;
    UnmapWindow(window: number): void;
    QueryPointer(window: number, reply: Reply<{ rootX: number; rootY: number; childX: number; childY: number }>): void;
    QueryTree(window: number, reply: Reply<{ children: number[] }>): void;
    GetGeometry(window: number, reply: Reply<{ width: number; height: number }>): void;
    GetKeyboardMapping(first: number, count: number, reply: Reply<number[][]>): void;
    GrabKey(window: number, passesOn: 0, modifiers: number, key: number, pointerMode: 1, keyboardMode: 1): void;
    UngrabKey(window: number, key: number, modifiers: number): void;
    AllocID(): number;
    FreePixmap(pixmap: number): void;
    GetImage(
      format: 2,
      window: number,
      x: number,
      y: number,
      width: number,
      height: number,
      planes: number,
      reply: Reply<Image>,
    ): void;
  };
  type ScreenInfo = { root: number; pixel_width: number; pixel_height: number };
  export type Display = {
    client: Client;
    screen: [ScreenInfo, ...ScreenInfo[]];
    min_keycode: number;
    max_keycode: number;
  };
  export const eventMask: { SubstructureNotify: number; PropertyChange: number };
  export function createClient(options: { display?: string }, reply: Reply<Display>): void;
}
