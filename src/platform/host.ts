// What the application asks of its window host. This interface is all that the rest of the core knows:
// behind it, src/platform drives an installed Chromium; another host could take its place.
// A capability that this computer lacks answers so with one sentence, and never pretends.

import type { RequestListener } from 'node:http';
import type { BridgeTable } from '../bridge/bridge.ts';
import type { SharedPicture } from '../bridge/shared-picture.ts';
import type { Rect, Size } from '../model/scene.ts';
import type { Costs } from './costs.ts';
import type { DrawingTrials } from './trials.ts';

/** Who sent a request: always a page's main frame. What it shows is asked of the window. */
export type Sender = { readonly window: HostWindow };

/** Answers a message of a page's bridge. What it throws reaches the page as one sentence. */
export type Answerer = (sender: Sender, channel: string, args: unknown[]) => unknown;

export type WindowOptions = {
  /** Which of the built pages it shows (a row of the table in scripts/build.mjs), and its query. */
  page: string;
  query?: Record<string, string>;
  title: string;
  size: Size;
  least?: Size;
  place?: { x: number; y: number };
  background: string;
  frame: boolean;
  resizable?: boolean;
  parent?: HostWindow;
  /** Shown on `show`, not at once. */
  hidden?: boolean;
  onTop?: boolean;
  /** Nobody has asked for it: whoever is writing, here or in another program, keeps the keyboard. */
  isUnasked?: boolean;
  /** Where windows keep the system's frame, it fills its screen without one as soon as it shows. */
  coversScreen?: boolean;
  inTaskbar?: boolean;
  /** False for pages that keep colours of their own. */
  themed?: boolean;
  /**
   * Whether a frame inside the page may go to an address; none may, unless this says so. With a `referrer`, that is what
   * is told there of where the frame stands.
   */
  mayShow?: (navigation: FrameNavigation) => boolean | { referrer: string };
  bridge?: Bridge | readonly Bridge[];
  /** Only a window with a site, or with hosts, reaches anything outside the application: these. */
  site?: Site;
  /** Its own page may ask these hosts, and all below them, over HTTPS. Nothing that it stores there is kept. */
  hosts?: readonly string[];
  /** With a site: runs before the window shows anything. A page that this loads takes the place of the first one. */
  begin?: (window: HostWindow) => Promise<void>;
};

/** An object of the page that reaches the core: its name in the page, and its members. */
export type Bridge = { name: string; members: BridgeTable };

/** An online service whose pages a window may show beside our own. They get no bridge. */
export type Site = {
  /** Such as "https://boards.example.com"; plain http only on 127.0.0.1. */
  origin: string;
  /** Cookies and web storage are kept between runs under this name, apart from those of all other windows. */
  partition: string;
  /**
   * The source of a script of ours for its pages. It runs before theirs, in a world apart: it shares the document with
   * them, and they can neither see nor change it.
   */
  script?: string;
  /** For that script alone. It has no `bulk` and no `path` members. */
  bridge?: Bridge;
};

export type Cookie = {
  name: string;
  value: string;
  /** Seconds from now. */
  expires: number;
  path?: string;
  secure?: boolean;
  httpOnly?: boolean;
  sameSite?: 'Strict' | 'Lax' | 'None';
};

/** A frame's wish, at its first load, a later navigation and each redirect. Private addresses are as in records. */
export type FrameNavigation = {
  address: string;
  /** What the frame shows now; empty for a new one. */
  shown: string;
  /** The addresses of the pages around it, the innermost first. */
  around: string[];
};

export type WindowState = 'normal' | 'minimized' | 'maximized' | 'fullscreen';

