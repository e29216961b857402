// Cells whose value is chosen from a list: options, tags, people, sections. What is left of the cell selects it.

import { isolated } from '../../../model/isolated.ts';
import { button } from '../../../page/dialog.ts';
import { make } from '../../../page/elements.ts';
import { holds } from '../../field-types.ts';
import { type Column, stored, type Value } from '../../table.ts';
import { isList, plainValue } from '../../values/values.ts';
import { mutateRecord } from '../state/mutate-part.ts';
import { applyCellValue } from '../state/selection.ts';
import { notStored, personName, rowNow, state, table } from '../state/tables.ts';
import type { Cell, CellKind } from './cell.ts';
import { openPickList, type Pick } from './pick-list.ts';

/**
 * Builds the cells whose value is picked from a list. `picked` turns a short description, saying
 * which ids are chosen, what can be picked and how to store it, into a cell kind with `draw` and
 * `edit`. Drawing remembers the cell for its element and makes a button with the names; opening
 * reads that cell again and hands the picks to the list. Options, tags and people store a field's
 * value, while sections change the record itself.
 */
const palette = ['#a8d982', '#8dbce9', '#e8c976', '#c7a0e3', '#e49caa', '#75c9ba'];

/** Nothing where the field's colours are switched off. */
export function optionColor({ options = [], colors, colorize }: Column, option: string): string | undefined {
  if (colorize === false) return undefined;
  const at = options.indexOf(option);
  // A colour set for the option goes first, then the palette by position: with six colours, the
  // seventh option gets the first one again. An option no longer in the list has no position and
  // so no colour. `hasOwn` keeps an option called "constructor" from finding an inherited
  // property.
  return Object.hasOwn(colors ?? {}, option) ? colors![option] : at < 0 ? undefined : palette[at % palette.length];
}

const optionPicks = (column: Column): Pick[] =>
  (column.options ?? []).map((option) => {
    const color = optionColor(column, option);
    return { id: option, name: option, ...(color && { color }) };
  });

export const choice = picked({
  chosen: ({ row, column }) => listed(stored(row, column.id)),
  picks: ({ column }) => [{ id: '', name: 'Clear' }, ...optionPicks(column)],
  // Both "Clear" and an empty choice arrive here as '', which is what gets stored.
  store: ({ row, column }, [id = '']) => applyCellValue(row, column, id),
});

export const multi = picked({
  isMultiple: true,
  chosen: ({ row, column }) => listed(stored(row, column.id)),
  picks: ({ column }) => optionPicks(column),
  store: ({ row, column }, ids) => applyCellValue(row, column, [...ids]),
});

export const person = picked({
  chosen: ({ row, column }) => listed(stored(row, column.id)),
  picks: () => [{ id: '', name: 'Clear' }, ...(state?.members ?? [])],
  nameOf: personName,
  store: ({ row, column }, [id = '']) => applyCellValue(row, column, id),
});

export const group = picked({
  title: 'Section',
  chosen: ({ row }) => (row.sectionId ? [row.sectionId] : []),
  picks: () => [{ id: '', name: 'No section' }, ...(table().sections ?? [])],
  // "No section" has the id '', so it removes the property instead of storing an empty id.
  store: ({ row }, [id]) =>
    mutateRecord(row.id, (target) => {
      if (id) target.sectionId = id;
      else delete target.sectionId;
    }),
});

/**
 * Brings single and multiple values into one form: 'a' becomes ['a'], and a missing or empty value
 * becomes an empty list.
 */
const listed = (value: Value | undefined): string[] =>
  isList(value) ? value.map(plainValue) : value ? [plainValue(value)] : [];

type Picked = {
  readonly isMultiple?: boolean;
  /** In place of the field's name. */
  readonly title?: string;
  chosen(cell: Cell): readonly string[];
  picks(cell: Cell): readonly Pick[];
  /** Of what can't be chosen any more. */
  nameOf?(id: string): string | undefined;
  store(cell: Cell, ids: readonly string[]): Promise<boolean>;
};

function picked({ isMultiple = false, title, chosen, picks, nameOf, store }: Picked): CellKind {
  const cells = new WeakMap<HTMLElement, Cell>();
  const open = (element: HTMLElement): void => {
    const cell = cells.get(element)!;
    openPickList({
      ...{ beside: element, title: title ?? cell.column.name, isMultiple },
      options: picks(cell),
      // Asks for the row as it is now, because the record may change while the list is open and
      // `cell` still holds the row that was drawn.
      selected: () => chosen({ ...cell, row: rowNow(cell.row) }),
      async save(ids) {
        // `store` reports failure as false; it is thrown here so that `save` rejects instead of
        // seeming to succeed.
        if (!(await store(cell, ids))) throw notStored('Change was not saved.');
      },
    });
  };
  return {
    draw(element, cell) {
      cells.set(element, cell);
      const all = picks(cell);
      // A stored id that is no longer among the picks still shows, by `nameOf` if that knows it,
      // else as the bare id.
      const names = chosen(cell).map((id) => all.find((pick) => pick.id === id) ?? { id, name: nameOf?.(id) ?? id });
      const text = names.map(({ name }) => isolated(name)).join(', ');
      const pills = names.map(({ name, color }: Pick) => {
        const isPlain = holds(cell.column.type) === 'person';
        const pill = make('span', { className: isPlain ? '' : 'project-pick', dir: 'auto' }, name);
        if (color) pill.style.setProperty('--c', color);
        return pill;
      });
      const made = button(pills.length ? pills : '+', () => open(element), {
        ...{ tabIndex: -1, disabled: cell.isLocked, ariaHasPopup: 'listbox' },
        ariaLabel: `${isolated(cell.column.name)}: ${text || 'empty'}`,
        className: pills.length ? 'project-picks' : 'project-empty-action',
      });
      element.replaceChildren(made);
    },
    edit: open,
  };
}
