// A card of the kanban board. With very many cards, only those near the view have a body.

import { isolated } from '../../../model/isolated.ts';
import { button, signButton } from '../../../page/dialog.ts';
import { make } from '../../../page/elements.ts';
import { openMenu } from '../../../page/menu.ts';
import { holds } from '../../field-types.ts';
import { type Column, type Row, stored } from '../../table.ts';
import { plainValue } from '../../values/values.ts';
import { type Lane, laneOf } from '../../views/lanes.ts';
import { display } from '../cells/display.ts';
import { drawnText } from '../cells/drawn-text.ts';
import { drawPreview } from '../record/preview.ts';
import { openRecord } from '../state/open-record.ts';
import { isCellLocked, table } from '../state/tables.ts';

/**
 * What a card needs besides its record. `lanes` are the ones that its move menu offers, which may
 * be more than the board shows.
 */
type Drawing = { readonly column: Column; readonly fields: readonly Column[]; readonly lanes: readonly Lane[] };

/**
 * `draw` has to come first: `fill` and `estimate` read the record and the drawing that it leaves
 * behind. It updates the heading alone, so a card can stand on the board without its body.
 */
export type TaskCard = {
  readonly element: HTMLElement;
  readonly body: HTMLElement;
  draw(row: Row, drawing: Drawing): void;
  fill(): void;
  /** How high the body will be, more or less; in pixels. */
  estimate(): number;
};

/**
 * The element is made once for an id and used again for later versions of the record. The handlers
 * read `row` and `drawing` when they run, so they work with what the last `draw` gave them.
 */
export function makeCard(id: string, move: (lane: string) => unknown): TaskCard {
  let row: Row;
  let drawing: Drawing;
  let filled = '';
  const title = button('', () => openRecord(id), { className: 'project-card-title' });
  title.dir = 'auto';
  const mover = signButton(
    'move',
    'Move card',
    (from) => {
      // The lane is looked up when the menu opens, as the card may have moved since it was made.
      // Choosing the lane that it is in changes nothing.
      const now = laneOf(row, drawing.column);
      const entries = drawing.lanes.map(({ value, name }) => ({
        ...{ label: name, isChecked: value === now },
        run: () => value !== now && move(value),
      }));
      openMenu('Move card', [entries], from);
    },
    { className: 'small project-card-move' },
  );
  const body = make('div', { className: 'project-card-body' });
  const picture = make('div');
  const element = make('article', { className: 'project-task-card' }, make('header', {}, title, mover), body);
  // The board finds the pressed card by this id and also uses it to leave dragged cards out when
  // it looks for a landing place.
  element.dataset['row'] = id;
  return {
    ...{ element, body },
    draw(next, now) {
      row = next;
      drawing = now;
      const name = titleOf(row);
      if (title.textContent !== name) {
        title.textContent = name;
        title.ariaLabel = `Open row ${isolated(name)}`;
      }
      mover.disabled = isCellLocked(row, drawing.column);
    },
    // Compares the coming content with the last one as text and keeps the body if they are equal.
    // The test for children is needed because `cardBodies` empties a body without resetting
    // `filled`; without it, such a card would stay blank when scrolled back.
    fill() {
      const { fields } = drawing;
      const hasPicture = fields.some(({ type }) => type === 'thumbnail');
      // Stands before the comparison, so a new picture appears even if the text below it is the
      // same.
      if (hasPicture) drawPreview(picture, row, namedMedium(row));
      // Fields without text are left out, so a card has no names with nothing behind them.
      const values = fields.flatMap((field) => {
        const text = field.type === 'thumbnail' ? '' : drawnText(row, field);
        return text ? [[field.name, text] as const] : [];
      });
      const next = JSON.stringify([hasPicture, values]);
      if (next === filled && body.childElementCount) return;
      filled = next;
      body.replaceChildren(...(hasPicture ? [picture] : []));
      if (values.length)
        body.append(
          make(
            'dl',
            {},
            ...values.flatMap(([name, text]) => [
              make('dt', { className: 'one-line', dir: 'auto' }, `${name}:`),
              make('dd', { className: 'one-line', dir: 'auto', title: text }, text),
            ]),
          ),
        );
    },
    // A picture counts as a field as well: three fields, one of them a thumbnail, give 3 × 23 +
    // 160 = 229. Empty fields are counted too, so the real body may be lower.
    estimate: () => drawing.fields.length * 23 + (drawing.fields.some(({ type }) => type === 'thumbnail') ? 160 : 0),
  };
}

