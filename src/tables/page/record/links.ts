// The objects of the board that a record is linked to: their tags, and the dialog that chooses them.

import { isolated } from '../../../model/isolated.ts';
import { button, cancelButton, openDialog } from '../../../page/dialog.ts';
import { make } from '../../../page/elements.ts';
import { iconButton } from '../../../page/icons.ts';
import { toast } from '../../../page/toast.ts';
import { type BoardLink, isSameLink, type Row } from '../../table.ts';
import { boardObjects, objectName } from '../board/objects.ts';
import { locateObject } from '../board/show.ts';
import type { CellKind } from '../cells/kinds.ts';
import { mutateRecord } from '../state/mutate-part.ts';
import { isLocked, table } from '../state/tables.ts';
import { searchList } from './search-list.ts';

/** A tag for each linked object; a press on it shows the object. */
export function linkTags(row: Row, isStill = isLocked()): HTMLElement[] {
  return (row.links ?? []).map((link) => {
    const name = objectName(link) ?? 'Unavailable object';
    const show = button(name, () => locateObject(link), { title: name, tabIndex: -1, dir: 'auto' });
    const tag = make('span', { className: 'record-link' }, show);
    if (row.color) tag.style.setProperty('--c', row.color);
    if (isStill) return tag;
    const unlink = (): Promise<boolean> =>
      mutateRecord(row.id, (record) => {
        record.links = record.links?.filter((other) => !isSameLink(other, link)) ?? [];
      });
    tag.append(iconButton(button('', unlink, { tabIndex: -1 }), 'close', `Unlink ${isolated(name)}`)!);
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
  edit(_, { row }) {
    if (!isLocked()) chooseObjects(row.id);
  },
};

export function chooseObjects(id: string): void {
  const row = table().rows.find((row) => row.id === id);
  if (!row) return;
  const links = row.links ?? [];
  const objects = boardObjects().map(({ link, name, type }) => {
    const box = make('input', { type: 'checkbox', checked: links.some((other) => isSameLink(other, link)) });
    const text = make('span', { dir: 'auto' }, `${isolated(name)} · ${type}`);
    return { link, name, box, element: make('label', { className: 'project-tick' }, box, text) };
  });
  const apply = async (): Promise<void> => {
    const isListed = (link: BoardLink): boolean => objects.some((object) => isSameLink(object.link, link));
    const ticked = objects.filter(({ box }) => box.checked).map(({ link }) => link);
    const chosen = [
      ...links.filter((link) => !isListed(link) || ticked.some((other) => isSameLink(other, link))),
      ...ticked.filter((link) => !links.some((other) => isSameLink(other, link))),
    ];
    if (chosen.length > 100) {
      toast('Link up to 100 objects per row.', true);
      return;
    }
    dialog.close();
    await mutateRecord(id, (record) => void (record.links = chosen));
  };
  const dialog = openDialog(
    'Linked board objects',
    ...searchList('Find an object', objects),
    make('footer', {}, cancelButton(), button('Apply links', apply, { className: 'primary' })),
  );
}
