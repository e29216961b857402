// A template may link to tables that this board doesn't have: the user chooses others in their place.

import { isolated, pathOf } from '../../../model/isolated.ts';
import { closedWith } from '../../../page/dialog.ts';
import { make } from '../../../page/elements.ts';
import { choicesOf, fillSelect, labelled, selectOf } from '../../../page/inputs.ts';
import { isShared, linkTargets, type TableTemplate, withTargets } from '../../changes/templates.ts';
import { holds } from '../../field-types.ts';
import type { Column } from '../../table.ts';
import { openForm } from '../chrome/form.ts';
import { state, table } from '../state/tables.ts';

/**
 * Turns a saved template into columns whose links fit the board that is open. Two passes do this:
 * the first replaces links to tables of other boards that this one has no grant for, the second
 * those to tables missing on this board. Each pass asks with the same kind of form, and only if it
 * finds something missing. A cancelled form gives undefined, which ends the whole resolution.
 */
type Fields = readonly Pick<Column, 'id' | 'name' | 'type' | 'targetTable' | 'targetBoard'>[];

/** The fields to give to the open table; nothing if the user cancels. */
export async function resolveTemplate(template: TableTemplate): Promise<Column[] | undefined> {
  // The shared pass comes first because the user may replace a shared link by a local one. The
  // local pass then has to work on those new columns, not on the template's own.
  const columns = await withSharedTargets(template);
  return columns && withLocalTargets({ ...template, columns });
}

/** A form of lists. `dependents` are made anew whenever one of the first changes. */
async function choose(
  title: string,
  note: string,
  missing: string,
  targets: readonly HTMLElement[],
  dependents: () => readonly HTMLElement[],
): Promise<boolean> {
  const first = make('div', { className: 'template-targets' }, ...targets);
  const then = make('div', { className: 'template-targets' });
  // The second group depends on what is chosen in the first, so it is replaced as a whole. The
  // listener is on the first group only: a change in a dependent list doesn't rebuild the lists
  // around it.
  const draw = (): void => then.replaceChildren(...dependents());
  first.addEventListener('change', draw);
  draw();
  const save = (): void => {
    // Looks at the lists of both groups as they stand when saving, so dependent lists drawn a
    // moment ago count too. One list without a value is enough to refuse.
    if ([...dialog.querySelectorAll('select')].some(({ value }) => !value)) throw new Error(missing);
  };
  const dialog = openForm({ title, confirm: 'Use chosen targets', save }, make('p', {}, note), first, then);
  return closedWith(dialog, 'done');
}

async function withSharedTargets({ columns }: TableTemplate): Promise<readonly Column[] | undefined> {
  const { catalog } = state!;
  const { referenceSources = [], tables } = catalog;
  const missing = columns.filter((column) => column.targetBoard && !isShared(column, catalog));
  if (!missing.length) return columns;
  // Local tables and shared sources in one list of choices. A shared source gets an ID made of
  // board and table, such as `b1:t2`, so equal table IDs on two boards stay two choices. Only
  // shared sources carry a `targetBoard`, which later tells the two kinds apart.
  const places: ({ id: string; name: string; columns: Fields } & Pick<Column, 'targetBoard' | 'targetTable'>)[] = [
    ...tables.map(({ id, name, columns }) => ({ id, name, columns: columns as Fields, targetTable: id })),
    ...referenceSources.map(({ sourceBoard, sourceBoardName, sourceTable, table }) => ({
      ...{
        id: `${sourceBoard}:${sourceTable}`,
        name: pathOf(sourceBoardName, table.name),
        columns: table.columns,
      },
      ...{ targetBoard: sourceBoard, targetTable: sourceTable },
    })),
  ];
  // One list for each link column, under the column's ID: two columns that linked to the same
  // source can get different replacements.
  const chosen = new Map(missing.map(({ id }) => [id, selectOf(choicesOf(places, 'Choose a table'))]));
  const fields = new Map<string, HTMLSelectElement>();
  const isDone = await choose(
    'Choose shared template targets',
    'This destination has no grant for one or more source tables. Choose an available shared or local replacement. Column definitions only; zero records and no copied values.',
    'Choose every replacement table and value field.',
    missing.map(({ id, name }) => labelled(`Replace ${isolated(name)}`, chosen.get(id)!)),
    () =>
      columns.flatMap((column) => {
        // A lookup finds its table by way of its link column. If that link isn't being replaced,
        // or no table is chosen for it yet, there is no place and the column gets no list.
        const place = places.find(({ id }) => id === chosen.get(column.linkColumn ?? '')?.value);
        if (!column.lookupColumn || !place) return [];
        const choices = choicesOf(place.columns, 'Choose a permitted field');
        // The lists are made anew at each change, so the value chosen before is handed on to the
        // new one.
        const select = selectOf(choices, fields.get(column.id)?.value);
        fields.set(column.id, select);
        return [labelled(`${isolated(column.name)} value field`, select)];
      }),
  );
  if (!isDone) return undefined;
  return columns.map((column) => {
    const place = places.find(({ id }) => id === chosen.get(column.id)?.value);
    const lookupColumn = fields.get(column.id)?.value;
    // The old board has to go before the new target is set. A local replacement brings no
    // `targetBoard` of its own, and the link would otherwise still point to the other board.
    const { targetBoard: _, ...local } = column;
    if (place)
      return {
        ...local,
        targetTable: place.targetTable!,
        ...(place.targetBoard && { targetBoard: place.targetBoard }),
      };
    // Lookups that depend on a replaced link get the field chosen for them; other columns pass
    // through unchanged.
    return lookupColumn ? { ...column, lookupColumn } : column;
  });
}

