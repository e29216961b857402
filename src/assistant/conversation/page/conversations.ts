// Which conversation is on screen: the list of them, new ones, their names.

import { setChildren } from '../../../page/children.ts';
import { byId, make } from '../../../page/elements.ts';
import { isForPage } from '../../../page/escape.ts';
import { keepKeyboard } from '../../../page/keyboard.ts';
import { renameField } from '../../../page/rename-field.ts';
import type { ShownConversation } from '../conversation.ts';
import { ask } from './ask.ts';
import { create, prompt, saveDraft, showDraft } from './composer/drafts.ts';
import { tellDock } from './hand-over/frame.ts';
import { notify, told } from './notices.ts';
import { change, conversation, state, whenChanged } from './state.ts';
import { showLatest } from './transcript/transcript.ts';

/**
 * Switches between conversations, and draws the list and the title from the shared state. `open`
 * and `startAnew` both go through `leave`, which puts the old draft away before another
 * conversation takes the prompt. A failed request reaches the user through `told`. The name below
 * also marks a conversation as untitled: the composer replaces it after the first message.
 */
export const unnamed = 'New conversation';

/** Leaves the conversation on screen; what is written there waits there. */
async function leave(next?: string): Promise<void> {
  // Must come before the change below: with a conversation on screen, `saveDraft` files the
  // prompt's text under `state.current` before its first wait. The result is awaited last, so the
  // screen changes without waiting for the core.
  const saved = saveDraft();
  notify('');
  change({ current: next, attachments: [], progress: '' });
  showDraft();
  showLatest();
  if (isListAbove()) toggleList(false);
  await saved;
}

async function startAnew(): Promise<void> {
  const before = state.current;
  // With no conversation yet, what stands in the prompt becomes the draft of the new one.
  if (!before) return void (await create());
  const left = leave();
  prompt().focus();
  try {
    await left;
    await create();
  } catch (error) {
    // Goes back only if nothing else was opened while the request ran. `showDraft` then puts the
    // old draft into the prompt again.
    if (!state.current) change({ current: before });
    showDraft();
    throw error;
  }
}

/** Shows a conversation that waits for the user, unless the one on screen does. */
export function showWaiting(): void {
  // An approval without a session counts as belonging to the conversation on screen, so it never
  // causes a switch.
  const waiting = state.approvals.map(({ sessionId }) => sessionId ?? state.current);
  const [first] = waiting;
  if (first && !waiting.includes(state.current)) void told(open)(first);
}

export async function open(id: string): Promise<void> {
  if (id === state.current) return void (isListAbove() && toggleList(false));
  // What was written before there was any conversation gets one.
  if (!state.current) await saveDraft();
  const left = leave(id);
  // The core remembers the choice, and `restore` in events.ts falls back on it when the page has
  // no current conversation.
  await Promise.all([left, ask('preferences', { current: id })]);
}

const date = new Intl.DateTimeFormat(undefined, { month: 'short', day: 'numeric' });

type Row = HTMLButtonElement & { drawn?: string };
/**
 * One button for each id, used again at every draw. Its click handler can hold on to the id,
 * because a row never changes conversations.
 */
const rows = new Map<string, Row>();

function drawList(): void {
  const wanted = byId<HTMLInputElement>('search').value.toLowerCase();
  // `filter` makes a new array, so sorting leaves the order in `state.sessions` alone. An empty
  // search matches every title.
  const found = state.sessions
    .filter(({ title }) => title.toLowerCase().includes(wanted))
    .sort((a, b) => b.updated - a.updated);
  setChildren(byId('sessions'), found.map(rowOf));
}

function rowOf({ id, title, updated }: ShownConversation): Row {
  const row: Row = rows.get(id) ?? make('button', { type: 'button', onclick: () => void told(open)(id) });
  rows.set(id, row);
  const waits = state.approvals.some(({ sessionId }) => sessionId === id);
  // Waiting outranks working: a busy conversation that needs an approval reads 'Needs your input'.
  const day = waits ? 'Needs your input' : state.busy.has(id) ? 'Working…' : date.format(updated);
  row.classList.toggle('waiting', waits);
  const drawn = `${day} ${title}`;
  // The text is rebuilt only when label or title differ from the last draw, for example when
  // 'Working…' gives way to a date.
  if (row.drawn !== drawn) row.replaceChildren(make('span', { dir: 'auto' }, title), make('small', {}, day));
  row.drawn = drawn;
  const isCurrent = id === state.current;
  row.classList.toggle('active', isCurrent);
  row.ariaCurrent = isCurrent ? 'true' : null;
  return row;
}

function drawTitle(): void {
  byId('title').textContent = conversation()?.title ?? unnamed;
  // Without a scene, loaded preferences show that the connection has answered, so the board is
  // what is lacking. Before that, the fixed name stands here.
  byId('scene').textContent = state.connection.scene
    ? state.connection.scene.project
    : state.connection.preferences
      ? 'Board unavailable'
      : 'Quillfen';
}

function rename(): void {
  const session = conversation();
  if (!session) return;
  renameField(byId('title'), session.title, {
    label: 'Conversation name',
    limit: 200,
    // The id was taken when the renaming began, so the name goes to that conversation even if
    // another is open by now.
    confirm: (title) => void told(ask)('rename', { id: session.id, title }),
  });
}

const classes = document.body.classList;
/** In narrow windows the list lies over the conversation. */
const isListAbove = (): boolean => classes.contains('history-open') && innerWidth <= 600;

export function toggleList(isOpen = !classes.contains('history-open')): void {
  classes.toggle('history-open', isOpen);
  byId('toggleSidebar').ariaExpanded = String(isOpen);
  // Asks the board for room. Its 'layout' message closes the list again when the page isn't
  // expanded.
  if (isOpen) tellDock('expand', { expanded: true });
}

/** Puts the cursor where the user writes. */
export const write = (): void => (isListAbove() ? byId('search') : prompt()).focus({ preventScroll: true });

export function installConversations(): void {
  whenChanged(drawList);
  whenChanged(drawTitle);
  byId('search').addEventListener('input', drawList);
  byId('new').addEventListener('click', told(startAnew));
  byId('title').addEventListener('click', rename);
  byId('toggleSidebar').addEventListener('click', () => {
    toggleList();
    if (classes.contains('history-open')) byId('search').focus();
  });
  addEventListener('keydown', (event) => {
    if (event.key !== 'Escape' || !isListAbove() || !isForPage(event)) return;
    event.preventDefault();
    toggleList(false);
    // After the list has closed, `write` picks the prompt; called before, it would pick the search
    // field.
    write();
  });
  for (const panel of [byId('sidebar'), document.querySelector('main')!]) keepKeyboard(panel, write);
  // What lies under the open list is there to be pressed.
  document.querySelector('main')!.addEventListener('click', ({ target, currentTarget }) => {
    if (target === currentTarget && isListAbove()) toggleList(false);
  });
}
