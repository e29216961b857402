// What the browser can't do for its windows on X11: no frame, on top, out of the taskbar, over a parent. It also
// knows the pointer's place and what the screen shows.

import { setTimeout as wait } from 'node:timers/promises';
import { type Client, createClient, type Display, eventMask } from 'x11';
import { coloursOf } from './pixels.ts';

type ClientIds = {
  ClientIdMask: { LocalClientPID: number };
  QueryClientIds(
    specs: { client: number; mask: number }[],
    reply: (error: Error | null, ids: { value: number[] }[]) => void,
  ): void;
};

type Composite = {
  RedirectWindow(window: number, how: 0): void;
  UnredirectWindow(window: number): void;
  NameWindowPixmap(window: number, pixmap: number): void;
};

type Shape = {
  /** Leaves nothing of a window but these rectangles. */
  Rectangles(how: 0, what: 0, window: number, x: number, y: number, rectangles: number[][]): void;
  /** Without a bitmap, the whole window again. */
  Mask(how: 0, what: 0, window: number, x: number, y: number, bitmap: 0): void;
  SelectInput(window: number, on: 0 | 1): void;
};

/** What a window is before anybody sees it. */
export type Dress = {
  frame: boolean;
  hidden: boolean;
  inTaskbar: boolean;
  onTop: boolean;
  isUnasked?: boolean;
  parent?: number;
};

/** A part of a window that lies beside it. One without any part counts as whole for some. */
const nowhere = [-1, -1, 1, 1];

const escapeSign = 0xff1b;
/** None, Caps Lock, Num Lock, and both: for the server, each makes another key. */
const locks = [0, 2, 16, 18];

export async function openDisplay(display: string): Promise<Display> {
  const opened = await reply<Display>((done) => createClient({ display }, done));
  // Each server gives numbers of its own, but the package would remember them in one list for all.
  opened.client.atoms = { ...opened.client.atoms };
  return opened;
}

export class X11 {
  readonly #client: Client;
  readonly #display: Display;
  readonly #ids: ClientIds | undefined;
  /** On a desktop of this computer that knows no transparent windows. */
  readonly #shape: Shape | undefined;
  /** New windows that nobody shall see yet. */
  readonly #veiled = new Map<number, Promise<void>>();
  readonly #frameless = new Set<number>();
  /** New windows that mustn't take the keyboard from anybody. */
  readonly #modest = new Set<number>();
  readonly #atoms = new Map<string, number>();
  #composite: Promise<Composite> | undefined;
  readonly #seen = new Set<number>();
  #escaped: (() => void) | undefined;

  /** Nothing where there is no X server, as on Windows, macOS and a server without a display. */
  static async connect(display = process.env['DISPLAY']): Promise<X11 | undefined> {
    if (process.platform !== 'linux' || !display) return undefined;
    try {
      const connected = await openDisplay(display);
      const { client } = connected;
      const extension = <T>(name: string) =>
        reply<unknown>((done) => client.require(name, done)).catch(() => undefined) as Promise<T | undefined>;
      const known = await extension<ClientIds>('res');
      // Over a network, or out of a container, the server knows programs by other numbers.
      const ids = known && (await processOf(known, client.AllocID())) === process.pid ? known : undefined;
      // From afar, it would be cut too late each time, and flicker.
      const shape = ids && !(await isComposited(client)) ? await extension<Shape>('shape') : undefined;
      return new X11(connected, ids, shape);
    } catch {
      return undefined;
    }
  }

  /** Of windows that are hidden. */
  readonly #states = new Map<number, Buffer>();

