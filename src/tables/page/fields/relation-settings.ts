// The settings of fields that link to records, or read through such links: from which table, by which field.

import { pathOf } from '../../../model/isolated.ts';
import { make } from '../../../page/elements.ts';
import { type Choice, choicesOf, fillSelect, labelled, selectOf } from '../../../page/inputs.ts';
import { holds } from '../../field-types.ts';
import { aggregates, type Column, linkedIds } from '../../table.ts';
import { FieldFault } from '../chrome/form.ts';
import { place, state, table } from '../state/tables.ts';
import type { FieldKind } from './field-types.ts';
import type { Settings } from './settings.ts';

const kinds: readonly FieldKind[] = ['record', 'lookup', 'count', 'rollup'];

/**
 * Builds the inputs of four kinds once and lets draw show those that the current kind needs. read
 * then turns their values into the properties of the column.
 */
export function relationSettings(field: Partial<Column>): Settings {
  const { tables, referenceSources = [] } = state!.catalog;
  const here = table();
  // True when an existing link field is edited. A new field has no links that a change of target
  // could break.
  const isSet = !!field.type && holds(field.type) === 'records';
  // Packs board and table into one value for the select, such as 'shared:b1:t2'. Without a table
  // it ends in a colon. readTarget splits it again, so ids must not contain colons.
  const sharedKey = (board: string, id = ''): string => `shared:${board}:${id}`;
  const own =
    isSet && field.targetBoard ? sharedKey(field.targetBoard, field.targetTable) : field.targetTable || here.id;

  const targets: Choice[] = [
    ...choicesOf(tables),
    ...referenceSources.map(
      ({ sourceBoard, sourceBoardName, sourceTable, table }): Choice => [
        sharedKey(sourceBoard, sourceTable),
        pathOf(sourceBoardName, table.name),
      ],
    ),
  ];
  // A shared target that is no longer offered gets an entry of its own. Otherwise the select
  // couldn't show it, and saving something else would look like a change of target.
  if (own.startsWith('shared:') && !targets.some(([id]) => id === own))
    targets.push([own, 'Unavailable shared source']);
  const links = here.columns.filter(({ type }) => holds(type) === 'records');

  const target = selectOf(targets, own);
  const selection = selectOf(
    [
      ['multiple', 'Multiple records'],
      ['single', 'Single record'],
    ],
    field.multiple === false ? 'single' : 'multiple',
  );
  const link = selectOf(choicesOf(links), field.linkColumn);
  // The direction isn't stored as such: a field with a sourceTable is inward, and read writes that
  // property for this direction alone.
  const direction = selectOf(
    [
      ['outward', 'Through a linked-record field'],
      ['inward', 'Records that link to this table'],
    ],
    field.sourceTable ? 'inward' : 'outward',
  );
  const source = selectOf(choicesOf(tables), field.sourceTable);
  const sourceLink = selectOf([]);
  const value = selectOf([]);
  const aggregate = selectOf(
    aggregates.map((name): Choice => [name, name[0]!.toUpperCase() + name.slice(1)]),
    field.aggregate ?? 'sum',
  );
  // Pairs each select with its label, so that draw can hide the whole labelled input and not
  // merely the select.
  const labels = new Map<HTMLSelectElement, HTMLElement>(
    (
      [
        ['Target table', target],
        ['Record selection', selection],
        ['Linked-record field', link],
        ['Rollup source', direction],
        ['Source table', source],
        ['Source link field', sourceLink],
        ['Value field', value],
        ['Aggregation', aggregate],
      ] as const
    ).map(([label, select]) => [select, labelled(label, select)]),
  );
  const element = make('div', { className: 'field-settings' }, ...labels.values());

  let kind: FieldKind = 'text';
  const isInward = (): boolean => kind === 'rollup' && direction.value === 'inward';
  // A rollup that counts needs no field to read, so its value field is neither shown nor required
  // nor stored.
  const readsValue = (): boolean => kind === 'lookup' || (kind === 'rollup' && aggregate.value !== 'count');

  /** The fields of the table that is read, as far as this user may see it. */
  const readColumns = async (): Promise<readonly Column[]> => {
    const columnsOf = (id: string | undefined): readonly Column[] =>
      id === here.id ? here.columns : (tables.find((entry) => entry.id === id)?.columns ?? []);
    // An inward rollup reads the source table. Otherwise the chosen link decides: a link without a
    // targetBoard is looked up among the tables at hand, with an empty targetTable meaning this
    // table, and one with a targetBoard has its columns asked for.
    if (isInward()) return columnsOf(source.value);
    const through = links.find(({ id }) => id === link.value);
    if (!through?.targetBoard) return columnsOf(through?.targetTable || here.id);
    const { targetBoard, targetTable = '' } = through;
    return (await place?.askTeam?.('related-table', { targetBoard, targetTable }))?.table.columns ?? [];
  };

  // Numbers the draws that wait for columns, so that an answer can tell whether a newer draw has
  // started since.
  let latest = 0;
  const draw = async (): Promise<void> => {
    const shown: Record<string, readonly HTMLElement[]> = {
      record: [target, selection],
      lookup: [link, value],
      count: [link],
      rollup: [
        ...(isInward() ? [direction, source, sourceLink] : [link, direction]),
        ...(readsValue() ? [value] : []),
        aggregate,
      ],
    };
    // Happens before the first await, so the right inputs show at once while their lists may be
    // filled later.
    for (const [select, label] of labels) label.hidden = !shown[kind]?.includes(select);
    if (kind === 'record' || !kinds.includes(kind)) return;
    const mine = ++latest;
    // A failed request counts as a table without fields, and the lists then have none to offer.
    const columns = await readColumns().catch(() => []);
    // Answers may arrive out of order. Without this check, a slow one for the earlier link would
    // replace the fields of the link chosen after it.
    if (mine !== latest) return;
    // Keeps the fields of the source table that link back here. An empty targetTable means the
    // table that the field stands in, which is the source, and links to another board are left
    // out.
    const back = columns.filter(
      ({ type, targetBoard, targetTable }) =>
        holds(type) === 'records' && !targetBoard && (targetTable || source.value) === here.id,
    );
    fillSelect(sourceLink, choicesOf(back), sourceLink.value || (field.sourceLinkColumn ?? ''));
    // A choice survives a redraw while the table read still has that field. Otherwise the stored
    // lookupColumn is tried.
    const isOffered = columns.some(({ id }) => id === value.value);
    fillSelect(value, choicesOf(columns), isOffered ? value.value : (field.lookupColumn ?? ''));
  };
  // These four decide which table is read or which inputs show. The other selects influence
  // neither, so they need no redraw.
  for (const select of [link, direction, source, aggregate]) select.addEventListener('change', () => void draw());

  const readTarget = (): Partial<Column> => {
    if (!target.value) throw new FieldFault('Choose a target table.', target);
    const multiple = selection.value === 'multiple';
    // Going from multiple to single counts as a change, since a record may hold several links.
    // Going from single to multiple doesn't: with field.multiple false and 'multiple' selected,
    // links may stay as long as the target does.
    const isChanged = target.value !== own || (!multiple && field.multiple !== false);
    if (isSet && isChanged && here.rows.some((row) => linkedIds(row, field as Column).length))
      throw new FieldFault('Clear existing links before changing their target or selection mode.');
    if (!target.value.startsWith('shared:')) return { targetTable: target.value, multiple };
    // 'shared:b1:t2' gives board b1 and table t2. 'shared:b1:' gives an empty table, which is left
    // out of the result.
    const [, targetBoard = '', targetTable] = target.value.split(':');
    return { targetBoard, ...(targetTable && { targetTable }), multiple };
  };

  return {
    element,
    fits: (kind) => kinds.includes(kind),
    draw(now) {
      kind = now;
      // Not awaited, as the caller needs no result. A failing read of the columns is caught within
      // draw.
      void draw();
    },
    read() {
      if (kind === 'record') return readTarget();
      // The link field stands in the source table for an inward rollup and in this table
      // otherwise, and the same check covers both.
      const through = isInward() ? sourceLink : link;
      if (!through.value || (isInward() && !source.value))
        throw new FieldFault('Choose an available linked-record field.', through);
      if (readsValue() && !value.value) throw new FieldFault('Choose a value field.', value);
      // Writes the properties of one direction, never of both, because the presence of sourceTable
      // alone decides which one is shown the next time.
      return {
        ...(isInward()
          ? { sourceTable: source.value, sourceLinkColumn: sourceLink.value }
          : { linkColumn: link.value }),
        ...(readsValue() && { lookupColumn: value.value }),
        ...(kind === 'rollup' && { aggregate: aggregate.value as Column['aggregate'] & string }),
      };
    },
  };
}
