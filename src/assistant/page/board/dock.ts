// The assistant beside the board: a bar with one line of status, and in its place, once it is opened, the conversation.
// That is a page of its own in a frame: it and the board only send each other messages.

import { boardLoaded } from '../../../canvas/page/board/scene.ts';
import { viewportElement } from '../../../canvas/page/view/world.ts';
import { shortcuts } from '../../../chrome/page/shortcuts.ts';
import { fields, isText } from '../../../model/reading.ts';
import { make } from '../../../page/elements.ts';
import { onEscape } from '../../../page/escape.ts';
import { holdKeys, inTurn, press as pressKey } from '../../../page/hold-keys.ts';
import { call, telling } from '../../../page/results.ts';
import { bottomBars } from '../../../page/toast.ts';
import type { SurfaceNews, Work, WorkNews } from '../../bridge.ts';
import { palette } from '../../conversation/appearance.ts';
import type { AssistantProgress } from '../../imported.ts';
import { type BarState, barOf, type DockBar, type Source } from './dock-bar.ts';
import { keepClear } from './dock-place.ts';
import { heldUp, waitsFor } from './hands.ts';

/** There is one for the page's life, or none as long as nobody may use it. */
let panel: HTMLElement | undefined;
let bar: DockBar | undefined;
let frame: HTMLIFrameElement | undefined;
let loading: Promise<void> | undefined;
/** Of the page in the frame: messages go nowhere else, and come from nowhere else. */
let origin = '';
const idle: BarState = { busy: false, draft: '', progress: '' };
let state = idle;
let isExpanded = false;
/** The conversation has a window of its own. */
let isDetached = false;
let work: Work = { busy: false, waits: false };
/** How often it has moved. */
let moves = 0;
/** The page in the frame listens; and who waits for that. */
let isReady = false;
let listening: Promise<void> = Promise.resolve();
let listens = (): void => {};
let queued: object[] = [];
let cleanup: (() => void)[] = [];
/** Who has the keyboard again once the conversation closes. */
let before: HTMLElement | undefined;

const mostQueued = 30;
/** In milliseconds: so long, a press shows nothing rather than an empty frame. */
const patience = 700;
/** In milliseconds: boards and tables often change several times in a row. */
const pause = 120;

const isOpen = (): boolean => panel?.classList.contains('is-open') === true;

/** Builds the bar once, and answers it; nothing where the account may not use the assistant. */
export function mountAssistant(): HTMLElement | undefined {
  if (document.documentElement.dataset['kestleAccess'] !== 'true') return undefined;
  if (panel) return panel;
  const toggle = (event: MouseEvent): void => {
    // Its chord presses the button from wherever the keyboard is.
    const isOnBar = !event.detail && document.activeElement === bar!.open;
    before = isOnBar ? bar!.open : viewportElement();
    if (isOpen()) collapseWorkbench();
    else void opening(() => holdKeys(openWorkbench()))();
  };
  const connect = opening(async (source: Source) => {
    await openWorkbench();
    post('settings', { source });
  });
  bar = barOf(toggle, (source) => void connect(source));
  const conversation = make('section', {
    ...{ id: 'assistant-conversation', className: 'assistant-conversation', ariaLabel: 'Assistant conversation' },
    tabIndex: -1,
  });
  conversation.addEventListener('keydown', passOn);
  panel = make(
    'aside',
    { id: 'ai-panel', className: 'assistant-workbench assistant-dock', ariaLabel: 'Kestle Assistant' },
    conversation,
    bar.element,
  );
  panel.classList.toggle('is-expanded', isExpanded);
  document.body.append(panel);
  cleanup = listen(panel, conversation);
  drawBar();
  void opening(ensureFrame)();
  return panel;
}

export function unmountAssistant(): void {
  for (const end of cleanup.splice(0)) end();
  panel?.remove();
  panel = bar = frame = loading = undefined;
  [isReady, queued, state] = [false, [], idle];
}

/** Fails with a sentence. */
export async function openWorkbench(): Promise<void> {
  if (!mountAssistant()) throw new Error('Kestle is not enabled for this account.');
  // Asked for its page, the core brings the conversation's own window to the front, if there is one.
  await ensureFrame();
  await Promise.race([listening, new Promise((resolve) => setTimeout(resolve, patience))]);
  if (isDetached || !panel) return;
  panel.classList.remove('is-minimized');
  panel.classList.add('is-open');
  showPage();
  drawBar();
}

