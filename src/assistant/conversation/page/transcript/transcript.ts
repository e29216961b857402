// What was said and done in the conversation on screen. It stays at its end while the reader is there.

import { setChildren } from '../../../../page/children.ts';
import { byId } from '../../../../page/elements.ts';
import { type Follow, followEnd, type ListPlace } from '../../../../page/follow-end.ts';
import { nextFrame, painted } from '../../../../page/frames.ts';
import { activityEntries, type Entry } from '../../activity.ts';
import type { Message } from '../../conversation.ts';
import { ask } from '../ask.ts';
import { told } from '../notices.ts';
import { conversation, isBusy, state, whenChanged } from '../state.ts';
import { activityElement } from './activity-group.ts';
import { copyText, messageElement } from './message.ts';

type EntryElement = HTMLElement & { draw(entry: Entry): void };

let follow: Follow;
/** Of which conversation the elements are, by the keys of its entries. */
let shown: string | undefined;
const elements = new Map<string, EntryElement>();

function make(entry: Entry): EntryElement {
  if (entry.kind === 'activity') return activityElement(entry, follow.leave) as unknown as EntryElement;
  if (entry.kind === 'message') return drawnAs(entry.message, (message) => message);
  const asError = (message: Message): Message => ({ ...message, role: 'error' });
  return Object.assign(drawnAs(asError(entry.message), asError), { id: entry.key, role: 'alert' });
}

/** So many entries fill any window. Those above them follow, as many with each frame. */
const atOnce = 40;
let most = atOnce;

function drawnAs(first: Message, as: (message: Message) => Message): EntryElement {
  const element = messageElement(first);
  const { draw } = element;
  return Object.assign(element, { draw: (entry: Entry) => draw(as((entry as { message: Message }).message)) });
}

function draw(): void {
  const session = conversation();
  if (shown !== session?.id) {
    elements.clear();
    most = atOnce;
  }
  shown = session?.id;
  const all = activityEntries(session?.messages ?? [], isBusy());
  const entries = all.slice(-most);
  if (entries.length < all.length) void painted().then(drawMore);
  byId('welcome').hidden = !state.isRestored || entries.length > 0;
  byId('transcript').ariaBusy = String(isBusy());
  const wanted = entries.map((entry) => {
    const key = entry.kind === 'activity' ? `activity-${entry.key}` : entry.key;
    const element = elements.get(key) ?? make(entry);
    elements.set(key, element);
    element.dataset['message'] = key;
    element.draw(entry);
    return element;
  });
  if (wanted.length < elements.size) forgetAllBut(wanted);
  follow.during(() => place(wanted));
}

/** Once a request without steps is done, the line that told of the work goes away: what stands below it moves up gently. */
function place(wanted: readonly EntryElement[]): void {
  const messages = byId('messages');
  const gone = messages.querySelector(':scope > .activity:nth-last-child(2)');
  const below = gone && !wanted.includes(gone as EntryElement) ? gone.nextElementSibling : null;
  const before = below?.getBoundingClientRect().top ?? 0;
  setChildren(messages, wanted);
  if (!below?.isConnected || matchMedia('(prefers-reduced-motion: reduce)').matches) return;
  const up = before - below.getBoundingClientRect().top;
  below.animate([{ translate: `0 ${up}px` }, { translate: '0' }], { duration: 180, easing: 'ease-out' });
}

function drawMore(): void {
  most += atOnce;
  nextFrame(draw);
}

function forgetAllBut(wanted: readonly EntryElement[]): void {
  const stays = new Set(wanted);
  for (const [key, element] of elements) if (!stays.has(element)) elements.delete(key);
}

const growing = new Map<string, Message>();
const growth = {
  draw() {
    for (const [id, message] of growing) elements.get(id)?.draw({ kind: 'message', key: id, message });
    growing.clear();
  },
};

/** More of a reply has come. */
export function messageGrew(message: Message): void {
  growing.set(message.id, message);
  nextFrame(growth);
}

export const showLatest = (): void => follow.latest();
export const transcriptPlace = (): ListPlace => follow.place();
export function restorePlace(place: ListPlace): void {
  most = Infinity;
  draw();
  follow.restore(place);
}
export const leaveEnd = (): void => follow.leave();

/** Nothing in an answer leads the page anywhere: links open in the user's own browser. */
function press(event: MouseEvent): void {
  const target = event.target as Element;
  const link = target.closest('a');
  if (link) {
    event.preventDefault();
    void told(ask)('external', { url: link.href });
  }
  const copy = target.closest<HTMLButtonElement>('.copy-code');
  if (copy) void told(copyText)(copy, copy.nextElementSibling!.textContent ?? '');
}

export function installTranscript(): void {
  const messages = byId('messages');
  follow = followEnd(byId('transcript'), messages, () => {});
  whenChanged(draw);
  for (const type of ['click', 'auxclick'] as const) messages.addEventListener(type, press);
}
