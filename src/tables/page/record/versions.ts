// The media of a record: each new file is the next version, and the earlier ones stay in its history. They lie on the
// board; the table only names them.

import { make } from '../../../page/elements.ts';
import { call } from '../../../page/results.ts';
import { toast } from '../../../page/toast.ts';
import { withVersion } from '../../records/versions.ts';
import { type Column, columnLimit, type Row, stored, type Version } from '../../table.ts';
import { importLocal } from '../board/import-media.ts';
import { boardItem, boardMedia, itemName } from '../board/objects.ts';
import { openAsset } from '../board/show.ts';
import { button, cancelButton, openDialog } from '../chrome/dialog.ts';
import { epoch, isLocked, mutate, table } from '../state/tables.ts';
import { mutateRecord } from './mutate-record.ts';
import { searchList } from './search-list.ts';

const versionLimit = 100;

/** Refuses a record that can't take another version, and says so. */
function isFull({ versions = [] }: Row): boolean {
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
  const field = source ?? columns.find(({ type }) => type === 'source');
  const medium = { itemId, assetId: item.assetId!, name: itemName(item) };
  return mutateRecord(id, (record) => {
    if (asset) record.values[asset.id] = itemId;
    Object.assign(record, withVersion(record, medium, field?.id, Date.now()));
  });
}

export function addVersion(row: Row, source?: Column): void {
  if (isLocked() || isFull(row)) return;
  const leave = <Answer>(next: () => Answer) => {
    return () => {
      dialog.close();
      return next();
    };
  };
  const fromBoard = (): void =>
    pickMedia('Add media version', (itemId) => attach(row, itemId, source ? { source } : {}));
  const dialog = openDialog(
    row.versions?.length || !source ? 'Add a version' : 'Add source',
    make('p', {}, 'The new file becomes the next version in this row; previous versions stay in history.'),
    make(
      'div',
      { className: 'record-choices' },
      button(
        'Upload a file',
        leave(() => uploadLocal(row, source)),
      ),
      button('Use media already on the board', leave(fromBoard)),
    ),
    make('footer', {}, cancelButton()),
  );
}

/** Puts a file from this computer onto the board, as the record's next version. */
export async function uploadLocal(row: Row, field?: Column): Promise<void> {
  if (isLocked() || isFull(row)) return;
  const known = (): Column | undefined => field ?? table().columns.find(({ type }) => type === 'source');
  if (!known() && table().columns.length >= columnLimit)
    throw new Error('Add room for a Source column before uploading.');
  const began = epoch;
  const item = await importLocal();
  if (!item || began !== epoch) return;
  let source = known();
  if (!source) {
    const made: Column = { id: crypto.randomUUID(), name: 'Source', type: 'source' };
    if (!(await mutate(({ columns }) => void columns.push(made)))) return;
    source = made;
  }
  if (!table().rows.some(({ id }) => id === row.id)) throw new Error('The target row no longer exists.');
  await attach(row, item.id, { source });
}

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
        make('small', {}, make('i', {}, `v${number}${at ? '' : ' · Latest'}`), new Date(createdAt).toLocaleString()),
        make('b', { dir: 'auto' }, name),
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
