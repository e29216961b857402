// The picture by which a record is recognised.

import { assets } from '../../../canvas/page/board/scene.ts';
import { loadable } from '../../../page/loadable.ts';
import { type Row, stored, type Table } from '../../table.ts';
import { boardItem } from './objects.ts';

/** The core's still is so large at most; in pixels. */
const size = 320;

/** An address, if its newest version, a medium named in a field, or a linked object of the board has a picture. */
export function recordPicture({ columns }: Pick<Table, 'columns'>, row: Row): string | undefined {
  const named = columns.flatMap(({ id, type }) => (type === 'asset' ? [stored(row, id)] : []));
  const linked = row.links?.flatMap(({ id, kind }) => (kind === 'item' ? [id] : [])) ?? [];
  for (const id of [row.versions?.at(-1)?.itemId, ...named, ...linked]) {
    const item = typeof id === 'string' && id ? boardItem(id) : undefined;
    if (!item) continue;
    if (item.thumbnail) return loadable(item.thumbnail);
    const { url, availability = 'ready' } = assets.get(item.assetId ?? '') ?? {};
    if (item.type === 'image' && url && availability === 'ready') return loadable(`${url}?fit=${size}`);
  }
  return undefined;
}