  private constructor(display: Display, ids: ClientIds | undefined, shape: Shape | undefined) {
    this.#display = display;
    this.#client = display.client;
    this.#ids = ids;
    this.#shape = shape;
    // Windows come and go between two messages; a request about one that is gone is no failure of ours.
    this.#client.on('error', () => {});
    this.#client.on('event', ({ name, wid, window, x, atom }) => {
      // No other key comes here.
      if (name === 'KeyPress') this.#escaped?.();
      const hasSet = (property: string) => name === 'PropertyNotify' && atom === this.#atoms.get(property);
      if (hasSet('_MOTIF_WM_HINTS') && this.#frameless.has(wid)) void this.#removeFrame(wid);
      if (hasSet('WM_HINTS') && this.#modest.has(wid)) void this.#giveKeyboard(wid, false);
      // The browser gives a window its shape anew with each size.
      if (name === 'ShapeNotify' && this.#veiled.has(window!) && x !== nowhere[0]) this.#cut(window!);
    });
  }

  get root(): number {
    return this.#display.screen[0].root;
  }

  /** Calls back for every top-level window that a program opens, before it shows. */
  watch(opened: (window: number, process: number) => void): void {
    this.#client.on('event', async (event) => {
      if (event.name !== 'CreateNotify' || event.overrideRedirect) return;
      // The browser has helpers on the desktop that nobody sees, all of this size.
      if (event.width === 10 && event.height === 10) return;
      let process = await this.#owner(event.wid);
      // Where they have to say it themselves, programs do so a little later.
      for (let tries = 0; !process && !this.#ids && tries < 100; tries++) {
        await wait(10);
        process = await this.#owner(event.wid);
      }
      if (process) opened(event.wid, process);
    });
    this.#client.ChangeWindowAttributes(this.root, { eventMask: eventMask.SubstructureNotify });
  }

  /** The window that a program has on the desktop already. On a full one this takes a tenth of a second. */
  async windowOf(process: number): Promise<number | undefined> {
    const windows = await this.#inside(this.root, 3);
    const owners = await Promise.all(windows.map((window) => this.#owner(window)));
    return windows[owners.indexOf(process)];
  }

  /** What lies in a window and is no helper. Window managers put those of programs into one or two of their own. */
  async #inside(parent: number, depth: number): Promise<number[]> {
    if (!depth) return [];
    const client = this.#client;
    const tree = reply<{ children: number[] }>((done) => client.QueryTree(parent, done));
    const { children } = await tree.catch(() => ({ children: [] }));
    const found = children.map(async (window) => {
      const { width } = await reply<{ width: number }>((done) => client.GetGeometry(window, done));
      return width > 10 ? [window, ...(await this.#inside(window, depth - 1))] : [];
    });
    return (await Promise.all(found.map((each) => each.catch(() => [])))).flat();
  }

  /**
   * Dresses a new window. It shows nothing until `reveal`, so that nobody sees it without its page. The browser
   * writes wishes of its own about the frame until it shows, and ours come after each of them.
   */
  async dress(window: number, { frame, hidden, inTaskbar, onTop, isUnasked, parent }: Dress): Promise<void> {
    if (isUnasked) this.#modest.add(window);
    if (!frame) this.#frameless.add(window);
    if (isUnasked || !frame) this.#client.ChangeWindowAttributes(window, { eventMask: eventMask.PropertyChange });
    if (isUnasked) await this.#giveKeyboard(window, false);
    // Without the window, its frame would stand there alone.
    if (!frame || hidden || !this.#shape) this.#veiled.set(window, this.#veil(window));
    if (!frame) await this.#removeFrame(window);
    if (parent) await this.putOver(window, parent);
    await this.#managed(window);
    if (hidden) await this.hide(window);
    if (onTop) await this.above(window, true);
    if (!inTaskbar) await this.#state(window, true, '_NET_WM_STATE_SKIP_TASKBAR', '_NET_WM_STATE_SKIP_PAGER');
  }

  async #veil(window: number): Promise<void> {
    if (this.#shape) {
      this.#shape.SelectInput(window, 1);
      this.#cut(window);
    } else await this.#set(window, '_NET_WM_WINDOW_OPACITY', 'CARDINAL', [0]);
  }

  #cut(window: number): void {
    this.#shape?.Rectangles(0, 0, window, 0, 0, [nowhere]);
  }

  /** `colour`, such as "#f2f3f7", is what it shows until the browser has drawn what was cut away. */
  async reveal(window: number, colour: string): Promise<void> {
    // By now, the browser and the window manager have done with it what they do with each new window.
    if (this.#modest.delete(window)) {
      await this.#giveKeyboard(window, true);
      // Without the keyboard, it may have come up below others.
      await this.raise(window);
    }
    const veil = this.#veiled.get(window);
    if (!veil) return;
    this.#veiled.delete(window);
    await veil;
    if (this.#shape) {
      this.#client.ChangeWindowAttributes(window, { backgroundPixel: Number(`0xff${colour.slice(1)}`) });
      this.#shape.SelectInput(window, 0);
      this.#shape.Mask(0, 0, window, 0, 0, 0);
    } else this.#client.DeleteProperty(window, await this.#atom('_NET_WM_WINDOW_OPACITY'));
  }

  /** A window over its parent, which gets no input meanwhile where the window manager knows how. */
  async putOver(window: number, parent: number): Promise<void> {
    await this.#set(window, 'WM_TRANSIENT_FOR', 'WINDOW', [parent]);
    await this.#managed(window);
    await this.#set(window, 'WM_TRANSIENT_FOR', 'WINDOW', [parent]);
    await this.#state(window, true, '_NET_WM_STATE_MODAL');
  }

  /** Resolves when the window manager has taken the window, and listens to requests about it. */
  async #managed(window: number): Promise<void> {
    for (let tries = 0; tries < 300; tries++) {
      if ((await this.#property(window, 'WM_STATE', 1)).length) return;
      await wait(10);
    }
  }

  above(window: number, on: boolean): Promise<void> {
    return this.#state(window, on, '_NET_WM_STATE_ABOVE');
  }

  /** Puts a window over the others, and leaves the keyboard where it is. */
  raise(window: number): Promise<void> {
    return this.#message(window, '_NET_RESTACK_WINDOW', [2, 0, 0]);
  }

  /** Brings a window forward as if the user had asked for it. */
  async activate(window: number): Promise<void> {
    await this.#message(window, '_NET_ACTIVE_WINDOW', [2, 0, 0]);
  }

  /** Does what is typed go there? */
  async isActive(window: number): Promise<boolean> {
    const active = await this.#property(this.root, '_NET_ACTIVE_WINDOW', 1);
    return active.length === 4 && active.readUInt32LE() === window;
  }

  /** Takes a window off the screen. Its page doesn't notice, and goes on drawing. */
  async hide(window: number): Promise<void> {
    // The window manager forgets them: that it lies on top, for instance, or is maximised.
    const states = await this.#property(window, '_NET_WM_STATE', 16);
    if (states.length) this.#states.set(window, states);
    this.#client.UnmapWindow(window);
    // The window manager wants to be told as well, or keeps an empty frame.
    const event = Buffer.alloc(32);
    event[0] = 18;
    event.writeUInt32LE(this.root, 4);
    event.writeUInt32LE(window, 8);
    this.#client.SendEvent(this.root, 0, 0x180000, event);
  }

  async show(window: number): Promise<void> {
    const states = this.#states.get(window);
    if (this.#states.delete(window)) {
      const passing = await Promise.all(['HIDDEN', 'FOCUSED'].map((state) => this.#atom(`_NET_WM_STATE_${state}`)));
      const lasting = Array.from({ length: states!.length / 4 }, (_, at) => states!.readUInt32LE(at * 4));
      await this.#set(
        window,
        '_NET_WM_STATE',
        'ATOM',
        lasting.filter((state) => !passing.includes(state)),
      );
    }
    this.#client.MapWindow(window);
  }

  async pointer(): Promise<{ x: number; y: number }> {
    const { rootX, rootY } = await reply<{ rootX: number; rootY: number }>((done) =>
      this.#client.QueryPointer(this.root, done),
    );
    return { x: rootX, y: rootY };
  }

  /** Hears Escape before any window does. Answers the way to leave it to them again. */
  onEscape(pressed: () => void): () => void {
    const client = this.#client;
    const { min_keycode: first, max_keycode: last } = this.#display;
    const mapping = reply<number[][]>((done) => client.GetKeyboardMapping(first, last - first + 1, done));
    const key = mapping.then((keys) => first + keys.findIndex((signs) => signs.includes(escapeSign)));
    const withEach = async (use: (key: number, modifiers: number) => void): Promise<void> => {
      const found = await key.catch(() => 0);
      if (found >= first) for (const modifiers of locks) use(found, modifiers);
    };
    this.#escaped = pressed;
    void withEach((key, modifiers) => client.GrabKey(this.root, 0, modifiers, key, 1, 1));
    return () => {
      this.#escaped = undefined;
      void withEach((key, modifiers) => client.UngrabKey(this.root, key, modifiers));
    };
  }

  /** A part of what the screens show, as red, green and blue bytes. */
  async picture(x: number, y: number, width: number, height: number): Promise<Buffer> {
    const { data } = await reply<{ data: Buffer }>((done) =>
      this.#client.GetImage(2, this.root, x, y, width, height, 0xffffffff, done),
    );
    return coloursOf(data.subarray(0, width * height * 4));
  }

  /** All that have a place on the desktop, by what their title bars say. */
  async programs(): Promise<{ window: number; title: string; process: number | undefined }[]> {
    const list = await this.#property(this.root, '_NET_CLIENT_LIST', 1000);
    const windows = Array.from({ length: list.length / 4 }, (_, at) => list.readUInt32LE(at * 4));
    return Promise.all(
      windows.map(async (window) => ({
        window,
        title: (await this.#property(window, '_NET_WM_NAME', 100)).toString(),
        process: await this.#owner(window),
      })),
    );
  }

  /**
   * What a window shows, also where others lie upon it: from the first call on, the server draws it apart. Fails for one
   * that is minimised. `pointer` is its place in the window.
   */
  async see(window: number): Promise<{ width: number; height: number; colours: Buffer; pointer: [number, number] }> {
    const client = this.#client;
    this.#composite ??= reply<unknown>((done) => client.require('composite', done)) as Promise<Composite>;
    const composite = await this.#composite;
    if (!this.#seen.has(window)) {
      this.#seen.add(window);
      composite.RedirectWindow(window, 0);
      // The program draws it anew.
      await wait(150);
    }
    const [{ width, height }, { childX, childY }] = await Promise.all([
      reply<{ width: number; height: number }>((done) => client.GetGeometry(window, done)),
      reply<{ childX: number; childY: number }>((done) => client.QueryPointer(window, done)),
    ]);
    // The server's own copy; another one after each change of the size.
    const copy = client.AllocID();
    composite.NameWindowPixmap(window, copy);
    try {
      const { data } = await reply<{ data: Buffer }>((done) =>
        client.GetImage(2, copy, 0, 0, width, height, 0xffffffff, done),
      );
      const colours = coloursOf(data.subarray(0, width * height * 4));
      return { width, height, colours, pointer: [childX, childY] };
    } finally {
      client.FreePixmap(copy);
    }
  }

  /** Lets the server draw it like any other again. */
  lookAway(window: number): void {
    if (this.#seen.delete(window)) void this.#composite?.then((composite) => composite.UnredirectWindow(window));
  }

  close(): void {
    this.#client.terminate();
  }

  async #owner(window: number): Promise<number | undefined> {
    const ids = this.#ids;
    if (!ids) {
      const data = await this.#property(window, '_NET_WM_PID', 1);
      return data.length ? data.readUInt32LE(0) : undefined;
    }
    return processOf(ids, window);
  }

  /** Whether the window takes the keyboard at all. One that doesn't comes up without it, and in front. */
  async #giveKeyboard(window: number, isTaken: boolean): Promise<void> {
    const now = await this.#property(window, 'WM_HINTS', 9);
    const hints = Array.from({ length: 9 }, (_, at) => (now.length > at * 4 ? now.readUInt32LE(at * 4) : 0));
    // The first word says which of the others count, and this is the second.
    const next = [hints[0]! | 1, Number(isTaken), ...hints.slice(2)];
    if (!now.equals(words(next))) await this.#set(window, 'WM_HINTS', 'WM_HINTS', next);
  }

  /** The window manager's oldest and still only way: "decorations" is 0, and the first word says that it counts. */
  async #removeFrame(window: number): Promise<void> {
    const now = await this.#property(window, '_MOTIF_WM_HINTS', 5);
    const frameless = [2, 0, 0, 0, 0];
    if (!now.equals(words(frameless))) await this.#set(window, '_MOTIF_WM_HINTS', '_MOTIF_WM_HINTS', frameless);
  }

  async #state(window: number, on: boolean, ...states: [string, string?]): Promise<void> {
    const [first, second] = await Promise.all(states.map((state) => (state ? this.#atom(state) : 0)));
    await this.#message(window, '_NET_WM_STATE', [on ? 1 : 0, first ?? 0, second ?? 0, 1]);
  }

  /** A request to the window manager. */
  async #message(window: number, type: string, data: number[]): Promise<void> {
    const event = Buffer.alloc(32);
    event[0] = 33;
    event[1] = 32;
    event.writeUInt32LE(window, 4);
    event.writeUInt32LE(await this.#atom(type), 8);
    words(data).copy(event, 12);
    // SubstructureNotify and SubstructureRedirect: what window managers listen to.
    this.#client.SendEvent(this.root, 0, 0x180000, event);
  }

  async #set(window: number, name: string, type: string, value: number[]): Promise<void> {
    this.#client.ChangeProperty(0, window, await this.#atom(name), await this.#atom(type), 32, words(value));
  }

  async #property(window: number, name: string, words: number): Promise<Buffer> {
    const atom = await this.#atom(name);
    const ask = reply<{ data: Buffer }>((done) => this.#client.GetProperty(0, window, atom, 0, 0, words, done));
    return (await ask.catch(() => ({ data: Buffer.alloc(0) }))).data;
  }

  async #atom(name: string): Promise<number> {
    const known = this.#atoms.get(name);
    if (known) return known;
    const atom = await reply<number>((done) => this.#client.InternAtom(false, name, done));
    this.#atoms.set(name, atom);
    return atom;
  }
}

/** The process to which a window or anything else on the server belongs. */
async function processOf(ids: ClientIds, thing: number): Promise<number | undefined> {
  const [found] = await reply<{ value: number[] }[]>((done) =>
    ids.QueryClientIds([{ client: thing, mask: ids.ClientIdMask.LocalClientPID }], done),
  ).catch(() => []);
  return found?.value[0];
}

/** Does the desktop draw windows transparently? */
async function isComposited(client: Client): Promise<boolean> {
  const atom = await reply<number>((done) => client.InternAtom(false, '_NET_WM_CM_S0', done));
  return !!(await reply<number>((done) => client.GetSelectionOwner(atom, done)));
}

function reply<T>(ask: (done: (error: Error | null, value: T) => void) => void): Promise<T> {
  return new Promise((resolve, reject) => ask((error, value) => (error ? reject(error) : resolve(value))));
}

const words = (values: number[]): Buffer => Buffer.from(Uint32Array.from(values).buffer);
