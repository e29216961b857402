// The popover behind "Filter": conditions that hide records in this view only. Nothing changes before "Apply".

import { sentence } from '../../../bridge/bridge.ts';
import { isolated } from '../../../model/isolated.ts';
import { calendarFor } from '../../../page/date-field.ts';
import { button, confirmByEnter, signButton } from '../../../page/dialog.ts';
import { make } from '../../../page/elements.ts';
import { icon } from '../../../page/icons.ts';
import { choicesOf, selectOf, ticked } from '../../../page/inputs.ts';
import { typedDate, typedNumber, writtenDate, writtenNumber } from '../../../page/typed.ts';
import { folded } from '../../../text/folded.ts';
import { holds, scheduleTypes } from '../../field-types.ts';
import type { Column } from '../../table.ts';
import { dateOnly } from '../../values/dates.ts';
import {
  conditionLimit,
  type FilterChoice,
  filterChoices,
  filterOperators,
  isSelectionField,
  namedOperator,
  type Operator,
  recordChoices,
  takesValue,
  unavailable,
} from '../../views/filter-conditions.ts';
import type { ViewFilter } from '../../views/view-config.ts';
import { yesOrNo } from '../cells/drawn-text.ts';
import { toolButton } from '../chrome/tool-button.ts';
import { place, state, table } from '../state/tables.ts';
import { updateView, view } from '../state/view.ts';
import { openPopover } from './popover.ts';

/**
 * The count comes from the saved filters of the view, so conditions still being edited do not show
 * on the tool until they are applied.
 */
export const filterTool = () =>
  toolButton({ label: 'Filter', icon: 'filter', count: () => view.filters?.length ?? 0, press: openFilterEditor });

/** So many choices are listed at once. */
const most = 100;

/**
 * The first of each pair is the id saved as the view's logic, the second its label. `as const`
 * keeps the ids as literal types, so that one can be assigned to `logic` below.
 */
const rules = [
  ['all', 'All conditions'],
  ['any', 'Any condition'],
] as const;

/**
 * The editor works on a deep copy of the saved filters, which the condition lines change in place.
 * "Apply" hands that copy and the chosen logic to the view; closing in another way leaves the view
 * as it was. Without the copy, typing in a line would change the saved filters directly.
 */
function openFilterEditor(beside: HTMLElement): void {
  const conditions: ViewFilter[] = structuredClone(view.filters ?? []);
  let logic = view.logic ?? 'all';

  const ruleButtons = rules.map(([id, label]) => {
    const choose = button(label, () => {
      logic = id;
      showRule();
    });
    return { id, choose };
  });
  // Runs once at the start and after each choice, so exactly the button of the current `logic` is
  // pressed.
  const showRule = (): void => {
    for (const { id, choose } of ruleButtons) choose.ariaPressed = String(id === logic);
  };
  showRule();
  const match = make('div', { className: 'filter-rule', role: 'group', ariaLabel: 'Match' });
  match.append(...ruleButtons.map(({ choose }) => choose));

  const lines = make('div', { className: 'filter-conditions' });
  const draw = (): void => {
    const made = conditions.map((condition, at) => {
      const remove = (): void => {
        conditions.splice(at, 1);
        draw();
      };
      return conditionLine(condition, draw, remove);
    });
    lines.replaceChildren(...made);
    if (!made.length) lines.append(make('p', {}, 'No conditions yet. Rows are only hidden in this view.'));
  };
  draw();

  // With the limit reached, or with no column to ask about, a press does nothing.
  const add = button([icon('plus'), 'Add condition'], () => {
    const [first] = table().columns;
    if (conditions.length >= conditionLimit || !first) return;
    // Whether the first field offers "contains" is not asked here: `conditionLine` replaces an
    // operator that is not on offer while it draws the new line.
    conditions.push({ column: first.id, operator: 'contains', value: '' });
    draw();
    // Works only after `draw`, when the last child is the line just added.
    lines.lastElementChild?.scrollIntoView({ block: 'nearest' });
  });
  // Saves an empty list at once, without "Apply", and leaves the saved logic alone. `close` is
  // declared further down, which works because a press can come only after the popover is open.
  const clear = button('Clear filters', () => {
    close();
    updateView({ filters: [] });
  });
  // Depends on the filters saved at opening, not on the lines drawn: a first condition that is not
  // yet applied does not bring the button up.
  clear.hidden = !view.filters?.length;
  const apply = button(
    'Apply',
    () => {
      close();
      updateView({ filters: conditions, logic });
    },
    { className: 'primary' },
  );
  // Given the container, which stays in place, and not the single inputs, which each redraw
  // replaces.
  confirmByEnter(lines, apply);
  const close = openPopover(
    'Filter rows',
    beside,
    [
      make('div', { className: 'filter-match' }, make('h3', {}, 'Match'), match),
      lines,
      make('footer', {}, add, make('span', { className: 'gap' }), clear, apply),
    ],
    { className: 'vq-filter-surface', closeLabel: 'Close filters' },
  );
}