export type HostWindow = {
  readonly id: string;
  /** Resolves at the page's first completed load. */
  readonly loaded: Promise<void>;
  isOpen(): boolean;
  isVisible(): boolean;
  isFocused(): boolean;
  isOnTop(): boolean;
  /** Shows it, restored if it was minimised, and gives it the focus unless told not to. */
  show(options?: { focus?: boolean }): Promise<void>;
  hide(): Promise<void>;
  focus(): Promise<void>;
  minimize(): Promise<void>;
  /** Maximises, or restores a maximised window. */
  maximize(): Promise<void>;
  restore(): Promise<void>;
  setOnTop(on: boolean): Promise<void>;
  /** Without a frame, over all of the screen. */
  setFullscreen(on: boolean): Promise<void>;
  /** In device-independent pixels of the screen. */
  bounds(): Promise<Rect & { state: WindowState }>;
  /** Its place and size before it was maximised. */
  normalBounds(): Promise<Rect>;
  setBounds(bounds: Rect): Promise<void>;
  /** Where the pointer was at the page's last message about it, on the screen. */
  pointer(): { x: number; y: number };
  /** Asks like the window's own close button: `beforeClose` may refuse. */
  close(): void;
  /** Closes without asking. */
  destroy(): Promise<void>;
  /** Resolves when the page has loaded again. */
  reload(): Promise<void>;
  /** What it shows: the name of one of our pages, or the whole address of one of its site's. */
  shown(): string;
  /** Shows another page, named in the same way. Fails with one sentence when it can't be had. */
  load(place: string): Promise<void>;
  /**
   * Asked about each address that a page of its site, or a redirect, leads the main frame to, at other origins too.
   * What it answers false to, and all that isn't at the site's origin, is not loaded; the page stays as it is.
   */
  mayGo?: (address: string) => boolean;
  /** Sets a cookie of its site. */
  setCookie(cookie: Cookie): Promise<void>;
  /** Deletes all cookies and all that its site has stored. */
  clearStorage(): Promise<void>;
  /** Lets its page use the microphone or the camera, or no longer. Only pages with a host of their own ever may. */
  allow(device: 'microphone' | 'camera', may: boolean): Promise<void>;
  /** Has the browser let go of what it keeps only to be quick, such as decoded pictures that are out of view. */
  freeMemory(): Promise<void>;
  /** Runs a script in the page and awaits its promise. Fails, and never hangs, when the page's process is gone. */
  evaluate(script: string): Promise<unknown>;
  /** Sends a one-way message of its bridge; kept until the page listens. */
  tell(channel: string, news: unknown): void;
  /** Asks a question of its bridge, once the page can answer. Fails when it loads again, crashes or closes. */
  ask(channel: string, data: unknown): Promise<unknown>;
  /** The page as it looks, as a PNG, at most `width` wide. */
  capture(width?: number): Promise<Uint8Array>;
  /** Answers false to keep the window open. */
  beforeClose?: () => boolean | Promise<boolean>;
  on(news: WindowNews, listener: () => void): () => void;
};
export type WindowNews =
  | 'focus'
  /** Another window has the keyboard, or this one is hidden or minimised. */
  | 'blur'
  | 'resize'
  | 'loaded'
  /** It shows another address, also one within the same page. */
  | 'navigated'
  /** The user followed a link of its site, and nobody answered. */
  | 'unreachable'
  /** The page has not answered for a while; and it answers again. */
  | 'hung'
  | 'answering'
  | 'crashed'
  | 'closed';

export type FileFilter = { name: string; extensions: readonly string[] };

/** The system's own dialogs. Tests answer in their place. */
export type Dialogs = {
  /** It begins in the folder of the file `path`, where that is given. */
  open(ask: {
    title: string;
    filters: FileFilter[];
    several?: boolean;
    path?: string;
    parent?: HostWindow;
  }): Promise<string[] | null>;
  /** `path` is the folder and name it starts with. */
  save(ask: { title: string; path: string; filters: FileFilter[]; parent?: HostWindow }): Promise<string | null>;
};

export type Clipboard = {
  /** Each item with its bytes by MIME type. */
  read(): Promise<Map<string, Uint8Array>[]>;
  readText(): Promise<string>;
  /** One item in one or several formats. */
  write(formats: Map<string, Uint8Array | string>): Promise<void>;
  /** Empties it for something that isn't ready yet. The answer tells whether nobody has copied anything since. */
  claim(): Promise<() => Promise<boolean>>;
  /** Paths of copied files; empty where the platform can't tell. */
  readFiles(): Promise<string[]>;
  writeFile(path: string): Promise<void>;
};

/** Both are shown as they are written. */
export type Notice = { title: string; body: string };

export type Display = { id: string; bounds: Rect; scale: number };
export type Screen = {
  displays(): Promise<Display[]>;
  pointer(): Promise<{ x: number; y: number }>;
  /** Fails where no program may take a picture of the screen, or the user has not allowed it. */
  requireCapture(): Promise<void>;
  /** One PNG for each display, at its native size. */
  capture(): Promise<{ display: string; png: Uint8Array }[]>;
  /** Hears Escape also while no window of ours has the keyboard, where the system tells. Answers the way to stop. */
  onEscape(pressed: () => void): () => void;
};

/** A screen or a window that others may be shown. */
export type Shareable = { id: string; name: string /** PNG, at most 300 by 180. */; thumbnail: Uint8Array };
export type SharedView = {
  /** The next picture that differs from the last, or nothing when there is none for a while. */
  next(): Promise<SharedPicture | undefined>;
  stop(): void;
};
export type Sharing = {
  /** All but this window. Fails where no program may look at the screen. */
  list(but: HostWindow): Promise<Shareable[]>;
  open(id: string): Promise<SharedView>;
};

