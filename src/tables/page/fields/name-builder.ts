// How a record gets its name: typed, or built from other fields. The builder stands under the name while it is used.

import { clamp } from '../../../model/clamp.ts';
import { button, signButton } from '../../../page/dialog.ts';
import { hearDrag, make } from '../../../page/elements.ts';
import { openFloating } from '../../../page/floating.ts';
import { icon } from '../../../page/icons.ts';
import { openMenu } from '../../../page/menu.ts';
import { run } from '../../../page/results.ts';
import { type Column, columnLimit, type PrimaryCell, type Row } from '../../table.ts';
import { cellText } from '../../values/cell-values.ts';
import { display } from '../cells/display.ts';
import { leaveByTab } from '../cells/leave-by-tab.ts';
import { openPickList, type Pick } from '../cells/pick-list.ts';
import { mutateRecord } from '../state/mutate-part.ts';
import { isLocked, notStored, table, tablesChanged } from '../state/tables.ts';
import { setWidth } from '../state/view.ts';

type Builder = Extract<PrimaryCell, { mode: 'builder' }>;

/**
 * Looks the row up by id at each call. The menu and the builder keep ids rather than rows, since a
 * row may be replaced or removed while they are open.
 */
const rowOf = (id: string): Row | undefined => table().rows.find((row) => row.id === id);
const nameOf = (row: Row): string => display(row, table().columns[0]!);

/**
 * The mode set on the record wins over the type of the first column. Without one, a formula column
 * names the record by its formula and any other column by typed text.
 */
export const nameMode = ({ primaryCell }: Row): PrimaryCell['mode'] =>
  primaryCell?.mode ?? (table().columns[0]!.type === 'formula' ? 'formula' : 'text');

/** The first field as it is typed into; nothing where the name is made of other fields. Those that are built open. */
export function editedName(row: Row, column: Column, cell: HTMLElement): Column | undefined {
  const mode = nameMode(row);
  // Opening the builder is a side effect of asking for the editable column. In a locked table
  // nothing opens, and the answer is still undefined.
  if (mode === 'builder' && !isLocked()) openNameBuilder(row.id, cell);
  // The copy has type 'text' because the column itself may be a formula, while this one record has
  // a typed name.
  return mode === 'text' ? { ...column, type: 'text' } : undefined;
}

export const modeIcons = { text: 'text', formula: 'formula', builder: 'builder' } as const;

/** The menu of the button in a name. `cell` is where the builder opens. */
export function openNameModes(id: string, beside: HTMLElement, cell: HTMLElement): void {
  const mode = nameMode(rowOf(id)!);
  const build = async (): Promise<void> => {
    await mutateRecord(id, (row) => {
      // Object(undefined) is an empty object, so a record without a primaryCell starts with no
      // parts and an underscore. A builder that is there already keeps its parts, and an empty
      // separator survives, since defaults replace only undefined.
      const { columns = [], separator = '_' } = Object(row.primaryCell) as Partial<Builder>;
      row.primaryCell = { mode: 'builder', columns, separator };
    });
    // Opens after the mutation was awaited, because the builder draws its parts from the stored
    // mode of the record.
    openNameBuilder(id, cell);
  };
  const type = async (): Promise<void> => {
    // The name is worked out before the mode changes, while the parts or the formula still produce
    // it. It is then stored as plain text, so switching to text keeps the name as it reads now.
    const name = cellText(table(), rowOf(id)!, table().columns[0]!);
    await mutateRecord(id, (row, { columns }) => {
      row.values[columns[0]!.id] = name;
      row.primaryCell = { mode: 'text' };
    });
  };
  openMenu(
    'How this record is named',
    [
      [
        { label: 'Text', icon: 'text', run: type, isChecked: mode === 'text' },
        { label: 'Name builder', icon: 'builder', run: build, isChecked: mode === 'builder' },
      ],
    ],
    beside,
  );
}

/**
 * 'none' stands in for the empty separator, because pick takes an empty id to mean that nothing is
 * chosen. The chip translates it in both directions.
 */
const separators: readonly Pick[] = [
  { id: '_', name: 'Underscore _' },
  { id: '-', name: 'Hyphen -' },
  { id: ' ', name: 'Space' },
  { id: '.', name: 'Period .' },
  { id: 'none', name: 'No separator' },
];

/**
 * The builder holds no copy of the parts. Each edit goes through mutateRecord into the record, and
 * draw, which hears changes of the tables, shows the result.
 */
