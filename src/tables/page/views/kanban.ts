// Records as cards, in a lane for each value of a field. Moving a card changes its record.

import { isolated } from '../../../model/isolated.ts';
import { listsBy } from '../../../model/scene-index.ts';
import { button } from '../../../page/dialog.ts';
import { make } from '../../../page/elements.ts';
import { icon } from '../../../page/icons.ts';
import { run } from '../../../page/results.ts';
import { holds, laneTypes } from '../../field-types.ts';
import type { Column, Row } from '../../table.ts';
import { addLane, cardFields, type Lane, laneField, laneLimit, laneOf, lanesOf, moveCards } from '../../views/lanes.ts';
import type { TableView } from '../chrome/block.ts';
import { cancelMove, type Point, startMove, type Target } from '../grid/moving.ts';
import { shown } from '../state/records.ts';
import { isLocked, mutate, personName, state, table } from '../state/tables.ts';
import { updateView, view } from '../state/view.ts';
import { askName } from './ask-name.ts';
import { askCardFields } from './card-fields.ts';
import { cardBodies, makeCard, type TaskCard } from './kanban-card.ts';
import { type KanbanLane, makeLane } from './kanban-lane.ts';
import { movedRecords } from './moved-records.ts';
import { offerRecordMenu } from './record-menu.ts';
import { listSetting, settingsLine } from './settings.ts';

/** Why a table has no lanes; nothing if it has. */
export const kanbanRefusal = (): string | undefined =>
  laneField(table(), view) ? undefined : 'Add a Choice or workspace Assignee column in Table first.';

/**
 * A missing `lane` means no landing place, whereas an empty one is the lane without a value, so
 * the two must be told apart by `undefined`. A missing `beforeId` means the end of the lane.
 */
type Landing = Target & { readonly lane?: string; readonly beforeId?: string | undefined };

/**
 * Lanes are kept by value and cards by record id from one draw to the next. A draw changes and
 * moves existing elements instead of building new ones, so focus and scroll positions can survive
 * a change of data.
 */