/** Only the board can give the keyboard to the frame: its page may not take it. */
function showPage(): void {
  // Until it listens, what is typed waits here.
  if (!isReady) {
    frame?.parentElement?.focus({ preventScroll: true });
    return;
  }
  // What had it before its page came would keep it from that page.
  if (document.activeElement === frame) frame?.blur();
  frame?.focus({ preventScroll: true });
  post('show', { chord: shortcuts['toggle-kestle'] });
}

/** For whoever works on the board, the mark alone stays, out of his way. */
export function collapseWorkbench(isMinimized = false): void {
  if (!panel) return;
  const hadKeyboard = panel.contains(document.activeElement);
  panel.classList.remove('is-open');
  panel.classList.toggle('is-minimized', isMinimized);
  if (hadKeyboard) before?.focus({ preventScroll: true });
  post('collapsed');
  drawBar();
}

/** What fails says so in the bar. */
const opening = telling((failure) => {
  if (!panel) return;
  state = { ...state, progress: failure, failure };
  panel.classList.remove('is-minimized');
  drawBar();
});

function ensureFrame(): Promise<void> {
  if (frame) return Promise.resolve();
  const mine = (loading ??= makeFrame());
  return mine.finally(() => {
    if (loading === mine) loading = undefined;
  });
}

async function makeFrame(): Promise<void> {
  const [mine, asked] = [panel, moves];
  const { url, detached, work: now } = await call(board.ai('workbench-open'));
  if (!mine || panel !== mine) return;
  // The answer says where it was.
  if (asked !== moves) return makeFrame();
  isDetached = detached;
  work = now;
  const { failure, ...rest } = state;
  state = rest;
  drawBar();
  if (detached) return;
  origin = new URL(url).origin;
  listening = new Promise((resolve) => (listens = resolve));
  // A title would lie over it as a hint.
  frame = make('iframe', { ariaLabel: 'Assistant conversation' });
  frame.sandbox.add('allow-scripts', 'allow-same-origin');
  frame.src = url;
  // It has the keyboard from the board itself.
  frame.addEventListener('keyboard-taken', (event) => isOpen() && event.preventDefault());
  frame.addEventListener('load', () => post('layout', { embedded: true, expanded: isExpanded }));
  mine.querySelector('#assistant-conversation')!.append(frame);
}

/** Which key goes where stands in hand-over/keys.ts. */
function passOn(event: KeyboardEvent): void {
  const { key, shiftKey, ctrlKey, metaKey, altKey } = event;
  if (ctrlKey || metaKey || altKey || !(key.length === 1 || key === 'Enter' || key === 'Backspace')) return;
  event.preventDefault();
  event.stopPropagation();
  post('key', { key, shiftKey });
}

/** Nothing is lost that is said before the page listens, short of what nobody would still want. */
function post(type: string, more: object = {}): void {
  const message = { type: `quillfen-${type}`, ...more };
  if (isReady && frame) frame.contentWindow?.postMessage(message, origin);
  else queued = [...queued, message].slice(-mostQueued);
}

