// The objects of the board that a record is linked to: their tags, and the dialog that chooses them.

import { isolated } from '../../../model/isolated.ts';
import { button, signButton } from '../../../page/dialog.ts';
import { make } from '../../../page/elements.ts';
import { run } from '../../../page/results.ts';
import { type BoardLink, isSameLink, type Row } from '../../table.ts';
import { boardObjects, objectName } from '../board/objects.ts';
import { locateObject } from '../board/show.ts';
import type { CellKind } from '../cells/cell.ts';
import { openForm } from '../chrome/form.ts';
import { mutateRecord } from '../state/mutate-part.ts';
import { isLocked, table } from '../state/tables.ts';
import { searchList } from './search-list.ts';

/** A tag for each linked object; a press on it shows the object. */
export function linkTags(row: Row, isStill = isLocked()): HTMLElement[] {
  // A row without links gives no tags, and the tags keep the order of `row.links`.
  return (row.links ?? []).map((link) => {
    const name = objectName(link) ?? 'Unavailable object';
    const show = button(name, () => locateObject(link), { title: name, tabIndex: -1, dir: 'auto' });
    const tag = make('span', { className: 'record-link' }, show);
    if (row.color) tag.style.setProperty('--c', row.color);
    // A still tag ends here with just its name button, so nothing on it can change the record.
    if (isStill) return tag;
    const unlink = (): Promise<boolean> =>
      mutateRecord(row.id, (record) => {
        // Filters the links of the record that the callback receives, not those of the drawn row,
        // and compares with `isSameLink` because the two may hold different objects for the same
        // link.
        record.links = record.links?.filter((other) => !isSameLink(other, link)) ?? [];
      });
    tag.append(signButton('close', `Unlink ${isolated(name)}`, unlink, { tabIndex: -1 }));
    return tag;
  });
}

/** The cell of a field that lists them. */
export const linkedObjectsCell: CellKind = {
  isForReaders: true,
  draw(element, { row }) {
    const hasLinks = !!row.links?.length;
    const edit = button(hasLinks ? 'Edit links' : '+', () => chooseObjects(row.id), {
      ...{ ariaLabel: hasLinks ? 'Edit links' : 'Link objects', disabled: isLocked(), tabIndex: -1 },
      className: hasLinks ? 'record-cell-action' : 'project-empty-action',
    });
    element.replaceChildren(
      ...(hasLinks ? [make('span', { className: 'record-links' }, ...linkTags(row)), edit] : [edit]),
    );
  },
  // The disabled state of the button covers presses on it alone, so this way in asks for the lock
  // itself.
  edit(_, { row }) {
    if (!isLocked()) chooseObjects(row.id);
  },
};

/**
 * Ticks what the row already links to, and stores nothing until the form calls `save`. An id
 * without a row opens no form.
 */
export function chooseObjects(id: string): void {
  const row = table().rows.find((row) => row.id === id);
  if (!row) return;
  const links = row.links ?? [];
  const objects = boardObjects().map(({ link, name, type }) => {
    // The checkbox itself holds the choice, so `save` also counts entries that the search has
    // hidden.
    const box = make('input', { type: 'checkbox', checked: links.some((other) => isSameLink(other, link)) });
    const text = make('span', { dir: 'auto' }, `${isolated(name)} · ${type}`);
    return { link, name, box, element: make('label', { className: 'tick' }, box, text) };
  });
  const save = (): void => {
    const isListed = (link: BoardLink): boolean => objects.some((object) => isSameLink(object.link, link));
    const ticked = objects.filter(({ box }) => box.checked).map(({ link }) => link);
    // Kept links stay in their order and new ones follow. With links A, B, C, where C is not among
    // the listed objects, and ticks on A and D, the result is A, C, D: B was unticked, while C had
    // no box to untick and so must survive.
    const chosen = [
      ...links.filter((link) => !isListed(link) || ticked.some((other) => isSameLink(other, link))),
      ...ticked.filter((link) => !links.some((other) => isSameLink(other, link))),
    ];
    // Thrown before the record is touched: 100 links pass, 101 store nothing.
    if (chosen.length > 100) throw new Error('Link up to 100 objects per row.');
    void run(mutateRecord)(id, (record) => void (record.links = chosen));
  };
  openForm(
    { title: 'Linked board objects', confirm: 'Apply links', toasts: true, save },
    ...searchList('Find an object', objects),
  );
}
