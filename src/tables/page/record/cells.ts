// Cells that are about media, links and other records: what they show, and the dialogs and menus behind them.

import { isolated } from '../../../model/isolated.ts';
import { button, signButton } from '../../../page/dialog.ts';
import { make } from '../../../page/elements.ts';
import type { Beside } from '../../../page/floating.ts';
import { type IconName, icon } from '../../../page/icons.ts';
import { labelled } from '../../../page/inputs.ts';
import { type MenuEntry, openMenu } from '../../../page/menu.ts';
import { call } from '../../../page/results.ts';
import { compactLink } from '../../records/shared-links.ts';
import { type Column, type Link, type Row, type Source, stored } from '../../table.ts';
import { boardItem, itemName } from '../board/objects.ts';
import { locateObject, openAsset } from '../board/show.ts';
import type { CellKind } from '../cells/cell.ts';
import { display } from '../cells/display.ts';
import { plus, textButton } from '../cells/opener.ts';
import { FieldFault, openForm } from '../chrome/form.ts';
import { openRecord } from '../state/open-record.ts';
import { writeCell } from '../state/selection.ts';
import { addVersion, editSource } from './add-version.ts';
import { images } from './image-cell.ts';
import { openLinkedRecords } from './linked-records.ts';
import { fetchFrameComments, sourceImport } from './source-import.ts';
import { attach, latestOf, pickMedia, versionHistory } from './versions.ts';

/**
 * A small sign button beside a cell's main content. The tabIndex of -1 keeps it out of the Tab
 * order, and isStill disables it, for cells whose table is locked.
 */
const more = (
  name: IconName,
  label: string,
  open: (from: HTMLButtonElement) => unknown,
  isStill = false,
): HTMLElement => signButton(name, label, open, { className: 'tiny', disabled: isStill, tabIndex: -1 });

/** The names of linked records, and the list that changes them. Whoever may not change them can still open them. */
export const linkedRecords: CellKind = {
  isForReaders: true,
  // Both forms of the cell open the same list, anchored at the cell's element. The column name is
  // part of the label because the names alone would not tell a screen reader which field this is.
  draw(element, { row, column }) {
    const names = stored(row, column.id) ? display(row, column) : '';
    const open = (): void => openLinkedRecords(element, row, column);
    const label = `${isolated(column.name)}: ${isolated(names) || 'empty'}`;
    if (!names) {
      // The false stands where other cells pass isLocked, so that the list can be opened from an
      // empty cell in a locked table too.
      element.replaceChildren(plus(label, false, open));
      return;
    }
    const look = { className: 'project-picks', ariaLabel: label, title: names, tabIndex: -1 };
    element.replaceChildren(button([make('span', { className: 'project-pick', dir: 'auto' }, names)], open, look));
  },
  edit: (element, { row, column }) => openLinkedRecords(element, row, column),
};

/**
 * A lock disables the edit button and the plus sign, but following the link stays possible. The
 * stored value may be a plain string or an object with url and label, and compactLink takes both.
 */
export const link: CellKind = {
  draw(element, { row, column, isLocked }) {
    const edit = (): void => editLink(row, column);
    const { url, label } = compactLink((stored(row, column.id) || '') as Link | string);
    element.replaceChildren(
      ...(url
        ? [
            button(label, () => call(board.openLink(url)), { ...textButton, title: url }),
            more('edit', 'Edit link', edit, isLocked),
          ]
        : [plus('Edit link', isLocked, edit)]),
    );
  },
  edit: (_, { row, column }) => editLink(row, column),
};

/**
 * A plain string is taken as an address without display text. Applying the form writes the object
 * form, so an older string value changes its shape at that moment even if the address stays the
 * same.
 */
function editLink(row: Row, column: Column): void {
  const value = (stored(row, column.id) || '') as Link | string;
  const before = typeof value === 'string' ? { url: value, label: '' } : value;
  const url = make('input', {
    type: 'url',
    value: before.url,
    pattern: '[hH][tT][tT][pP][sS]?://.+',
    autocomplete: 'off',
  });
  url.dataset['wrong'] = 'Use an HTTP(S) link.';
  const label = make('input', { value: before.label, maxLength: 300, autocomplete: 'off' });
  const save = (): void => {
    // The throw comes before writeCell, so a refused address leaves the cell as it was. The fault
    // carries the input it belongs to.
    if (!url.reportValidity()) throw new FieldFault('', url);
    const address = url.value.trim();
    // An empty address is written as the empty string, not as an object with an empty url. The
    // display text is dropped with it, and the cell counts as empty again.
    writeCell(row, column, address && { url: address, label: label.value });
  };
  openForm({ title: 'Edit link', confirm: 'Apply', save }, labelled('URL', url), labelled('Display text', label));
}

/**
 * The cell stores the id of a board item and looks the item up on each draw, so the name shown
 * follows the board. An id for which boardItem finds nothing is drawn like an empty cell, with the
 * plus sign.
 */
export const asset: CellKind = {
  draw(element, { row, column, isLocked }) {
    const item = boardItem(String(stored(row, column.id) ?? ''));
    const change = (): void => pickAsset(row, column);
    element.replaceChildren(
      ...(item
        ? [
            button(itemName(item), () => locateObject({ id: item.id, kind: 'item' }), textButton),
            more('edit', 'Change', change, isLocked),
          ]
        : [plus('Link asset', isLocked, change)]),
    );
  },
  edit: (_, { row, column }) => pickAsset(row, column),
};

/**
 * The column goes to attach as the asset option, which sets this call apart from the one in
 * addVersion, where the item is attached as a version without naming a column.
 */
