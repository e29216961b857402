// What the canvas shows of updates: an entry in the File menu, a button when one is ready, and the dialog behind both.

import { sentence } from '../../bridge/bridge.ts';
import { addCommand } from '../../canvas/page/board/command-table.ts';
import { prepareCanvasUpdate } from '../../canvas/page/commands/settle.ts';
import { cancelButton, openDialog } from '../../page/dialog.ts';
import { make } from '../../page/elements.ts';
import { run } from '../../page/results.ts';
import type { UpdateAction, UpdateState } from '../update.ts';

/**
 * Words for each status, used by draw only when the state brings no message of its own. The whole
 * table is built on each call, and the status then picks one entry; a download at 42 percent reads
 * "Downloading update… 42%".
 */
const texts = (state: UpdateState): string =>
  ({
    idle: 'Check for a new beta release.',
    checking: 'Checking for updates…',
    current: 'You’re up to date.',
    available: `Version ${state.version} is available.`,
    downloading: `Downloading update… ${state.percent || 0}%`,
    ready: `Version ${state.version} is ready.`,
    portable: 'Install the beta once to receive automatic updates.',
    error: 'Could not check for updates. Try again.',
    installing: '',
  })[state.status];

/**
 * Button labels, and through isOffered also the list of statuses that count as an offered update.
 * A status added here turns the menu entry to "Update available" as well.
 */
const actions: Partial<Record<UpdateState['status'], string>> = {
  ready: 'Restart and update',
  available: 'Download and update',
  downloading: 'Downloading…',
  installing: 'Restarting…',
};
/**
 * In these statuses the button is disabled. Downloading and installing are in both tables: they
 * have a label of their own but can't be pressed.
 */
const waits: readonly UpdateState['status'][] = ['portable', 'checking', 'downloading', 'installing'];
const isOffered = ({ status }: UpdateState): boolean => status in actions;

export function installUpdates(): void {
  let state: UpdateState | undefined;
  const entry = document.getElementById('updates-open')!;
  const label = entry.querySelector('.vq-menu-label')!;
  const ready = make(
    'button',
    { type: 'button', className: 'update-ready', title: 'View release notes and restart when ready' },
    'Update ready',
  );
  // The dialog gets a function and not the state, because show replaces the state with each piece
  // of news and a click must act on the latest.
  const dialog = updatesDialog(() => state);

  // News from the board, the first status and the answer to a click all pass through here, so menu
  // entry, ready button and dialog change together.
  const show = (next: UpdateState): void => {
    state = next;
    label.textContent = entry.title = isOffered(next) ? 'Update available' : 'Updates…';
    // It is one element throughout: prepending it again moves it and adds no second button, and
    // removing it when it isn't in the page does nothing.
    if (next.status === 'ready') document.querySelector('.window-buttons')!.prepend(ready);
    else ready.remove();
    dialog.draw(next);
  };
  addCommand('updates-open', dialog.open);
  ready.addEventListener('click', dialog.open);
  board.onUpdate(show);
  void run(async () => {
    const first = await board.updates('status');
    if (!first) return;
    show(first);
    // Shown only once a first state has been drawn, so the entry never opens an empty dialog.
    entry.hidden = false;
  })();
  // The click handler looks this up when it runs, so it can be set after the dialog is made. Until
  // then the answer goes nowhere.
  dialog.answered = show;
}

type UpdatesDialog = { open(): void; draw(state: UpdateState): void; answered(state: UpdateState): void };

function updatesDialog(current: () => UpdateState | undefined): UpdatesDialog {
  const version = make('p');
  const status = make('p', { className: 'update-status', role: 'status' });
  const notes = make('pre', { className: 'update-notes', tabIndex: 0, ariaLabel: 'Release notes' });
  const act = make('button', { type: 'button', className: 'primary' });
  const content = [
    version,
    status,
    notes,
    make(
      'p',
      { className: 'update-hint' },
      'Updates download automatically. Restart when your work is saved and your call has ended.',
    ),
    make('footer', {}, cancelButton('Close'), act),
  ];
  let dialog: HTMLDialogElement | undefined;

  // Without a state, and in each status other than ready and available, the wish is a check; after
  // an error the button therefore tries again.
  const wish = (): UpdateAction => {
    const status = current()?.status;
    return status === 'ready' ? 'install' : status === 'available' ? 'download' : 'check';
  };
  act.onclick = run(async () => {
    const action = wish();
    if (action === 'install') {
      // Saving can take a while, so a second click must not start it again. If it fails, the
      // button comes back and the return keeps the install from being asked for.
      act.disabled = true;
      status.textContent = 'Saving your board before restarting…';
      try {
        await prepareCanvasUpdate();
      } catch (error) {
        status.textContent = `Could not save: ${sentence(error)}`;
        act.disabled = false;
        return;
      }
    }
    parts.answered(await board.updates(action));
  });

  const parts: UpdatesDialog = {
    open() {
      // The same elements go into each new dialog, so it opens with what draw last wrote, even if
      // that came while it was closed.
      if (!dialog?.open) dialog = openDialog({ title: 'Quillfen updates', outlivesBoard: true }, ...content);
    },
    draw(state) {
      version.textContent = `Version ${state.current} · Beta`;
      status.textContent = state.message || texts(state);
      notes.textContent = state.notes;
      notes.hidden = !state.notes;
      act.textContent = actions[state.status] ?? 'Check for updates';
      act.disabled = waits.includes(state.status);
    },
    answered() {},
  };
  return parts;
}
