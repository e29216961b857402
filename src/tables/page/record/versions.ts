// The media of a record: each new file is the next version, and the earlier ones stay in its history. They lie on the
// board; the table only names them.

import { isolated } from '../../../model/isolated.ts';
import type { Item } from '../../../model/scene.ts';
import { button, cancelButton, openDialog } from '../../../page/dialog.ts';
import { make } from '../../../page/elements.ts';
import { call } from '../../../page/results.ts';
import { toast } from '../../../page/toast.ts';
import { holds } from '../../field-types.ts';
import { withVersion } from '../../records/versions.ts';
import { type Column, columnLimit, type Row, type Source, stored, type Version } from '../../table.ts';
import { importLocal } from '../board/import-media.ts';
import { boardItem, boardMedia, itemName } from '../board/objects.ts';
import { openAsset } from '../board/show.ts';
import { mutateRecord } from '../state/mutate-part.ts';
import { isLocked, table, thisTable } from '../state/tables.ts';
import { searchList } from './search-list.ts';

const versionLimit = 100;

/** Refuses a record that can't take another version, and says so. */
export function isFull({ versions = [] }: Row): boolean {
  if (versions.length < versionLimit) return false;
  toast(`This row has reached its ${versionLimit}-version limit.`, true);
  return true;
}

/** Lets the user choose from the media on the board. */
export function pickMedia(title: string, choose: (itemId: string) => unknown): void {
  const entries = boardMedia().map((item) => {
    const name = itemName(item);
    const pick = async (): Promise<void> => {
      dialog.close();
      await choose(item.id);
    };
    return { name, element: button(name, pick, { className: 'record-list-row', dir: 'auto' }) };
  });
  const dialog = openDialog(title, ...searchList('Find media', entries), make('footer', {}, cancelButton()));
}

/** Makes an item of the board the record's next version. Fields given take it, too. */
export async function attach(
  { id }: Row,
  itemId: string,
  { asset, source }: { asset?: Column; source?: Column } = {},
): Promise<boolean> {
  const row = table().rows.find((row) => row.id === id);
  const item = boardMedia().find((medium) => medium.id === itemId);
  if (!row || !item || isFull(row)) return false;
  const { columns } = table();
  const field = source ?? columns.find(({ type }) => holds(type) === 'source');
  const medium = { itemId, assetId: item.assetId!, name: itemName(item) };
  return mutateRecord(id, (record) => {
    if (asset) record.values[asset.id] = itemId;
    Object.assign(record, withVersion(record, medium, field?.id, Date.now()));
  });
}

/** Puts a file from this computer onto the board, as the record's next version. */
export async function uploadLocal(row: Row, field?: Column): Promise<void> {
  if (isLocked() || isFull(row)) return;
  requireSourceField(field);
  const isHere = thisTable();
  const item = await importLocal();
  if (!item || !isHere()) return;
  if (!table().rows.some(({ id }) => id === row.id)) throw new Error('The target row no longer exists.');
  await addMedium(row, item, field);
}

/** Refuses a table that could not take a new medium's source. */
export function requireSourceField(field?: Column): void {
  const { columns } = table();
  if (!field && columns.length >= columnLimit && !columns.some(({ type }) => holds(type) === 'source'))
    throw new Error('Add room for a Source column before uploading.');
}

/**
 * Makes an item that has just come onto the board the record's next version. Its source stands in the field given, else
 * in the first one, which is made if there is none.
 */
export const addMedium = ({ id }: Row, item: Item, field?: Column, source?: Source): Promise<boolean> =>
  mutateRecord(id, (record, { columns }) => {
    // Others may have deleted the field meanwhile.
    let to = columns.find(({ id }) => id === field?.id) ?? columns.find(({ type }) => holds(type) === 'source');
    if (!to) columns.push((to = { id: crypto.randomUUID(), name: 'Source', type: 'source' }));
    const before = latestOf(record)?.itemId;
    for (const { id, type } of columns)
      if (source && before && holds(type) === 'asset' && stored(record, id) === before) record.values[id] = item.id;
    const medium = { itemId: item.id, assetId: item.assetId!, name: itemName(item) };
    Object.assign(record, withVersion(record, medium, to.id, Date.now(), source));
  });

export function versionHistory({ versions = [] }: Row): void {
  const lineOf = (version: Version, at: number): HTMLElement => {
    const { itemId, name, number, createdAt, source } = version;
    const open = (): Promise<void> => {
      dialog.close();
      return openAsset(itemId);
    };
    const isGone = !boardItem(itemId);
    const original =
      source?.provider === 'quillfen'
        ? button('VQ file', open, { className: 'small bare', disabled: isGone })
        : source && button('Source', () => call(board.openLink(source.url)), { className: 'small bare' });
    return make(
      'li',
      {},
      make(
        'div',
        {},
        make(
          'small',
          {},
          make('i', {}, `v${number}${at ? '' : ' · Latest'}`),
          isolated(new Date(createdAt).toLocaleString()),
        ),
        make('b', { className: 'one-line', dir: 'auto', title: name }, name),
      ),
      original ?? '',
      button('Open', open, { className: 'small', disabled: isGone }),
    );
  };
  const dialog = openDialog(
    'Version history',
    make('ul', { className: 'record-versions' }, ...versions.toReversed().map(lineOf)),
    make('footer', {}, cancelButton('Close')),
  );
}

export const latestOf = ({ versions }: Row): Version | undefined => versions?.at(-1);

export const sourceAddress = (row: Row, column: Column): string => {
  const { url = '' } = Object(stored(row, column.id)) as { url?: string };
  return url;
};