/** Changes the condition as the user does. `redraw` shows all lines anew, after another field or operator. */
function conditionLine(condition: ViewFilter, redraw: () => void, remove: () => void): HTMLElement {
  // Before drawing, the condition is brought into a state that the line can show. If its field no
  // longer exists, the first column takes its place, and the id is written back so that "Apply"
  // saves what the user sees.
  const { columns } = table();
  const column = columns.find(({ id }) => id === condition.column) ?? columns[0]!;
  condition.column = column.id;
  const named = namedOperator(column, condition);
  const operators = filterOperators(column);
  // If `namedOperator` finds a name, the condition's own operator is added at the end of the list
  // under that name. It then counts as offered and is kept instead of being replaced by the first
  // one.
  const offered: readonly Operator[] = named ? [...operators, [condition.operator!, named[1]]] : operators;
  // An operator that is not offered gives way to the first of the list. One that is offered still
  // needs `values` on a selection field, since their presence decides below that checkboxes are
  // drawn. A condition with a named operator is left as it is, so it may keep its single `value`.
  if (!offered.some(([id]) => id === condition.operator)) choose(condition, operators[0]![0], column);
  else if (!named && isSelectionField(column) && takesValue(condition.operator)) condition.values ??= [];

  const field = selectOf(choicesOf(columns), column.id);
  field.ariaLabel = 'Field';
  // What was entered belongs to the old field, so both forms of it are dropped. This has to come
  // before `choose`, which removes the empty `value` again and starts `values` if the new field is
  // a selection.
  field.addEventListener('change', () => {
    const next = columns.find(({ id }) => id === field.value)!;
    condition.column = next.id;
    delete condition.values;
    condition.value = '';
    choose(condition, filterOperators(next)[0]![0], next);
    redraw();
  });
  const operator = selectOf(offered, condition.operator);
  operator.ariaLabel = 'Condition';
  // Keeps what was entered where it still fits: going from "greater" to "less" leaves 12 in place.
  // The redraw is needed because the new operator may take no value, or another kind of input.
  operator.addEventListener('change', () => {
    choose(condition, operator.value, column);
    redraw();
  });
  const leave = signButton('close', 'Remove condition', remove, { className: 'small' });
  const line = make('div', { className: 'filter-condition' }, field, operator, leave);
  // For an operator without a value the line ends here. A value entered earlier stays in the
  // condition and shows again if the user goes back.
  if (!takesValue(condition.operator)) return line;
  line.append(...(condition.values ? selectionEditor(condition, column) : [valueField(condition, column)]));
  return line;
}

/**
 * Sets the operator and keeps the condition in one of two forms: `values` without `value` for a
 * selection field whose operator takes a value, otherwise whatever was there. `??=` preserves the
 * ticked choices when only the operator changes.
 */
function choose(condition: ViewFilter, operator: string, column: Column): void {
  condition.operator = operator;
  if (!isSelectionField(column) || !takesValue(operator)) return;
  delete condition.value;
  condition.values ??= [];
}

/** How the user writes what a condition asks for, if that is a date or a number. */
function notation({ operator = '' }: ViewFilter, { type }: Column): 'date' | 'number' | undefined {
  // Comes before the test for numbers, so a schedule field is written as a date even with
  // "greater" or "less".
  if (scheduleTypes.has(type)) return 'date';
  // These two operators ask for a number even if the field holds something else, such as text.
  const isNumber = ['number', 'seconds'].includes(holds(type)) || ['greater', 'less'].includes(operator);
  return isNumber ? 'number' : undefined;
}

/**
 * Turns the stored value into what the user reads. A stored value that is no plain date is
 * returned unchanged, so it stays visible instead of being lost in formatting.
 */
export function writtenCondition(condition: ViewFilter, column: Column): string {
  const { value = '' } = condition;
  const written = notation(condition, column);
  if (written === 'date') return dateOnly(value) ? writtenDate(value) : value;
  if (holds(column.type) === 'tick') return yesOrNo(value);
  return written ? writtenNumber(value) : value;
}

