// The bar itself: the assistant's name, one line of status, and the accounts that it may read.

import { make, update } from '../../../page/elements.ts';
import { icon, iconButton } from '../../../page/icons.ts';
import type { LinkedAccount } from '../../conversation/requests.ts';

/** What the conversation's page tells of itself. */
export type BarState = {
  busy: boolean;
  /** What is half written there. */
  draft: string;
  /**
   * Shown while `busy`; if empty, the bar says “Working…” instead.
   */
  progress: string;
  gmail?: LinkedAccount;
  dropbox?: LinkedAccount;
  theme?: unknown;
  /** Why the conversation can't be opened, until it can. */
  failure?: string;
};

/**
 * Label and image type of each account. The key serves three times: as the field of `BarState`
 * that `draw` reads, as `data-source`, and as the image's name, so `gmail` loads
 * `assets/gmail.png`. A new source needs all of these.
 */
const sources = { gmail: ['Gmail', 'png'], dropbox: ['Dropbox', 'svg'] } as const;
export type Source = keyof typeof sources;

/**
 * `waits` is an empty string, not undefined, when nothing is awaited: `draw` puts it straight into
 * a label.
 */
type Surface = { isOpen: boolean; isDetached: boolean /** What it waits for, if it is the user. */; waits: string };

export type DockBar = {
  element: HTMLElement;
  open: HTMLElement;
  draw(state: BarState, surface: Surface): void;
};

/**
 * Builds the elements once; `draw` then changes texts, classes and labels in place, so the buttons
 * keep their listeners. The name and the chevron share `toggle`.
 */
export function barOf(toggle: (event: MouseEvent) => void, connect: (source: Source) => void): DockBar {
  const status = make('span', { className: 'assistant-bar-copy', dir: 'auto' });
  const open = make(
    'button',
    { id: 'assistant-bar-open', className: 'assistant-bar-open', type: 'button', onclick: toggle },
    icon('wizard'),
    make('strong', {}, 'Kestle'),
    make('span', { className: 'assistant-bar-divider' }),
    status,
  );
  open.setAttribute('aria-controls', 'assistant-conversation');
  // Its chord follows in the tooltip.
  open.dataset['shortcutTitle'] = 'Kestle';
  const connections = Object.entries(sources).map(([name, [label, type]]) => {
    // `Object.entries` widens the keys to plain strings.
    const source = name as Source;
    const button = make(
      'button',
      { className: 'assistant-bar-connection assistant-source', type: 'button', onclick: () => connect(source) },
      make('img', { src: `assets/${source}.${type}`, alt: label }),
      make('span', { className: 'connection-dot' }),
    );
    button.dataset['source'] = source;
    return { source, label, button };
  });
  const expand = iconButton(
    make('button', { type: 'button', onclick: toggle }),
    'chevron',
    'Expand or collapse Assistant',
  )!;
  expand.classList.add('assistant-bar-toggle');
  const buttons = [open, ...connections.map(({ button }) => button), expand];

  return {
    element: make('div', { className: 'assistant-bottom-bar' }, ...buttons),
    open,
    draw(state, surface) {
      const { isOpen, waits } = surface;
      const text = statusOf(state, surface);
      update(status, { textContent: text });
      open.ariaExpanded = String(isOpen);
      // An empty `waits` adds nothing. With “Your answer” while idle, the label reads “Open
      // Assistant: your answer”.
      open.ariaLabel = `${state.busy ? 'Open working Assistant' : 'Open Assistant'}${waits && `: ${waits.toLowerCase()}`}`;
      for (const { source, label, button } of connections) {
        // An account that the state leaves out counts as not linked.
        const { linked = false, email } = state[source] ?? {};
        button.classList.toggle('connected', linked);
        const title = `${label}: ${linked ? email || 'connected' : 'not linked'}`;
        // Written just when it differs, so that repeated drawing leaves the tooltip and the label
        // alone.
        if (button.title !== title) button.title = button.ariaLabel = title;
      }
    },
  };
}

/**
 * The first that applies wins: failure, what is awaited, the detached window, work, draft. While
 * busy with no progress told, a draft “Move the notes” stays hidden behind “Working…” until the
 * work ends.
 */
function statusOf({ busy, draft, progress, failure }: BarState, { isDetached, waits }: Surface): string {
  if (failure) return failure;
  if (waits) return waits;
  if (isDetached) return 'Conversation open in its own window';
  return busy ? progress || 'Working…' : draft || 'Ask anything on this board…';
}
