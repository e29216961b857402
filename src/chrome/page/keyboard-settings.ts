// The dialog in which users change key chords.

import { button, cancelButton, openDialog } from '../../page/dialog.ts';
import { make } from '../../page/elements.ts';
import { icon } from '../../page/icons.ts';
import { type ActionId, actions, categories, chord } from '../shortcut-table.ts';
import { confirmDialog } from './dialogs.ts';
import { mayUse, platformShortcut, restoreShortcuts, setShortcut, shortcuts } from './shortcuts.ts';

const tips = [
  ['Space + drag', 'pan'],
  ['Scroll', 'zoom at pointer'],
  ['Shift', 'add to selection'],
  ['Double-click', 'open an asset'],
  ['Esc', 'back to the board'],
] as const;
/**
 * A stored chord selects its entry by exact text, so the order within each name matters:
 * "Shift+Ctrl" would find none.
 */
const modifiers = ['', 'Ctrl', 'Alt', 'Shift', 'Ctrl+Shift', 'Ctrl+Alt', 'Alt+Shift', 'Ctrl+Alt+Shift'];
/**
 * "Plus" is written out because a bare + separates the parts of a chord.
 */
const keys = [
  ...'ABCDEFGHIJKLMNOPQRSTUVWXYZ0123456789',
  ...['Plus', '-', 'Delete', 'Insert', 'Home', 'End'],
  ...Array.from({ length: 12 }, (_, i) => `F${i + 1}`),
];
/** With Shift these keys type another sign, so no press would ever match such a chord. */
const changedByShift = /^(\d|-|Plus)$/;
/** Keys that say nothing without the next one. Accents are all called "Dead". */
const incomplete = ['Control', 'Meta', 'Alt', 'AltGraph', 'Shift', 'Dead', 'Process'];

/**
 * The list is drawn from the stored chords, the search text and `recording`, the one action that
 * waits for keys. Every change goes through `paint`, which builds all rows anew.
 */