/** Its latest version, or what a field names; otherwise the first medium that it is linked to. */
function namedMedium({ versions, ...row }: Row): string | undefined {
  // Goes through the asset fields in column order and takes the first with a value. `||` lets a
  // version with an empty item id fall back to them as well.
  const named = table().columns.flatMap(({ id, type }) =>
    holds(type) === 'asset' ? [plainValue(stored(row, id))] : [],
  );
  return versions?.at(-1)?.itemId || named.find(Boolean);
}

/** What a record is called in every view. */
export function titleOf(row: Row): string {
  // The first column gives the name. An error text is cut down to "#ERROR", without its details,
  // and an empty one becomes "Untitled".
  const text = display(row, table().columns[0]!);
  return text.startsWith('#ERROR') ? '#ERROR' : text || 'Untitled';
}

/** So many cards are all filled at once. */
const few = 200;
/** So near to the view a card has its body; in pixels. */
const near = 240;

/**
 * `watched` leads from an element back to its card, and `inView` holds the cards that the observer
 * has filled. A card has to be in `watched` for the observer to act on it, so both are kept in
 * step by `watch` and `forget`.
 */
export function cardBodies() {
  const watched = new Map<Element, TaskCard>();
  const inView = new Set<TaskCard>();
  const observer = new IntersectionObserver(
    (entries) => {
      // Reading a height after a change would make the browser lay out the page again for each
      // card. A card that holds the focus does not count as leaving, as emptying it could take the
      // focus away.
      const changed = entries.flatMap(({ target, isIntersecting }) => {
        const card = watched.get(target);
        const isLeaving =
          !isIntersecting && !!card && inView.has(card) && !card.element.contains(document.activeElement);
        // All are measured before any is changed.
        return card && (isIntersecting || isLeaving) ? [{ card, height: isLeaving ? card.body.offsetHeight : 0 }] : [];
      });
      for (const { card, height } of changed) {
        // The height also tells the two cases apart: 0 stands for a card that comes near. A
        // leaving card whose body has no height goes the same way and stays filled.
        if (height) {
          inView.delete(card);
          card.body.replaceChildren();
        } else {
          inView.add(card);
          card.fill();
        }
        // Nothing moves when a body goes.
        card.body.style.minHeight = height ? `${height}px` : '';
      }
    },
    { rootMargin: `${near}px` },
  );
  // Has to run before a card is dropped for good, or the observer and both collections would hold
  // on to it. The minimum height goes too, since a filled body finds its own.
  const forget = (card: TaskCard): void => {
    observer.unobserve(card.element);
    watched.delete(card.element);
    inView.delete(card);
    card.body.style.minHeight = '';
  };
  return {
    forget,
    /** Whether only some of so many cards are filled. */
    isFor(count: number): boolean {
      // Falling from 200 cards to 199 ends the watching of all of them, and the caller then fills
      // each one itself. Deleting from a map during its own loop is allowed.
      if (count < few) for (const card of watched.values()) forget(card);
      return count >= few;
    },
    watch(card: TaskCard): void {
      // A filled card may have a changed record and is filled again; one out of view waits for the
      // observer.
      if (inView.has(card)) card.fill();
      if (watched.has(card.element)) return;
      watched.set(card.element, card);
      // Without an estimated height the empty cards would lie close together, and far more of them
      // would count as near the view. A body that is already filled needs none.
      if (!card.body.childElementCount) card.body.style.minHeight = `${card.estimate()}px`;
      observer.observe(card.element);
    },
    stop: () => observer.disconnect(),
  };
}
