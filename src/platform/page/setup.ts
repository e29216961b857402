// What the core tells the script that it puts into each page before the page's own scripts run.

import type { BridgeTable } from '../../bridge/bridge.ts';

export type PageSetup = {
  /** The only address at which the page gets its bridge. */
  host: string;
  token: string;
  theme: PageTheme;
  /** The path under which the private addresses are answered, new at each start. */
  secret: string;
  /** A window without a frame is resized by its edges. */
  resizable: boolean;
  bridges: readonly PageBridge[];
  /** Windows that open from here stand in the same browser profile, which must be ours. */
  opensWindows: boolean;
  /** The origin of the site whose pages the window shows as well. */
  site?: string;
};
export type PageBridge = { name: string; members: BridgeTable };
export type PageTheme = { css: string; marks: Record<string, string>; siteCss: string };

/** The same for the script beside a site's pages, which speaks to the core through two functions of its world. */
export type SiteSetup = Pick<PageSetup, 'theme' | 'resizable'> & { bridge?: PageBridge };
export const siteWorld = { name: 'quillfen', say: '__quillfenSay', hear: '__quillfenHear' } as const;

// Messages on the bridge's socket, as JSON:
//   page to core: [id, channel, args] with id 0 when no answer is wanted, [id, channel, args, body] when the
//     first argument comes as the body of that name
//   core to page: [id, value], [id, null, sentence], or [0, channel, news]
export type ToCore = [id: number, channel: string, args: unknown[], body?: string];
export type ToPage = [id: number, value: unknown, error?: string] | [id: 0, channel: string, news: unknown];

/** What a question of the core brings, and its answer: the value, or a sentence. */
export type Asked = [id: number, data: unknown];
export type Answered = [id: number, value: unknown, error?: string];

/** Messages between the platform's own two ends, beside those of the bridge object. */
export const hostChannel = {
  /** Page to core: whether it has the focus and can be seen, its size, and where it stands. */
  state: 'host:state',
  /** Page to core: where the pointer is, before a message that may depend on it. */
  pointer: 'host:pointer',
  /** Page to core: an edge of the window, or "move", and the pointer that pulls it; nothing at the end. */
  pull: 'host:pull',
  /** Page to core: it shows something. */
  painted: 'host:painted',
  /** Page to core: paths of the files in its list. */
  paths: 'host:paths',
  /** Page to core: it is still there. */
  alive: 'host:alive',
  /** Page to core: the answer to a question. */
  answer: 'host:answer',
  /** Core to page. */
  theme: 'host:theme',
  ask: 'host:ask',
  /** Core to page: a frame shows nothing of its page any more. */
  lost: 'host:lost',
} as const;

/** `left`: it went to an address that can't be shown. `full`, `silent`: it was ended for its memory, or its work. */
export type LostFrame = { address: string; how: 'crashed' | 'left' | 'full' | 'silent' };
export type PageState = { focused: boolean; visible: boolean; width: number; height: number };

/** The page's function by which the core finds the files whose paths the page asks for. */
export const filesName = '__quillfenFiles';

/** The function of each frame that says whether its page has ever drawn by itself, or notes that it does. */
export const drawsName = '__quillfenDraws';
