// What the details of a record consist of, in order: its name, what people look for first, then all the rest in a part that
// folds.

import { isolated } from '../../../model/isolated.ts';
import { button } from '../../../page/dialog.ts';
import { make, update } from '../../../page/elements.ts';
import { choicesOf, fillSelect } from '../../../page/inputs.ts';
import { run } from '../../../page/results.ts';
import { holds, readonlyTypes } from '../../field-types.ts';
import { notesPreview } from '../../records/review-notes.ts';
import { type Column, isSameLink, type Row, stored } from '../../table.ts';
import { plainValue } from '../../values/values.ts';
import { boardItem, itemName, linkedObjects, notesOf, objectName } from '../board/objects.ts';
import { openAsset } from '../board/show.ts';
import { display } from '../cells/display.ts';
import { nameMode } from '../fields/name-builder.ts';
import { mutateRecord } from '../state/mutate-part.ts';
import { isLocked, table } from '../state/tables.ts';
import { addVersion, editSource } from './add-version.ts';
import { editedField, type Part, type Report } from './edited-field.ts';
import { openLinkedRecords } from './linked-records.ts';
import { chooseObjects, linkTags } from './links.ts';
import { showNotes } from './notes.ts';
import { photosPart } from './photos.ts';
import { drawPreview } from './preview.ts';
import { attach, latestOf, pickMedia, versionHistory } from './versions.ts';

type Type = Column['type'];
/**
 * A lower rank comes earlier in the details. A type that is missing here gets `others` and goes
 * into the folded part, so a new type lands there until it is given a rank.
 */
const ranks: Partial<Record<Type, number>> = {
  ...{ choice: 1, person: 2, record: 3, formula: 5, duration: 5 },
  ...{ date: 4, daterange: 4, datetime: 4, datetimerange: 4 },
};
/**
 * Must stay above each number in `ranks`, because "below `others`" is the test for standing
 * outside the fold.
 */
const others = 6;
/**
 * Types whose section gets the `wide` class. The first column gets it too, whatever its type.
 */
const wide: ReadonlySet<Type> = new Set<Type>([
  ...(['daterange', 'datetimerange', 'datetime', 'photos', 'notes', 'longtext', 'multi', 'linked', 'link'] as const),
]);

/**
 * Disabled fields do not match, so a press on a field's name does not try to focus one that is
 * locked.
 */
const fields = ':is(input, textarea, select):enabled';

type Parts = { readonly elements: HTMLElement[]; readonly parts: Part[] };

/**
 * Builds the sections once and hands back their parts without drawing them. The values appear when
 * the caller calls `draw` on the parts with a row, and later calls reuse the same elements.
 */
export function recordParts(row: Row, report: Report): Parts {
  const parts: Part[] = [];
  // Registers the part as well as building its section, so each section has to be made through
  // here for its part to be in the returned list.
  const sectionOf = (name: string, part: Part, isWide = false, action?: HTMLElement): HTMLElement => {
    parts.push(part);
    const label = make('span', { className: 'one-line', dir: 'auto', title: name }, name);
    // The name is a span in a heading, not a label tied to an input, so focus is passed on by
    // hand. A part without an enabled field ignores the press.
    label.addEventListener('click', () => part.element.querySelector<HTMLElement>(fields)?.focus());
    const heading = make('h3', {}, label, ...(action ? [action] : []));
    return make(
      'section',
      { className: isWide ? 'record-field wide' : 'record-field', ariaLabel: name },
      heading,
      part.element,
    );
  };
  const [primary] = table().columns;
  // The first column is rank 0 even if its type has a rank of its own or none. The comparison is
  // by identity, which holds because `primary` and the sorted columns come from the same table in
  // one run.
  const rankOf = (column: Column): number => (column === primary ? 0 : (ranks[column.type] ?? others));
  const fieldOf = (column: Column): HTMLElement => {
    const { part, action } = partOf(row, column, report);
    return sectionOf(column.name, part, column === primary || wide.has(column.type), action);
  };
  // `toSorted` leaves the table's own column order alone and keeps columns of equal rank in that
  // order. Columns Name, Notes (longtext), Due (date) and Status (choice) rank 0, 6, 4 and 1, so
  // Name, Status and Due come first and Notes goes into the fold.
  const sorted = table().columns.toSorted((a, b) => rankOf(a) - rankOf(b));
  const first = sorted.filter((column) => rankOf(column) < others).map(fieldOf);
  const rest = sorted.filter((column) => rankOf(column) === others).map(fieldOf);
  const links = linksPart();
  // These sections belong to no column and stand after the remaining fields. The one for the
  // section is left out of a table that has no sections.
  rest.push(
    sectionOf('Row tag color', colorPart(row)),
    ...(table().sections?.length ? [sectionOf('Section', sectionPart(row))] : []),
    sectionOf('Board links', links.part, true, links.action),
    sectionOf('Media versions', versionsPart(row), true),
  );
  return {
    parts,
    elements: [
      make('div', { className: 'record-fields' }, ...first),
      make(
        'details',
        { className: 'folds record-more' },
        make('summary', {}, 'Other fields and media'),
        make('div', { className: 'record-fields' }, ...rest),
      ),
    ],
  };
}