const pickAsset = (row: Row, column: Column): void =>
  pickMedia('Link board asset', (itemId) => attach(row, itemId, { asset: column }));

/** The record's newest medium, and where its original lies. */
export const source: CellKind = {
  // Two independent facts decide the content: a latest version on the board, and an original
  // outside it. With neither there is a plus sign; with one or both, each gets its own button,
  // followed by the menu button.
  draw(element, { row, column, isLocked }) {
    const version = latestOf(row);
    const outside = outsideOf(row, column);
    // Assigned as a property, so a redraw replaces the handler instead of adding a second one. It
    // is set before the early return below, which gives an empty cell the menu too. Stopping the
    // event keeps handlers further up from answering the same right click.
    element.oncontextmenu = (event) => {
      event.preventDefault();
      event.stopPropagation();
      sourceMenu(row, column, isLocked, event);
    };
    if (!version && !outside) {
      element.replaceChildren(plus('Add source', isLocked, () => editSource(row, column)));
      return;
    }
    const parts: HTMLElement[] = [];
    if (version) {
      const item = boardItem(version.itemId);
      // The name on the board goes before the one kept in the version, so a renamed item shows its
      // present name. If the item is gone, the kept name still tells what it was: version 3 reads
      // "v3 · " and that name.
      const name = `v${version.number} · ${isolated(item ? itemName(item) : version.name)}`;
      const words = [brandMark(), make('span', { className: 'one-line' }, name)];
      // Without its board item there is nothing to open, so the button stays visible but disabled.
      const open = button(words, () => openAsset(version.itemId), { ...textButton, disabled: !item });
      open.title = open.ariaLabel = 'Open linked asset in Quillfen';
      parts.push(open);
    }
    if (outside) {
      const open = button([icon(outside.provider)], () => call(board.openLink(outside.url)), textButton);
      open.title = open.ariaLabel = 'Open original';
      // The provider's icon is enough beside a version's name. Standing alone it gets words, so
      // that the cell does not consist of a bare icon.
      if (!version) open.append(make('span', { className: 'one-line' }, 'Source file'));
      parts.push(open);
    }
    // This button stays enabled under a lock, because the menu also holds entries that change
    // nothing. The lock is passed on and applied to single entries there.
    parts.push(more('more', 'Source actions', (from) => sourceMenu(row, column, isLocked, from)));
    element.replaceChildren(...parts);
  },
  edit: (_, { row, column }) => editSource(row, column),
};

/**
 * An empty cell and a source whose provider is "quillfen" both give undefined, so callers need one
 * check to know whether there is an original to open or refresh.
 */
function outsideOf(row: Row, column: Column): Exclude<Source, { provider: 'quillfen' }> | undefined {
  const value = stored(row, column.id) as Source | '' | undefined;
  return value && value.provider !== 'quillfen' ? value : undefined;
}

/**
 * Opened from a right click or from the button in the cell, with beside telling where to place it.
 * Entries that change the record follow isDisabled; opening the original and the board links stay
 * available, and the history depends on whether there is a version.
 */
function sourceMenu(row: Row, column: Column, isDisabled: boolean, beside: Beside): void {
  const outside = outsideOf(row, column);
  // The source comes in as a parameter whose type excludes undefined, so the callbacks can use it
  // without checking again. Fetching comments is added for "frameio" alone.
  const ofOriginal = (from: typeof outside & {}): MenuEntry[] => [
    { label: 'Open original', icon: 'external', run: () => call(board.openLink(from.url)) },
    ...(from.provider === 'frameio'
      ? [{ label: 'Fetch comments', icon: 'chat' as const, run: () => fetchFrameComments(row, from), isDisabled }]
      : []),
    { label: 'Refresh from source', icon: 'refresh', run: () => sourceImport(row, from, column), isDisabled },
  ];
  openMenu(
    'Source',
    [
      outside ? ofOriginal(outside) : [],
      [
        { label: 'Add version…', icon: 'plus', run: () => addVersion(row), isDisabled },
        { label: 'Version history', icon: 'layers', run: () => versionHistory(row), isDisabled: !latestOf(row) },
        { label: 'Board links', icon: 'link', run: () => openRecord(row.id) },
      ],
    ],
    beside,
    { isNamed: true },
  );
}

/**
 * Built from the "image" icon by swapping its class and the href of its first child, so it keeps
 * the structure that icon makes. It relies on that child being there, since setAttribute is called
 * on it unchecked.
 */
function brandMark(): SVGSVGElement {
  const mark = icon('image');
  mark.classList.replace('vq-icon', 'vq-brand-icon');
  mark.firstElementChild!.setAttribute('href', '#brand');
  return mark;
}

/** How many photos there are; the details of the record show them. */
export const photos: CellKind = {
  isForReaders: true,
  // A column with imageAttachments is handed over whole to the image cell. Other columns show
  // their display text, or a plus sign, and both open the record. The plus is not disabled by a
  // lock, as it opens details rather than changing the cell.
  draw(element, cell) {
    const { row, column } = cell;
    if (column.imageAttachments) {
      images.draw!(element, cell);
      return;
    }
    const open = (): Promise<void> => openRecord(row.id);
    const text = stored(row, column.id) ? display(row, column) : '';
    element.replaceChildren(
      text ? button(text, open, textButton) : plus(`${isolated(column.name)}: empty`, false, open),
    );
  },
  // The same split as in draw; the two must agree, or a cell would be drawn as one kind and edited
  // as the other.
  edit(element, cell) {
    if (cell.column.imageAttachments) images.edit!(element, cell);
    else void openRecord(cell.row.id);
  },
};