export function kanbanView(): TableView {
  // Asked anew at each use, as both the table and the chosen field can change while the view is
  // open.
  const field = (): Column | undefined => laneField(table(), view);
  const groupBy = listSetting({
    label: 'Group by',
    choices: () => table().columns.flatMap(({ id, name, type }) => (laneTypes.has(type) ? [[id, name]] : [])),
    value: () => field()?.id ?? '',
    store: (statusColumn) => updateView({ statusColumn }),
  });
  const note = make(
    'span',
    { className: 'explanation' },
    'Columns follow the selected field; moving a card updates its table row.',
  );
  const settings = settingsLine(groupBy.element, button('Card fields', askCardFields, { className: 'outlined' }), note);
  const board = make('div', { className: 'project-kanban' });
  const missing = make('p', { className: 'project-view-missing' });
  missing.textContent = 'Add a Choice column in Table to create a choice workflow.';
  const add = button([icon('plus'), 'Add column'], () =>
    askName({
      ...{ title: 'New Kanban column', confirm: 'Add column' },
      save: (name) => mutate((copy) => addLane(copy, field()!.id, name)),
    }),
  );
  add.className = 'project-add-lane';
  const element = make('div', { className: 'project-kanban-view' }, settings, board, add, missing);

  const lanes = new Map<string, KanbanLane>();
  const cards = new Map<string, TaskCard>();
  const bodies = cardBodies();

  // Used by the menu of a card and by dragging; the menu gives no `beforeId`. With "assigned"
  // access the lane value may change, but `reorders` is false.
  const moveTo = (ids: readonly string[], value: string, beforeId?: string): Promise<boolean> =>
    mutate((copy) => moveCards(copy, ids, field()!.id, value, { beforeId, reorders: state!.access !== 'assigned' }));

  // Without a suitable field only the hint is shown, and the old lanes stay hidden in the board
  // until a field is there again.
  const draw = (): void => {
    const column = field();
    settings.hidden = board.hidden = !column;
    missing.hidden = !!column;
    add.hidden = !column || holds(column.type) !== 'choice';
    if (!column) return;
    groupBy.draw();
    // The limit is compared with the options of the column, not with the lanes shown, so hidden
    // empty lanes count as well.
    add.disabled = isLocked() || (column.options ?? []).length >= laneLimit;
    const all = lanesOf(table(), column, state!.members, personName);
    const rows = listsBy(shown().rows, (row) => laneOf(row, column));
    // Hiding empty lanes affects the board alone. The full list still goes to the cards, so their
    // menu can move one into a lane that is not shown.
    const seen = view.hideEmptyLanes ? all.filter(({ value }) => rows.has(value)) : all;
    drawLanes(column, all, seen, rows);
  };

  const drawLanes = (
    column: Column,
    all: readonly Lane[],
    seen: readonly Lane[],
    rows: ReadonlyMap<string, readonly Row[]>,
  ): void => {
    const fields = cardFields(table(), view);
    // Asked before any card is drawn, because below the limit it also ends the watching of all
    // cards, which the loop below then fills directly.
    const isWindowed = bodies.isFor(shown().rows.length);
    const present = new Set(shown().rows.map(({ id }) => id));
    // Cards whose record is no longer shown are taken out first. `forget` comes before the map
    // entry goes, while the card can still be reached.
    for (const [id, card] of cards)
      if (!present.has(id)) {
        card.element.remove();
        bodies.forget(card);
        cards.delete(id);
      }
    const wanted = new Set(seen.map(({ value }) => value));
    // A lane may go while cards still lie in it, after a change of field for instance. They are
    // kept in `cards` and put into their new lane below.
    for (const [value, lane] of lanes)
      if (!wanted.has(value)) {
        lane.element.remove();
        lanes.delete(value);
      }
    let before: Element | null = null;
    for (const lane of seen) {
      const place = lanes.get(lane.value) ?? makeLane(lane.value, field);
      lanes.set(lane.value, place);
      const inLane = rows.get(lane.value) ?? [];
      // The lane is put on the board before its cards, so that cards from another lane move into
      // an element that is already in the page.
      before = putAfter(board, before, place.element);
      place.draw(lane, column, inLane.length);
      let last: Element | null = null;
      for (const row of inLane) {
        const card = cards.get(row.id) ?? makeCard(row.id, (value) => moveTo([row.id], value));
        cards.set(row.id, card);
        last = putAfter(place.cards, last, card.element);
        // Gives the card its record before `watch` or `fill`, both of which need it. The card is
        // already in its place by then, so the observer sees it where it belongs.
        card.draw(row, { column, fields, lanes: all });
        if (isWindowed) bodies.watch(card);
        else card.fill();
      }
    }
  };

  // One listener serves all cards, including those made later. The move button is left out so that
  // pressing it opens its menu instead of starting a drag.
  board.addEventListener('pointerdown', (event) => {
    const under = event.target as Element;
    const id = under.closest<HTMLElement>('.project-task-card')?.dataset['row'];
    if (!id || event.button !== 0 || isLocked() || under.closest('.project-card-move')) return;
    // Pressing one card can move several. The ids are settled at the start and used for the look,
    // the landing and the drop alike.
    const ids = movedRecords(id);
    for (const moved of ids) cards.get(moved)?.element.classList.add('dragging');
    // Called without a value, it clears the mark from all lanes, since no key equals `undefined`.
    const mark = (value?: string): void => {
      for (const [key, lane] of lanes) lane.element.classList.toggle('drop-target', key === value);
    };
    startMove<Landing>(event, {
      scrolls: (point) => scrollBoard(board, point),
      find(point) {
        const landing = landingAt(point, ids, lanes);
        // The lane lights up only when the cards would go to its end; otherwise the line in front
        // of a card shows the place.
        mark(landing.beforeId ? undefined : landing.lane);
        return landing;
      },
      drop: run(({ lane, beforeId }) => (lane === undefined ? undefined : moveTo(ids, lane, beforeId))),
      // Looks the cards up again, because a redraw during the drag may have removed some.
      ended() {
        mark();
        for (const moved of ids) cards.get(moved)?.element.classList.remove('dragging');
      },
    });
  });

  offerRecordMenu(board);
  return {
    ...{ element, draw },
    // Ends a drag still under way and the watching of cards, both of which would otherwise outlive
    // the view.
    stop() {
      cancelMove();
      bodies.stop();
    },
  };
}