async function withLocalTargets(template: TableTemplate): Promise<Column[] | undefined> {
  const { tables } = state!.catalog;
  const here = table().id;
  const { columns, sourceId, targets } = template;
  // Links of the template's table to itself become links of the open table to itself, even if the
  // old table is still on this board.
  const places = new Map([[sourceId, here]]);
  const missing: string[] = [];
  // Targets that the board still has map to themselves. With a template of table A that links to A
  // and B, used in table C, the map holds A → C and B → B; if B is gone, it is put among the
  // missing and asked for.
  for (const id of linkTargets(template))
    if (tables.some((entry) => entry.id === id) && id !== sourceId) places.set(id, id);
    else if (id !== sourceId) missing.push(id);
  if (!missing.length) return withTargets(columns, places);

  // Here the lists go by the ID of the missing table, so one choice serves all columns that linked
  // to it.
  const chosen = new Map(missing.map((id) => [id, selectOf(choicesOf(tables, 'Choose a table'))]));
  const values = new Map<string, HTMLSelectElement>();
  const backs = new Map<string, HTMLSelectElement>();
  // The table from which a column takes its values: its own `sourceTable` if it names one, else
  // the target of its link column. A link to another board gives nothing, as the pass before has
  // dealt with it.
  const sourceOf = ({ sourceTable, linkColumn }: Column): string | undefined => {
    const link = columns.find(({ id }) => id === linkColumn);
    return sourceTable || (link?.targetBoard ? undefined : link?.targetTable);
  };
  const dependents = (column: Column): HTMLElement[] => {
    const source = sourceOf(column);
    const select = chosen.get(source ?? '');
    if (!source || !select) return [];
    const fields = (tables.find(({ id }) => id === select.value)?.columns ?? []) as Fields;
    const made: HTMLElement[] = [];
    if (column.type === 'rollup' && column.sourceTable) {
      // Only linked-record fields that lead from the chosen table back to the open one can serve.
      // A link without a `targetTable` counts as one to its own table, so it fits only when the
      // chosen table is the open table itself.
      const back = fields.filter(
        ({ type, targetBoard, targetTable }) =>
          holds(type) === 'records' && !targetBoard && (targetTable || select.value) === here,
      );
      // The list element outlives a redraw and is filled again, so its present value can be
      // offered once more.
      const list = backs.get(column.id) ?? selectOf([]);
      fillSelect(list, choicesOf(back, 'Choose a linked-record field'), list.value);
      backs.set(column.id, list);
      made.push(labelled(`${isolated(column.name)} · link back to this table`, list));
    }
    if (column.lookupColumn) {
      // The template also holds the columns of its former targets, which gives the name of the
      // field that was looked up. A field of that name in the chosen table is proposed: a lookup
      // of "Price" starts with the new table's "Price". A value already in the list goes before
      // the proposal.
      const old = targets.find(({ id }) => id === source)?.columns.find(({ id }) => id === column.lookupColumn)?.name;
      const alike = fields.find(({ name }) => name === old)?.id;
      const list = values.get(column.id) ?? selectOf([]);
      fillSelect(list, choicesOf(fields, 'Choose a value field'), list.value || (alike ?? ''));
      values.set(column.id, list);
      made.push(labelled(`${isolated(column.name)} · value field`, list));
    }
    return made;
  };
  const isDone = await choose(
    'Choose template targets',
    'Choose same-board replacements. The template copies column definitions and creates zero records.',
    'Choose every replacement table and field.',
    missing.map((id) =>
      labelled(`Replace ${isolated(targets.find((target) => target.id === id)?.name ?? id)}`, chosen.get(id)!),
    ),
    () => columns.flatMap(dependents),
  );
  if (!isDone) return undefined;
  // The replacements join the map only after the form is confirmed, as `withTargets` needs a
  // complete one.
  for (const [id, { value }] of chosen) places.set(id, value);
  return withTargets(columns, places).map((column) => {
    const [value, back] = [values.get(column.id)?.value, backs.get(column.id)?.value];
    // Overrides what `withTargets` returned only where a list was drawn and has a value. Spreading
    // undefined or an empty text adds nothing, so the other columns keep their fields.
    return { ...column, ...(value && { lookupColumn: value }), ...(back && { sourceLinkColumn: back }) };
  });
}
