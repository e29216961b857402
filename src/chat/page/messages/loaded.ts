// The messages that have been loaded: those of the conversation that is shown, of its open thread, and what is remembered
// of others. The panel has them read again at every news, and now and then in case one was missed.

import { sentence } from '../../../bridge/bridge.ts';
import { Recent } from '../../../model/recent.ts';
import { sameMembers } from '../../../model/shared.ts';
import { announcement } from '../../../page/announcement.ts';
import { emptyPage, extended, meets, refreshed, revised, shortened } from '../../message-pages.ts';
import type { Message, MessagePage } from '../../messages.ts';
import {
  ask,
  type ChatContext,
  context,
  contextChanged,
  generation,
  isComing,
  isOpen,
  outdateStatus,
  refreshWanted,
  setThread,
  showStatus,
  threadId,
} from '../state.ts';

/** In milliseconds: between two looks for what no event has told, in a page that is seen and in one that isn't. */
const [pause, hiddenPause] = [30_000, 60_000];
/** That many pages are read to close a gap while the user reads above it. */
const mostBetween = 4;
/** A conversation may be open for weeks. Whoever looks for an old message has fewer read on the way. */
const mostLoaded = 3000;
/** What the service answers at once. */
const pageSize = 50;

export let main: MessagePage = emptyPage;
/** The replies of the open thread. */
export let thread: MessagePage = emptyPage;
/** The message that they reply to; it may be older than what is loaded. */
export let root: Message | undefined;
/** Pages of other conversations. */
export const remembered = new Recent<MessagePage>({ entries: 30 });

/** The user has scrolled up: what stands there must not go. */
let isReadingAbove = false;
export const setReadingAbove = (above: boolean): void => void (isReadingAbove = above);

export const pagesChanged = announcement();
/** The newest messages of a conversation have been read. */
export const refreshDone = announcement<ChatContext>();

let flight: { generation: number; again: boolean; done: Promise<void> } | undefined;
let timer = 0;

contextChanged.hear((before) => {
  clearTimeout(timer);
  if (before && main.messages.length) remembered.set(before.id, main);
  main = (context && remembered.get(context.id)) ?? emptyPage;
  thread = emptyPage;
  root = undefined;
  pagesChanged.tell();
});
refreshWanted.hear(() => void refresh());

/** After another account has signed in. */
export function forgetPages(): void {
  remembered.clear();
  main = thread = emptyPage;
  root = undefined;
  pagesChanged.tell();
}

/** Takes over what another window had loaded. */
export function putPages(pages: { main?: MessagePage; thread?: MessagePage; root?: Message | undefined }): void {
  ({ main = main, thread = emptyPage, root } = pages);
  pagesChanged.tell();
}

export function openThread(message: Message): void {
  openThreadOf(message.id);
  void refresh();
}

/** The message itself may not have been loaded. */
export function openThreadOf(id: string): void {
  if (threadId === id) return;
  thread = emptyPage;
  root = main.messages.find((message) => message.id === id);
  setThread(id);
  pagesChanged.tell();
}

export function leaveThread(): void {
  thread = emptyPage;
  root = undefined;
  setThread(undefined);
  pagesChanged.tell();
}

/** Reads the newest messages. One that is asked for meanwhile follows, and the promise waits for that, too. */
export function refresh(): Promise<void> {
  if (flight?.generation === generation) {
    flight.again = true;
    return flight.done;
  }
  const own = { generation, again: false, done: Promise.resolve() };
  flight = own;
  own.done = run(own);
  return own.done;
}

async function run(own: NonNullable<typeof flight>): Promise<void> {
  const isCurrent = (): boolean => own === flight && own.generation === generation && isOpen();
  clearTimeout(timer);
  do {
    own.again = false;
    if (!context || isComing() || !isOpen()) break;
    const asked = context;
    try {
      await readNewest(isCurrent);
      if (!isCurrent()) break;
      outdateStatus();
      // An answer that was on its way already may lack what has happened since.
      if (!own.again) refreshDone.tell(asked);
    } catch (error) {
      if (isCurrent()) showStatus(sentence(error), true, { isRefresh: true });
    }
  } while (own.again && isCurrent());
  if (flight !== own) return;
  flight = undefined;
  clearTimeout(timer);
  if (context && isOpen()) timer = window.setTimeout(() => void refresh(), document.hidden ? hiddenPause : pause);
}

async function readNewest(isCurrent: () => boolean): Promise<void> {
  const next = await joined(main, undefined, isCurrent);
  if (!isCurrent()) return;
  change(() => (main = next));
  const id = threadId;
  if (!id) return;
  const isThread = (): boolean => isCurrent() && threadId === id;
  const replies = await joined(thread, id, isThread);
  if (!isThread()) return;
  change(() => {
    thread = replies;
    root = main.messages.find((message) => message.id === id) ?? root;
  });
}

/** What is loaded, with the newest behind it; or those alone, where too many are missing between. */
async function joined(loaded: MessagePage, thread: string | undefined, isCurrent: () => boolean): Promise<MessagePage> {
  let newest = await ask('list', { thread });
  const most = isReadingAbove ? mostBetween : 0;
  for (let pages = 0; pages < most && !meets(loaded, newest) && isCurrent(); pages++)
    newest = extended(newest, await ask('list', { thread, before: newest.messages[0]!.seq }));
  const next = refreshed(loaded, newest);
  return same(loaded, isReadingAbove ? next : shortened(next, mostLoaded));
}

/** What hasn't changed stays the same object, so that nobody draws it again. */
function same(old: MessagePage, next: MessagePage): MessagePage {
  const known = new Map(old.messages.map((message) => [message.id, message]));
  const messages = next.messages.map((message) => {
    const before = known.get(message.id);
    return before && (before === message || JSON.stringify(before) === JSON.stringify(message)) ? before : message;
  });
  const isSame = old !== emptyPage && old.hasMore === next.hasMore && sameMembers(old.messages, messages);
  return isSame ? old : { messages, hasMore: next.hasMore };
}

function change(work: () => void): void {
  const before = [main, thread, root];
  work();
  if ([main, thread, root].some((each, at) => each !== before[at])) pagesChanged.tell();
}

/** Reads older messages; false when there are none. */
export async function loadEarlier(isThread = !!threadId): Promise<boolean> {
  const [at, id] = [generation, isThread ? threadId : undefined];
  const page = isThread ? thread : main;
  const first = page.messages[0];
  if (!first || !page.hasMore) return false;
  const older = await ask('list', { thread: id, before: first.seq });
  if (at !== generation || (isThread && id !== threadId)) return false;
  change(() => {
    if (isThread) thread = extended(thread, older);
    else main = extended(main, older);
  });
  return true;
}

/** Reads messages again that stand further up than the newest, around this one. */
export async function readAround(id: string): Promise<void> {
  const at = main.messages.findIndex((message) => message.id === id);
  const after = main.messages[at + pageSize / 2];
  // Below that, the newest ones are read anyhow.
  if (at < 0 || !after || main.messages.length - at < pageSize) return;
  const began = generation;
  const { messages } = await ask('list', { before: after.seq });
  if (began === generation) revise(...messages);
}

/** Puts other versions of messages in the place of those that are loaded. */
export function revise(...versions: readonly Message[]): void {
  change(() => {
    main = same(main, revised(main, versions));
    thread = same(thread, revised(thread, versions));
  });
}

export const messageOf = (id: string): Message | undefined =>
  [...main.messages, ...thread.messages].find((message) => message.id === id);