export function keyboardSettings(): void {
  let recording: ActionId | undefined;

  const search = make('input', {
    ...{ type: 'search', placeholder: 'Search actions', ariaLabel: 'Search shortcuts' },
    oninput: () => {
      // The row that is recording may not survive the new search.
      recording = undefined;
      paint();
    },
  });
  const list = make('div', { className: 'shortcut-list' });
  const status = make('p', { className: 'field-error', role: 'alert' });
  const restore = (): void => {
    restoreShortcuts();
    finish();
    list.scrollTo(0, 0);
  };
  openDialog(
    { title: 'Keyboard shortcuts', id: 'keyboard-shortcuts', className: 'large', cross: 'Close', outlivesBoard: true },
    make(
      'p',
      { className: 'shortcut-tips' },
      ...tips.map(([key, does]) => make('span', {}, make('b', {}, key), ` ${does}`)),
    ),
    make('label', { className: 'shortcut-search' }, icon('search'), search),
    list,
    status,
    make('footer', {}, button('Restore defaults', restore), cancelButton('Close')),
  );
  paint();

  // Replaces every row, so the focus and any opened chooser are lost; callers that need the focus
  // set it again afterwards. The search looks at label and chord together, so "ctrl+s" finds Save
  // as well as "save" does.
  function paint(): void {
    const sought = search.value.toLowerCase();
    const found = actions.filter(
      ({ id, label }) => mayUse(id) && `${label} ${shortcuts[id]}`.toLowerCase().includes(sought),
    );
    const groups = categories.flatMap((category) => {
      const rows = found.filter((action) => action.category === category).map(row);
      return rows.length ? [make('h3', {}, category), ...rows] : [];
    });
    list.replaceChildren(...(groups.length ? groups : [make('p', {}, 'No matching actions.')]));
  }

  function row({ id, label }: (typeof actions)[number]): HTMLElement {
    const recordKeys = button('', () => record(id), {
      ...{ className: 'shortcut-keys', ariaLabel: `Record shortcut for ${label}` },
    });
    recordKeys.dataset['action'] = id;
    // An empty chord splits into one empty string; the filter drops it, and the row reads
    // "Unassigned".
    const parts = platformShortcut(shortcuts[id]).split('+').filter(Boolean);
    recordKeys.append(...parts.flatMap((part, i) => [...(i ? ['+'] : []), make('kbd', {}, part)]));
    if (!parts.length) recordKeys.append('Unassigned');
    // Only the recording row listens, so on the others Enter and Space still press the button.
    if (recording === id) recordKeys.addEventListener('keydown', (event) => press(id, event));
    const change = button(recording === id ? 'Press new keys…' : 'Change', () => record(id), {
      ...{ className: 'small bare', ariaLabel: `Change ${label} shortcut` },
    });
    const entry = make(
      'div',
      { className: 'shortcut-row' },
      make('span', {}, label),
      recordKeys,
      change,
      chooser(id, label),
    );
    entry.classList.toggle('recording', recording === id);
    return entry;
  }

  /** For those who can't press the chord, or want none. */
  function chooser(id: ActionId, label: string): HTMLElement {
    const details = make('details', {}, make('summary', {}, 'Choose keys or clear'));
    // Filled when it opens: the lists of all rows together hold some two thousand entries.
    details.addEventListener('toggle', () => {
      // The event also comes on closing and on each reopening. The summary is the first child, so
      // a second one means the lists are there.
      if (details.childElementCount > 1) return;
      const parts = shortcuts[id].split('+');
      const key = make('select', { ariaLabel: `Key for ${label}` }, ...keys.map((name) => new Option(name)));
      // Takes the key off the end and leaves the modifiers: "Ctrl+Alt+K" gives K here and
      // "Ctrl+Alt" below. An unassigned action starts at A.
      key.value = parts.pop() || 'A';
      const held = make(
        'select',
        { ariaLabel: `Modifiers for ${label}` },
        ...modifiers.map((name) => new Option(platformShortcut(name) || 'None', name)),
      );
      held.value = parts.join('+');
      const take = (): unknown => assign(id, [held.value, key.value].filter(Boolean).join('+'));
      const assignChosen = button('Assign', take, { className: 'small' });
      const clear = button('Clear', () => assign(id, ''), { className: 'small' });
      const check = (): void => {
        // The pattern covers the whole name, so with Shift held 5 is barred but F5 is not.
        for (const option of key.options)
          option.disabled = held.value.includes('Shift') && changedByShift.test(option.value);
        // A stored key that is missing from the list leaves nothing selected. The first test
        // catches that before the second reads the selected option.
        assignChosen.disabled = !key.value || key.selectedOptions[0]!.disabled;
      };
      held.onchange = check;
      key.onchange = check;
      check();
      details.append(make('div', { className: 'field-row' }, held, key, assignChosen, clear));
    });
    return details;
  }

  function record(id: ActionId): void {
    recording = id;
    // Painting comes first, because it replaces the button; the new one carries the key listener
    // and must get the focus.
    paint();
    focusKeys(id);
  }

  function press(id: ActionId, event: KeyboardEvent): void {
    // Swallowed before anything is decided, so that not even an incomplete or refused key sets off
    // something else in the page or closes the dialog.
    event.preventDefault();
    event.stopPropagation();
    if (incomplete.includes(event.key)) return;
    if (event.key === 'Escape') finish(id);
    else assign(id, chord(event));
  }

  // The first `setShortcut` answers which action holds the chord, if one does. Only after a yes
  // does the second call take it over; after a no the row is drawn again unchanged. A refused
  // chord throws: its reason is shown and the recording goes on, so other keys can be pressed at
  // once.
  async function assign(id: ActionId, keys: string): Promise<void> {
    try {
      const holding = setShortcut(id, keys);
      const holder = actions.find((action) => action.id === holding);
      const question = `Replace the shortcut for ${holder?.label}?`;
      const options = { title: 'Replace shortcut?', confirmText: 'Replace', deletes: false };
      if (holder && (await confirmDialog(question, options))) setShortcut(id, keys, true);
      finish(id);
    } catch (error) {
      status.textContent = (error as Error).message;
    }
  }

  // Ends a recording whether or not it changed anything. Without an id, as after restoring the
  // defaults, the focus is not set.
  function finish(id?: ActionId): void {
    recording = undefined;
    status.textContent = '';
    paint();
    if (id) focusKeys(id);
  }

  // Looks the button up anew, since painting replaced it. The row may be gone: after a search for
  // a chord, changing that chord drops the action from the results.
  const focusKeys = (id: ActionId): void => list.querySelector<HTMLElement>(`[data-action="${id}"]`)?.focus();
}