/** `action` stands beside the field's name. */
type Made = { readonly part: Part; readonly action?: HTMLElement };

/**
 * Picks the kind of part from the column and the row as they are now. A part does not change its
 * kind at a later draw, so another name mode or column type needs a new call of `recordParts`.
 */
function partOf(row: Row, column: Column, report: Report): Made {
  const isName = column.id === table().columns[0]?.id;
  // The first column is judged by its name mode alone, and `readonlyTypes` is asked for the
  // others. This has to come before the tests below, which all lead to parts that can be edited.
  if (isName ? nameMode(row) !== 'text' : readonlyTypes.has(column.type)) return { part: calculatedPart(row, column) };
  if (holds(column.type) === 'pictures') return { part: photosPart(row, column) };
  if (holds(column.type) === 'records') return linkedPart(row, column);
  if (holds(column.type) === 'source' || holds(column.type) === 'asset') return mediaPart(row, column);
  return { part: editedField(row, column, report) };
}

/** A part that shows something, and is made anew when that changes. */
function shownPart(className: string, draw: (element: HTMLElement, row: Row) => void): Part {
  // One element serves for all draws, so its place in the page stays while `draw` changes what is
  // in it.
  const element = make('div', { className });
  return { element, draw: (row) => draw(element, row) };
}

const textPart = (textOf: (row: Row) => string): Part =>
  shownPart('record-value', (element, row) => {
    const text = textOf(row);
    // The `none` class follows the real text, before "Empty" takes the place of an empty one.
    element.classList.toggle('none', !text);
    element.dir = 'auto';
    update(element, { textContent: text || 'Empty' });
  });

/**
 * The types with a look of their own are taken out first, and what remains is shown as text.
 */
function calculatedPart(row: Row, column: Column): Part {
  if (column.type === 'thumbnail') return shownPart('record-value', drawPreview);
  if (column.type === 'linked') return tagsPart();
  if (column.type !== 'notes') return textPart((row) => display(row, column));
  // The button outlives many draws. Its press has to read the row of the last draw, not the one it
  // was made with, so each `draw` stores its row here.
  let latest = row;
  const open = button('', () => showNotes(latest), { className: 'record-wide-button', dir: 'auto' });
  return {
    element: open,
    draw(row) {
      latest = row;
      const notes = notesOf(row);
      open.textContent = notes.length ? notesPreview(notes) : 'Review notes';
    },
  };
}

function linkedPart(row: Row, column: Column): Made {
  let latest = row;
  // `latest` is read at the press, so the dialog starts from the row that was last drawn.
  const edit = button('Edit linked records', (from) => openLinkedRecords(from, latest, column), {
    className: 'record-action',
  });
  const part = shownPart('record-links', (element, row) => {
    latest = row;
    // Set before the early return below, since the lock can change while the names stay the same.
    edit.disabled = isLocked();
    const names = stored(row, column.id) ? display(row, column) : '';
    // The names drawn last are kept on the element. At the first draw the attribute is undefined,
    // which differs even from '', so "No linked records" does get drawn.
    if (element.dataset['shows'] === names) return;
    element.dataset['shows'] = names;
    const text = names || 'No linked records';
    element.replaceChildren(
      make('span', { className: names ? 'record-chip' : 'record-value none', dir: 'auto' }, text),
    );
  });
  return { part, action: edit };
}

/**
 * Serves two kinds of column: one that holds a source, edited as such, and one that holds an
 * asset, picked from the board's media and attached to this column.
 */
function mediaPart(row: Row, column: Column): Made {
  let latest = row;
  const change = (): void => {
    if (holds(column.type) === 'source') editSource(latest, column);
    else pickMedia('Link board asset', (itemId) => attach(latest, itemId, { asset: column }));
  };
  const edit = button('Edit', change, { className: 'record-action', ariaLabel: `Edit ${isolated(column.name)}` });
  const part = textPart((row) => {
    latest = row;
    edit.disabled = isLocked();
    if (holds(column.type) === 'asset') return display(row, column);
    // Falls back step by step: the stored source, then the name of the newest version, then '',
    // which `textPart` shows as "Empty".
    return plainValue(stored(row, column.id)) || latestOf(row)?.name || '';
  });
  return { part, action: edit };
}

/**
 * Keeps just the id of the row, because the changes are made on the record that `mutateRecord`
 * hands over.
 */