/** What the user is asked where the key to what was encrypted so far isn't found. */
export type KeyQuestions = {
  /** No key store answers. Shall it be asked again? */
  triesAgain(): Promise<boolean>;
  /** The key is gone. May a new one take its place? What was encrypted before can't be read from then on. */
  mayStartAnew(): Promise<boolean>;
};

/** Encryption for this user alone. */
export type Secrets = {
  available(): Promise<boolean>;
  /** For what the user has just asked for: a key store that he has left locked asks him again. */
  unlock(user: KeyQuestions): Promise<boolean>;
  encrypt(text: string): Promise<Uint8Array>;
  decrypt(bytes: Uint8Array): Promise<string>;
  /** What it does so with, for a worker of ours that encrypts hundreds of megabytes. It never leaves this process. */
  key(): Promise<Uint8Array>;
};

/**
 * A request to one of the private addresses, such as pelmedia://asset/<id>. A page loads them through
 * `loadable` in src/page/loadable.ts.
 */
export type SchemeRequest = { method: string; url: string; range?: string };
export type SchemeAnswer = {
  status: number;
  headers: Record<string, string>;
  body?: Uint8Array | string | AsyncIterable<Uint8Array>;
};

export type PrivatePageOptions = {
  /** Is made for what the page keeps, and removed with it. */
  folder: string;
  /** Asked about each address that leads the page itself elsewhere, redirects included. */
  mayGo(address: string): boolean;
};

/** A file that a page hands out: its name, and in bytes what has come and its whole size, 0 while that is unknown. */
export type Download = { readonly name: string; readonly received: number; readonly size: number };

/** A page of the web that nobody sees, and that is forgotten when it closes. */
export type PrivatePage = {
  /** False once it has closed or crashed. */
  isOpen(): boolean;
  /** Resolves when something has answered there; the rest of it may still be loading. */
  load(address: string): Promise<void>;
  /** Runs a script in the page, awaits its promise, and answers what JSON can carry of it. */
  evaluate(script: string): Promise<unknown>;
  /** Presses the left mouse button, at a point of the page's view. */
  press(at: { x: number; y: number }): Promise<void>;
  /**
   * Answers the first file that the page hands out once `begin` is carried out. `watch` hears of it at once and whenever
   * more has come: what it throws ends the download. Of one that fails nothing is left; neither is of any other.
   */
  download(ask: {
    begin(): Promise<void>;
    watch(file: Download): void;
    /** In milliseconds, the wait for the file included. */
    longest: number;
    /** What the user reads after that, and of a file that ends too soon. */
    late: string;
    broken: string;
  }): Promise<{ path: string; name: string }>;
  close(): Promise<void>;
};

/** A page of ours without a window. */
export type UnseenPage = {
  /** Runs a script in the page and awaits its promise. The page ends with what costs more; see `usedUp`. */
  evaluate(script: string, costs?: Costs): Promise<unknown>;
  close(): Promise<void>;
};

export type Host = {
  open(options: WindowOptions): Promise<HostWindow>;
  /** Spares the first window with a site of this partition the time to read what is kept for it. */
  prepareSite(partition: string): Promise<void>;
  windows(): readonly HostWindow[];
  focused(): HostWindow | undefined;
  /** Answers pelmedia:, vqwidget:, vqchat: and vqfile: addresses. */
  serve(scheme: string, handler: (request: SchemeRequest) => Promise<SchemeAnswer>): void;
  /**
   * Answers the requests of http://127.0.0.1:<port>, which frames of our pages find where `mayShow` lets them. So can
   * every program of this computer: whoever answers has to know its page. One at a time.
   */
  openDoor(answer: RequestListener): { readonly port: number; close(): void };
  /**
   * Style text that every themed page has before its first paint, and the data attributes of its root element;
   * setting them again renews the open pages. Pages of a site get `siteCss` instead.
   */
  setTheme(css: string, marks?: Record<string, string>, siteCss?: string): Promise<void>;
  openLink(address: string): Promise<void>;
  /** Shows a silent notice of the system. Resolves when it has gone, with true if the user clicked it. */
  notice(notice: Notice, signal?: AbortSignal): Promise<boolean>;
  /** Resolves once the page, a row of the table in scripts/build.mjs, has loaded. It reaches "vqfile" addresses alone. */
  openUnseen(page: string): Promise<UnseenPage>;
  openPrivately(options: PrivatePageOptions): Promise<PrivatePage>;
  /** Draws pictures where they can hold up nobody: `still` makes a PNG of one, if that comes to an end. */
  readonly drawings: DrawingTrials;
  /** Bytes used by all of the application's processes. */
  memory(): Promise<number>;
  quit(): Promise<void>;
  readonly dialogs: Dialogs;
  readonly clipboard: Clipboard;
  readonly screen: Screen;
  readonly sharing: Sharing;
  readonly secrets: Secrets;
};