/**
 * Shows the written form and stores the typed one; both follow `notation`, so what is shown can be
 * read back in the same way.
 */
function valueField(condition: ViewFilter, column: Column): HTMLElement {
  if (holds(column.type) === 'tick') return tickField(condition);
  const isDate = notation(condition, column) === 'date';
  const isNumber = notation(condition, column) === 'number';
  const input = make('input', { ariaLabel: 'Value', placeholder: 'Value', autocomplete: 'off', maxLength: 1000 });
  input.value = writtenCondition(condition, column);
  input.addEventListener('input', () => {
    const date = isDate ? typedDate(input.value) : '';
    // While a date is incomplete, the condition holds an empty value, but the text in the input
    // stays as typed.
    condition.value = isDate ? (dateOnly(date) ? date : '') : isNumber ? typedNumber(input.value) : input.value;
  });
  return isDate ? make('span', { className: 'date-field' }, input, calendarFor(input)) : input;
}

function tickField(condition: ViewFilter): HTMLElement {
  // Whatever is not "false" becomes "true", the empty value of a new condition included. The
  // condition thus holds what the list shows even if the user never touches it.
  condition.value = condition.value === 'false' ? 'false' : 'true';
  const list = selectOf(
    ['true', 'false'].map((value) => [value, yesOrNo(value)]),
    condition.value,
  );
  list.ariaLabel = 'Value';
  list.addEventListener('change', () => (condition.value = list.value));
  return list;
}

/**
 * `condition.values` is the one record of what is ticked. The boxes are drawn from it at each
 * search, so a choice that the search hides stays chosen.
 */
function selectionEditor(condition: ViewFilter, column: Column): HTMLElement[] {
  let choices: readonly FilterChoice[] = filterChoices(table(), column, state!.members);
  let fault = '';
  const search = make('input', { type: 'search', autocomplete: 'off' });
  search.placeholder = search.ariaLabel = `Find ${isolated(column.name)}`;
  const list = make('div', { className: 'filter-choices' });
  const draw = (): void => {
    const chosen = new Set(condition.values);
    const known = new Set(choices.map(({ id }) => id));
    const wanted = folded(search.value);
    // Chosen ids without a known choice get a box too, or the user could not untick them. With
    // choices a and b and chosen a and x, x is listed as unavailable. These boxes escape both the
    // search and the limit.
    const gone = [...chosen].flatMap((id) => (known.has(id) ? [] : [{ id, name: unavailable }]));
    // An empty search matches all names. The cut comes after the search, so the 150th choice, not
    // listed at first, can still be found by its name.
    const found = choices.filter(({ name }) => folded(name).includes(wanted)).slice(0, most);
    const boxes = [...found, ...gone].map(({ id, name }) => {
      const box = make('input', { type: 'checkbox', checked: chosen.has(id) });
      box.addEventListener('change', () => {
        // The id is taken out before it may be added again, so it cannot stand in the list twice.
        // The values are read at the time of the change, since an earlier tick has replaced the
        // array.
        const others = (condition.values ?? []).filter((other) => other !== id);
        condition.values = box.checked ? [...others, id] : others;
      });
      const label = ticked(name, box);
      label.title = name;
      label.classList.add('one-line');
      return label;
    });
    list.replaceChildren(...boxes);
    if (fault) list.append(make('p', { className: 'field-error' }, fault));
  };
  search.addEventListener('input', draw);
  draw();
  // The list is already drawn from what is known; the linked records replace those choices when
  // they arrive. If loading fails, the choices are emptied and the reason stands below the list,
  // while the chosen ids remain as unavailable ones. The last step draws in both cases.
  if (holds(column.type) === 'records')
    void linkedChoices(column)
      .then(
        (found) => (choices = found),
        (error) => {
          choices = [];
          fault = sentence(error);
        },
      )
      .then(draw);
  return [make('label', { className: 'project-find' }, icon('search'), search), list];
}

/** As the linked table stands now. */
async function linkedChoices({ targetBoard, targetTable = table().id }: Column): Promise<FilterChoice[]> {
  // Without a target table the column means its own table. For another board `askTeam` is
  // preferred if there is one. Both functions are called here without their object, so neither may
  // rely on `this`.
  const ask = place!;
  const { table: linked } = targetBoard
    ? await (ask.askTeam ?? ask.ask)('related-table', { targetBoard, targetTable })
    : await ask.ask('related-table', { targetTable });
  return recordChoices(linked);
}