function colorPart({ id }: Row): Part {
  const color = make('input', { type: 'color', ariaLabel: 'Row tag color' });
  const text = make('output', { className: 'figure' });
  // `input` fires at each step of a choice and updates the text alone. `change` fires once the
  // choice is made, so one choice is stored once and not at every step.
  color.addEventListener('input', () => (text.textContent = color.value.toUpperCase()));
  const store = (): Promise<boolean> => mutateRecord(id, (record) => void (record.color = color.value));
  color.addEventListener('change', run(store));
  return {
    element: make('label', { className: 'record-inset' }, color, text),
    // The default colour is for show: a record without a colour keeps none until someone chooses
    // one.
    draw({ color: now = '#8dbce9' }) {
      color.disabled = isLocked();
      // While such a picker is in the document, a redraw leaves both the input and the text as
      // they are. The lock above still takes effect.
      if (document.querySelector('.color-picker')) return;
      color.value = now;
      text.textContent = now.toUpperCase();
    },
  };
}

function sectionPart({ id }: Row): Part {
  const select = make('select', { ariaLabel: 'Section' });
  const store = run(() => mutateRecord(id, (record) => void (record.sectionId = select.value)));
  select.addEventListener('change', store);
  // The sections that the options were last filled from. It starts as undefined, so the first draw
  // fills them.
  let shown: unknown;
  return {
    element: select,
    draw({ sectionId = '' }) {
      select.disabled = isLocked();
      const { sections = [] } = table();
      // Compares by identity: the options are rebuilt when the table has another array of
      // sections, and otherwise stay as they are.
      if (shown !== sections) fillSelect(select, choicesOf(sections, 'Unsectioned'), sectionId);
      shown = sections;
      // Set at each draw, because the record can move to another section while the options stay
      // the same.
      select.value = sectionId;
    },
  };
}

/** Draws the tags anew only when the record or the names of what it is linked to are others. */
function tagsPart(more: (row: Row) => HTMLElement[] = () => []): Part {
  // No JSON text is empty, so the first draw gets past the comparison.
  let shown = '';
  return shownPart('record-links', (element, row) => {
    const objects = linkedObjects(table(), row).map((link) => [link.id, objectName(link)]);
    // Everything the tags depend on has to be in this key, or they go stale. Names are in it
    // because an object can be renamed while the row stays the same, and the lock because
    // `linkTags` leaves out the unlink button under it.
    const now = JSON.stringify([objects, row.links, row.color, isLocked()]);
    if (now === shown) return;
    shown = now;
    // `more` comes first, so what is reached through versions or fields stands before the row's
    // own links.
    const tags = [...more(row), ...linkTags(row)];
    element.replaceChildren(...(tags.length ? tags : [make('span', { className: 'record-value none' }, 'None')]));
  });
}

function linksPart(): Made {
  // Filled by each draw, so the button opens the dialog for the record that is shown.
  let id = '';
  const edit = button('', () => chooseObjects(id), { className: 'record-action' });
  /** What belongs to the record only as its newest version or by a field. */
  const reached = (row: Row): HTMLElement[] =>
    linkedObjects(table(), row)
      .filter((link) => !row.links?.some((other) => isSameLink(other, link)))
      .map((link) => {
        // An object that is no longer found on the board keeps its tag, but with a disabled
        // button. These tags have no unlink button, as `row.links` holds nothing to take out for
        // them.
        const item = boardItem(link.id);
        const open = button(item ? itemName(item) : 'Unavailable asset', () => openAsset(link.id), { disabled: !item });
        return make('span', { className: 'record-link' }, open);
      });
  const tags = tagsPart(reached);
  const part: Part = {
    element: tags.element,
    // The button is brought up to date at each draw, while `tags.draw` decides for itself whether
    // the tags have to be made anew.
    draw(row) {
      ({ id } = row);
      edit.disabled = isLocked();
      edit.textContent = row.links?.length ? 'Edit links' : 'Link objects';
      tags.draw(row);
    },
  };
  return { part, action: edit };
}

/**
 * The card and the three buttons are made once. Their presses read `latest`, which each draw
 * replaces.
 */
function versionsPart(row: Row): Part {
  let latest = row;
  const picture = make('div');
  const name = make('b', { className: 'one-line', dir: 'auto' });
  const card = make('div', { className: 'record-latest' }, picture, name);
  const history = button('Version history', () => versionHistory(latest));
  const add = button('Add version…', () => addVersion(latest));
  const notes = button('Review notes', () => showNotes(latest));
  return {
    element: make('div', {}, card, make('div', { className: 'record-buttons' }, history, add, notes)),
    draw(row) {
      latest = row;
      const version = latestOf(row);
      // Without a version there is neither a card nor a history to open, while the buttons for
      // adding a version and for notes remain.
      card.hidden = history.hidden = !version;
      // Has to stand before the return below, or the lock would not reach the button of a record
      // without versions.
      add.disabled = isLocked();
      if (!version) return;
      // `drawPreview` remembers what it drew in this element, so calling it at each draw does not
      // load the same picture again.
      drawPreview(picture, row);
      name.textContent = `Latest: v${version.number} · ${isolated(version.name)}`;
    },
  };
}