function openNameBuilder(id: string, cell: HTMLElement): void {
  const parts = make('div', { className: 'name-parts' });
  const preview = make('output', { title: 'Generated name', dir: 'auto' });
  const finish = (): void => {
    const longest = Math.max(...table().rows.map((row) => nameOf(row).length));
    // Allows 9 per character and 90 besides, within 190 and 900. A longest name of 20 characters
    // gives 20 * 9 + 90 = 270, one of 11 gives 189 and so 190, and one of 100 gives 990 and so
    // 900.
    setWidth(table().columns[0]!.id, clamp(longest * 9 + 90, 190, 900));
    close();
  };
  const done = button('Done', finish, { className: 'small', title: 'Finish name' });
  const element = make(
    'div',
    { className: 'name-builder', role: 'dialog', ariaLabel: 'Name builder' },
    make('h3', {}, 'Name builder'),
    parts,
    make('footer', {}, preview, done),
  );

  const builder = (): Builder | undefined => {
    const cell = rowOf(id)?.primaryCell;
    return cell?.mode === 'builder' ? cell : undefined;
  };
  // The mode is checked again inside the mutation, so a record that has been switched to text
  // meanwhile isn't turned back. The spread makes a new object, which is how draw notices that the
  // parts are different.
  const change = (patch: Partial<Builder>): Promise<boolean> =>
    mutateRecord(id, (row) => {
      if (row.primaryCell?.mode === 'builder') row.primaryCell = { ...row.primaryCell, ...patch };
    });
  const pick = (
    beside: HTMLElement,
    title: string,
    options: readonly Pick[],
    chosen: string,
    choose: (id: string) => Promise<boolean>,
  ): void => {
    const list = openPickList({
      ...{ beside, title, options, selected: () => (chosen ? [chosen] : []) },
      async save([picked]) {
        // An empty selection changes nothing and leaves the list open.
        if (!picked) return;
        // Throwing skips the close below, so the list stays open when the change wasn't stored.
        if (!(await choose(picked))) throw notStored('Change was not saved.');
        list.close();
      },
    });
  };
  // Leaves out the first column, which is the name itself and can't be a part of itself.
  const fields = (): Pick[] =>
    table()
      .columns.slice(1)
      .map(({ id, name }) => ({ id, name }));

  let dragged = -1;
  // The place is fixed when the part is made. That holds because a change of the parts makes draw
  // build them all anew. A part whose column is gone still gets a chip, so it can be replaced or
  // removed.
  const partOf = (columnId: string, at: number): HTMLElement => {
    const name = table().columns.find((column) => column.id === columnId)?.name ?? 'Removed column';
    // Reads the parts as they are at the moment of the click or drop, not as they were when the
    // chip was drawn.
    const columns = (): string[] => [...(builder()?.columns ?? [])];
    const replace = (from: HTMLElement): void =>
      pick(from, 'Choose column', fields(), columnId, (chosen) => change({ columns: columns().with(at, chosen) }));
    const remove = signButton('close', 'Remove name part', () => change({ columns: columns().toSpliced(at, 1) }));
    const part = make(
      'span',
      { className: 'name-part', draggable: true },
      button(name, replace, { dir: 'auto' }),
      remove,
    );
    part.addEventListener('dragstart', ({ dataTransfer }) => {
      dragged = at;
      dataTransfer?.setData('text/name-part', String(at));
    });
    part.addEventListener('dragend', () => (dragged = -1));
    hearDrag(part, (event) => {
      // Preventing the default is what permits a drop, so other things dragged over a part are not
      // accepted here.
      if (dragged >= 0) event.preventDefault();
    });
    part.addEventListener(
      'drop',
      run((event: DragEvent) => {
        event.preventDefault();
        const all = columns();
        // The part is taken out first, so the target place counts in the shortened list. Of A, B,
        // C, dragging A onto C leaves B, C and inserts at 2, giving B, C, A; dragging C onto A
        // gives C, A, B.
        const [moved] = dragged < 0 || dragged === at ? [] : all.splice(dragged, 1);
        return moved === undefined ? undefined : change({ columns: all.toSpliced(at, 0, moved) });
      }),
    );
    return part;
  };
  const separatorChip = (separator: string): HTMLElement =>
    button(
      separator === ' ' ? 'Space' : separator || 'None',
      (from) =>
        pick(from, 'Separator', separators, separator || 'none', (id) =>
          change({ separator: id === 'none' ? '' : id }),
        ),
      { className: 'name-separator', ariaLabel: 'Change name separator' },
    );

  let shown: unknown;
  const draw = (): void => {
    const now = builder();
    const row = rowOf(id);
    // Another mode, a removed record or a locked table ends the editing, whoever caused it.
    if (!now || !row || isLocked()) {
      close();
      return;
    }
    // Comes before the comparison below, because the values of other fields change the name
    // without touching the builder object.
    preview.textContent = nameOf(row) || 'Choose column';
    // Rebuilding the chips would lose the focus and interrupt a drag, so it is done only for
    // another builder object.
    if (now === shown) return;
    shown = now;
    const { columns, separator = '_' } = now;
    const add = button(
      [icon('plus'), 'Column'],
      (from) =>
        pick(from, 'Choose column', fields(), '', (chosen) =>
          change({ columns: [...(builder()?.columns ?? []), chosen] }),
        ),
      { className: 'name-add', disabled: columns.length >= columnLimit },
    );
    // A separator chip stands before each part but the first. With fewer than two parts there is
    // no such place, so one chip follows the add button and the separator can still be chosen.
    parts.replaceChildren(
      ...columns.flatMap((column, at) => (at ? [separatorChip(separator), partOf(column, at)] : [partOf(column, at)])),
      add,
      ...(columns.length < 2 ? [separatorChip(separator)] : []),
    );
  };
  element.addEventListener('keydown', (event) => {
    // Enter on a button has to press that button, and Enter during composition confirms the
    // composed text. Neither may finish the builder.
    if (event.key !== 'Enter' || event.target instanceof HTMLButtonElement || event.isComposing) return;
    event.preventDefault();
    finish();
  });
  const stopHearing = tablesChanged.hear(draw);
  // draw and finish call close by name, and draw runs before the floating panel exists. Until then
  // this does nothing; afterwards it is the function that closes the panel.
  let close = (): void => {};
  draw();
  close = openFloating(element, cell, {
    gap: 6,
    closed() {
      // Without this, draw would go on running for a panel that is closed.
      stopHearing();
      cell.focus({ preventScroll: true });
    },
  });
  leaveByTab(element, close);
  element.querySelector<HTMLElement>('.name-add')?.focus({ preventScroll: true });
}
