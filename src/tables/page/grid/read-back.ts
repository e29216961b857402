// What the texts of cells stand for that come from a file or the clipboard: those that tables have written themselves, and
// those of spreadsheets.

import { isolated } from '../../../model/isolated.ts';
import type { Item } from '../../../model/scene.ts';
import { typedDate } from '../../../page/typed.ts';
import { holds } from '../../field-types.ts';
import { relationTarget } from '../../formulas/relations.ts';
import { detectSource, isWebAddress } from '../../records/shared-links.ts';
import type { Column, Member, Source, Table } from '../../table.ts';
import type { ReadCell } from '../../values/block-paste.ts';
import { coerce, namesIn } from '../../values/cell-input.ts';
import { dateOnly, instant, zonedInstant } from '../../values/dates.ts';
import { recordChoices } from '../../views/filter-conditions.ts';
import { boardItem, boardObjects } from '../board/objects.ts';
import { typedValue } from '../cells/typed-value.ts';

/** One for each block, since it keeps what it has looked up. `plain` makes of a text what `coerce` reads. */
export function cellReader(table: Table, members: readonly Member[] = [], plain = typedValue): ReadCell {
  const linked = new Map<Column, ReadonlyMap<string, string>>();
  const idsIn = (column: Column, text: string): string[] => {
    const ids = linked.get(column) ?? idsByName(table, column);
    linked.set(column, ids);
    return namesIn(text, ids.keys()).map((name) => {
      const id = ids.get(name);
      if (id === undefined) throw new Error(`Unknown record for ${isolated(column.name)}: ${isolated(name)}`);
      if (!id) throw new Error(`Several records for ${isolated(column.name)} are called ${isolated(name)}.`);
      return id;
    });
  };
  return (column, text) => {
    switch (text && holds(column.type)) {
      case 'moment':
        return momentIn(text, table.timeZone);
      case 'moments': {
        const [start, end] = text.split(/[→|]/).map((part) => momentIn(part.trim(), table.timeZone));
        return coerce(column, { start, end });
      }
      case 'records':
        return coerce(column, idsIn(column, text));
      case 'asset':
        return mediumNamed(text)?.id ?? coerce(column, text);
      case 'source':
        return isWebAddress(text) ? detectSource(text) : (fileNamed(text) ?? coerce(column, text));
      case 'pictures':
        // How many there were elsewhere; the cell keeps its own.
        return /^\d+ photo\(s\)$/.test(text) ? undefined : coerce(column, text);
      default:
        return coerce(column, plain(column, text), members);
    }
  };
}

/** An instant, or a reading of a clock as cells show it, with the zone or without, or as spreadsheets do. */
function momentIn(text: string, tableZone?: string): string {
  const [, day = '', hour, minutes, half, zone = tableZone] =
    /^(.+?),?\s+(\d\d?):(\d\d)(?::\d\d)?(?:\s([AP])M)?(?:\s(\S+))?$/i.exec(text) ?? [];
  const date = typedDate(day);
  if (!dateOnly(date)) return instant(text);
  const hours = half ? (Number(hour) % 12) + (half.toUpperCase() === 'P' ? 12 : 0) : Number(hour);
  return zonedInstant(`${date}T${String(hours).padStart(2, '0')}:${minutes}`, zone);
}

/** The records that the field can link to. Those that share their name with others can't be told apart. */
function idsByName(table: Table, column: Column): ReadonlyMap<string, string> {
  const target = relationTarget(table, column);
  const ids = new Map<string, string>();
  for (const { id, name } of target ? recordChoices(target) : []) ids.set(name.trim(), ids.has(name.trim()) ? '' : id);
  return ids;
}

function mediumNamed(text: string): Item | undefined {
  const [found, ...others] = boardObjects().filter(({ link, name }) => link.kind === 'item' && name === text);
  return found && !others.length ? boardItem(found.link.id) : undefined;
}

function fileNamed(name: string): Source | undefined {
  const { id, assetId } = mediumNamed(name) ?? {};
  return id && assetId ? { provider: 'quillfen', itemId: id, assetId, name } : undefined;
}
