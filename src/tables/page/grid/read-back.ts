// What the texts of an exported table stand for, where the field stores something else: moments, records, media.

import { holds } from '../../field-types.ts';
import { relationTarget } from '../../formulas/relations.ts';
import { detectSource, isWebAddress } from '../../records/shared-links.ts';
import type { Column, Table, Value } from '../../table.ts';
import { zonedInstant } from '../../values/dates.ts';
import { recordChoices } from '../../views/filter-conditions.ts';
import { boardItem, boardObjects } from '../board/objects.ts';

/** Nothing where the text says it all, or where what it names isn't known. */
export function readBack(table: Table, column: Column, text: string): Value | undefined {
  switch (text && holds(column.type)) {
    case 'moment':
      return momentIn(text, table.timeZone);
    case 'moments': {
      const [start, end] = text.split(' → ').map((part) => momentIn(part, table.timeZone));
      return start && end ? { start, end } : undefined;
    }
    case 'records':
      return idsOf(table, column, text);
    case 'asset':
      return mediumNamed(text)?.id;
    case 'source': {
      if (isWebAddress(text)) return detectSource(text);
      const { id, assetId } = mediumNamed(text) ?? {};
      if (id && assetId) return { provider: 'quillfen', itemId: id, assetId, name: text };
      return undefined;
    }
    case 'pictures':
      // How many there are; the file has none of them.
      return '';
    default:
      return undefined;
  }
}

function momentIn(text: string, tableZone?: string): string | undefined {
  const [, day, time, zone] = /^(\d{4}-\d\d-\d\d) (\d\d:\d\d)(?: (\S+))?$/.exec(text) ?? [];
  return day && zonedInstant(`${day}T${time}`, zone ?? tableZone);
}

/** Names may have commas themselves: the longest one that fits is meant. */
function idsOf(table: Table, column: Column, text: string): string[] | undefined {
  const target = relationTarget(table, column);
  const choices = target ? recordChoices(target) : [];
  const ids: string[] = [];
  for (let rest = text; rest; ) {
    const fitting = choices.filter(({ name }) => rest === name || rest.startsWith(`${name}, `));
    const longest = Math.max(...fitting.map(({ name }) => name.length));
    const [found, ...others] = fitting.filter(({ name }) => name.length === longest);
    if (!found || others.length) return undefined;
    ids.push(found.id);
    rest = rest.slice(longest + 2);
  }
  return ids;
}

function mediumNamed(text: string) {
  const [found, ...others] = boardObjects().filter(({ link, name }) => link.kind === 'item' && name === text);
  return found && !others.length ? boardItem(found.link.id) : undefined;
}