function listen(panel: HTMLElement, conversation: HTMLElement): (() => void)[] {
  const ends = new AbortController();
  const { signal } = ends;
  panel.addEventListener('assistant-compose-request', (event) => {
    const { prompt, email } = fields((event as CustomEvent).detail);
    void opening(async () => {
      await openWorkbench();
      if (isDetached) await call(board.ai('workbench-compose', { prompt: String(prompt), email: email === true }));
      else post('compose', { prompt, email: email === true });
    })();
  });
  const press = (event: Event): void => {
    const { target } = event;
    const isBeside = target instanceof Element && !panel.contains(target) && !target.closest('dialog');
    if (isOpen() && isBeside) collapseWorkbench(true);
  };
  document.addEventListener('pointerdown', press, { capture: true, signal });
  addEventListener('message', hear, { signal });

  let timer = 0;
  const tellContext = (): void => {
    clearTimeout(timer);
    if (isDetached) void board.ai('workbench-context');
    else post('context-changed');
  };
  const tellSoon = (): void => {
    clearTimeout(timer);
    timer = window.setTimeout(tellContext, pause);
  };
  document.addEventListener('assistant-context-changed', tellSoon, { signal });
  // Until the page asks for the new colours by itself, nothing could be read.
  const repaint = (): void => {
    const style = getComputedStyle(document.documentElement);
    const [surface, text, accent] = ['surface', 'text', 'accent'].map((name) =>
      style.getPropertyValue(`--canvas-${name}`).trim(),
    );
    state = { ...state, theme: palette({ surface, text, accent }) };
    drawBar();
    tellContext();
  };
  document.addEventListener('color-mode-applied', repaint, { signal });
  return [
    () => ends.abort(),
    () => clearTimeout(timer),
    onEscape(conversation, () => collapseWorkbench()),
    boardLoaded.hear(tellSoon),
    heldUp.hear(drawBar),
    board.onAssistantProgress(follow),
    bottomBars.add(() => (isOpen() ? conversation : bar!.element)),
    keepClear(panel),
  ];
}

function follow(news: AssistantProgress | SurfaceNews | WorkNews): void {
  if ('surface' in news) moves++;
  if ('work' in news) work = news.work;
  else if ('stage' in news) state = { ...state, progress: news.stage };
  else if (news.surface === 'popout') {
    frame?.remove();
    frame = undefined;
    isReady = false;
    isDetached = true;
    state = { ...state, busy: false, progress: '' };
    collapseWorkbench();
    // What has changed while it moved, its colours for instance, was told to the frame.
    void board.ai('workbench-context');
  } else {
    isDetached = false;
    void opening(openWorkbench)();
  }
  drawBar();
}

function hear({ source, origin: from, data }: MessageEvent): void {
  if (!frame || source !== frame.contentWindow || from !== origin) return;
  const message = fields(data);
  if (message['type'] === 'quillfen-state') {
    state = { ...state, ...(fields(message['state']) as Partial<BarState>) };
    drawBar();
  } else if (message['type'] === 'quillfen-ready') {
    isReady = true;
    listens();
    for (const waiting of queued.splice(0)) frame.contentWindow!.postMessage(waiting, origin);
    post('layout', { embedded: true, expanded: isExpanded });
    if (isOpen()) showPage();
  } else if (message['type'] === 'quillfen-collapse') collapseWorkbench();
  // Before it listens, the keyboard comes to it once more.
  else if (message['type'] === 'quillfen-focus') isReady && inTurn(() => post('caught-up'));
  else if (message['type'] === 'quillfen-key') {
    // Pressed after it had closed, before the browser has handed the keyboard back.
    const given = fields(message['press']);
    const type = given['type'] === 'keyup' ? 'keyup' : 'keydown';
    if (!isOpen()) pressKey(new KeyboardEvent(type, { ...given, bubbles: true, cancelable: true }));
  } else if (message['type'] === 'quillfen-popout-request') post('popout');
  else if (message['type'] === 'quillfen-expand') {
    const { expanded = !isExpanded } = message;
    isExpanded = expanded === true;
    panel!.classList.toggle('is-expanded', isExpanded);
    post('layout', { expanded: isExpanded });
  }
}

const drawBar = (): void => {
  if (!panel) return;
  takeColors(panel, fields(state.theme));
  // The page itself knows a moment earlier.
  const busy = isDetached ? work.busy : state.busy;
  const waits = work.waits ? 'Needs your input' : waitsFor;
  panel.classList.toggle('is-working', busy && !waits);
  panel.classList.toggle('is-waiting', !!waits);
  panel.classList.toggle('is-detached', isDetached);
  bar!.draw({ ...state, busy }, { isOpen: isOpen(), isDetached, waits });
};

/** The bar takes from the page what keeps both readable, and nothing else. */
function takeColors({ style }: HTMLElement, theme: Record<string, unknown>): void {
  for (const [name, value] of Object.entries(theme)) {
    const form = name === '--assistant-fill' ? /^(7[2-9]|[89]\d|100)%$/ : /^#[\da-f]{6}$/i;
    if (name.startsWith('--assistant-') && isText(value) && form.test(value)) style.setProperty(name, value);
  }
}