/** Puts an element behind another, or first; what is in it keeps its focus. */
function putAfter(parent: Element, before: Element | null, element: Element): Element {
  // An element already in its place is not touched. To get A, B, C from A, C, B, only B is moved:
  // A is first, B goes in front of C, and then C is already next.
  const next = before ? before.nextElementSibling : parent.firstElementChild;
  if (next === element) return element;
  // `moveBefore` keeps the state of an element, such as its focus, but needs one that is already
  // in the page. New elements, and browsers without it, take the usual way.
  if (element.isConnected && 'moveBefore' in parent) parent.moveBefore(element, next);
  else parent.insertBefore(element, next);
  return element;
}

/** Before the card under the pointer, or at the end of the lane. */
function landingAt({ x, y }: Point, ids: readonly string[], lanes: ReadonlyMap<string, KanbanLane>): Landing {
  // The value may be an empty string, which is a real lane, so it is compared with `undefined`.
  const value = document.elementFromPoint(x, y)?.closest<HTMLElement>('.project-lane')?.dataset['lane'];
  const lane = lanes.get(value ?? '');
  if (value === undefined || !lane) return { caption: 'Drag to a column' };
  // Dragged cards are no landmarks: the cards cannot be put in front of one that moves with them.
  const others = [...lane.cards.children].filter(
    (card): card is HTMLElement => !ids.includes((card as HTMLElement).dataset['row']!),
  );
  const caption = `Move to ${isolated(lane.name)}`;
  // The first card that ends below the pointer. With cards ending at 100 and 200 and the pointer
  // at 150, the landing is before the second; at 210 it is the end of the lane.
  const next = others.find((card) => card.getBoundingClientRect().bottom > y);
  if (!next) return { caption, lane: value };
  const { left, top, width } = next.getBoundingClientRect();
  return { caption, lane: value, beforeId: next.dataset['row'], line: { left, top: top - 5, width, height: 2 } };
}

/** In pixels. Scrolling gets faster towards the edge, up to so much a frame. */
const edge = 35;
/**
 * Reached 3 pixels from the border: (35 - 3) / 2 = 16.
 */
const fastest = 16;

/**
 * Negative means towards the start, positive towards the end. For a range from 0 to 400, a pointer
 * at 5 gives -(35 - 5) / 2 = -15, at 200 it gives 0, and at 390 it gives (35 - 10) / 2 = 12.5.
 * Outside the range it is 0. In a range under 70 wide the two borders overlap, and the start wins.
 */
const speedAt = (at: number, from: number, to: number): number => {
  const [before, after] = [at - from, to - at];
  if (before < 0 || after < 0) return 0;
  if (before < edge) return -Math.min(fastest, (edge - before) / 2);
  return after < edge ? Math.min(fastest, (edge - after) / 2) : 0;
};

/**
 * Scrolls the board sideways and the lane under the pointer up or down, both in one step. The
 * result tells whether the pointer is in a border zone, even if there is nothing left to scroll.
 */
function scrollBoard(board: HTMLElement, { x, y }: Point): boolean {
  const box = board.getBoundingClientRect();
  if (x < box.left || x > box.right || y < box.top || y > box.bottom) return false;
  const across = speedAt(x, box.left, box.right);
  const list = document.elementFromPoint(x, y)?.closest('.project-lane')?.querySelector('.project-cards');
  // Without a lane under the pointer the range is empty, so a pointer at 300 lies outside it and
  // gives no speed.
  const { top = 0, bottom = 0 } = list?.getBoundingClientRect() ?? {};
  const down = speedAt(y, top, bottom);
  board.scrollLeft += across;
  if (list) list.scrollTop += down;
  return across !== 0 || down !== 0;
}
