// Somebody at a table who knows what a spreadsheet does: presses keys at random, and keeps what each cell must hold by then.
// He also searches, filters and sorts by the saved views, opens the details of records, and goes to another table and back.
//
//   const sheet = new Spreadsheet(random, { Shots: cells, Crew: others });
//   await sheet.press(page, 60);  // the next thing that people do, with so many milliseconds between the keys
//   expect(await sheet.seen(page)).toEqual(sheet.shown());

import type { Page } from 'playwright-core';
import { expect } from 'vitest';
import type { Column, SavedView, Table } from '../src/tables/table.ts';
import type { ViewConfig } from '../src/tables/views/view-config.ts';
import { tableOf } from './example-table.ts';

const options = ['Open', 'Done', 'Cut'];
const fields = { Name: 'text', Note: 'text', Takes: 'number', Due: 'date', State: 'choice' } as const;
/** Longer texts are emptied, before numbers lose their last digits. */
const longest = 11;
/**
 * The position of a name in this list is the x of its column everywhere below: 0 is Name, 1 Note,
 * 2 Takes, 3 Due and 4 State.
 */
const names = Object.keys(fields) as (keyof typeof fields)[];
type Line = readonly string[];
type Cells = readonly Line[];
/** The record, and the field. */
type Place = { readonly y: number; readonly x: number };

const words = {
  text: ['ab', 'c', '12" d', ' e', 'f, g', '7'],
  number: ['4', '12', '.5', 'x'],
  date: ['9/14/26', '1/2/2026', '2026-10-03', '2/30/26'],
  choice: ['op', 'do', 'cu', 'zz'],
};

/** Keys wait for an undo, the mouse doesn't. */
const ready = 'input.project-table-name:enabled';

const order = new Intl.Collator(undefined, { numeric: true });

/**
 * The application gets config; has and compare must say the same for the lines kept here. Without
 * has a view shows every record, without compare it keeps the order of the table.
 */
type View = { readonly config: ViewConfig; has?(line: Line): boolean; compare?(a: Line, b: Line): number };
const views: Readonly<Record<string, View>> = {
  'All records': { config: {} },
  'With b': { config: { query: 'b' }, has: (line) => /b/i.test(line.join('\n')) },
  Open: {
    config: { workflow: { filters: [{ column: 'State', operator: 'any-of', values: ['Open'] }] } },
    has: (line) => line[4] === 'Open',
  },
  'By note': {
    config: { workflow: { sortColumn: 'Note', sortDirection: 1 } },
    // Empty notes go last: an empty a beside a filled b gives 1 - 0 = 1. Two empty ones give 0 and
    // stay in the order of the table, since the sort is stable.
    compare: ([, a = ''], [, b = '']) => (a && b ? order.compare(a, b) : Number(!a) - Number(!b)),
  },
};

type Sheet = {
  readonly name: string;
  /**
   * Replaced as a whole by each change, with the old lines left as they were, so a step back needs
   * just the old array.
   */
  cells: Cells;
  /** By its name. */
  view: string;
  /**
   * Where a selection began; end is where the keys are, and may be above or left of it. Their y
   * counts the lines of cells, not the rows in view, so both stay with their records when the view
   * sorts.
   */
  start: Place;
  end: Place;
  /** The records at which he is, as they were when he came: the view has them by that. */
  held: Map<number, Line>;
  /** What an undo has changed: it stays in view, too. */
  back: Set<number>;
  /** What cells could not take, by their places, and what they held then. */
  readonly refused: Map<string, { readonly text: string; readonly value: string }>;
};
type Step = { readonly sheet: Sheet; readonly cells: Cells };

export class Spreadsheet {
  readonly #random: () => number;
  readonly #sheets: readonly Sheet[];
  #sheet: Sheet;
  #past: Step[] = [];
  #future: Step[] = [];
  #copied: { readonly cells: Cells; readonly left: number } | undefined;
  /** What was pressed, to be read when something differs. */
  readonly log: string[] = [];

  constructor(random: () => number, tables: Readonly<Record<string, Cells>>) {
    this.#random = random;
    this.#sheets = Object.entries(tables).map(([name, cells]) => ({
      ...{ name, cells, view: 'All records', held: new Map(), back: new Set(), refused: new Map() },
      ...{ start: { y: 0, x: 0 }, end: { y: 0, x: 0 } },
    }));
    this.#sheet = this.#sheets[0]!;
  }

  tables(): Table[] {
    const own: Partial<Record<string, Partial<Column>>> = {
      Takes: { type: 'number', separator: false },
      State: { type: 'choice', options },
    };
    const savedViews = Object.entries(views).flatMap(([name, { config }]): SavedView[] =>
      name === 'All records'
        ? []
        : [{ id: name, name, config, description: '', scope: 'team', ownerId: '', locked: false }],
    );
    return this.#sheets.map(({ name, cells }) => {
      // An empty number stays an empty text; Number('') would make it 0.
      const values = cells.map((line) => line.map((cell, x) => (cell && names[x] === 'Takes' ? Number(cell) : cell)));
      const table = tableOf(name, { ...fields, ...(own as Record<string, Partial<Column>>) }, ...values);
      for (const row of table.rows) row.primaryCell = { mode: 'text' };
      return { ...table, savedViews };
    });
  }

  /** The cells in view, as American eyes see them. */
  shown(): string[][] {
    // Held lines decide which records are in view and in what order, but what is shown is what the
    // cells hold now, or the refused text that waits there.
    return this.#order().map((y) =>
      this.#sheet.cells[y]!.map((cell, x) => this.#refusedAt({ y, x }) ?? written(cell, x)),
    );
  }

  /** Where the keys are, as "r2 Note". */
  place(): string {
    const { y, x } = this.#sheet.end;
    return `r${y + 1} ${names[x]}`;
  }

  seenPlace = (page: Page): Promise<string | undefined> =>
    page.evaluate(() => {
      const { row, col } = document.querySelector<HTMLElement>('.project-cell-active')?.dataset ?? {};
      return row && `${row} ${col}`;
    });

  /**
   * Runs in the page, where nothing of this module exists, so names goes along as an argument.
   */
  seen = (page: Page): Promise<string[][]> =>
    page.evaluate(
      (names) =>
        [...document.querySelectorAll('.project-record')].map((line) =>
          names.map((name) => {
            const cell = line.querySelector(`[data-col="${name}"]`)!;
            const field = cell.querySelector<HTMLInputElement>('.project-cell-input');
            const text = (cell.querySelector('.project-name') ?? cell).textContent;
            return field?.value ?? (cell.querySelector('.project-empty-action') ? '' : text);
          }),
        ),
      names as string[],
    );

  /**
   * The model here is changed by #keys before the first key is pressed, so check compares with
   * what the page must come to. A repeated act is likelier: write has 5 of the 21 places.
   */
  async press(page: Page, gap: number): Promise<void> {
    const act = this.#pick([
      ...['write', 'write', 'write', 'write', 'write', 'move', 'move', 'select', 'clear', 'clear'],
      ...['undo', 'undo', 'redo', 'copy', 'cut', 'paste', 'paste', 'fill', 'look', 'turn', 'details'],
    ]);
    // Whoever takes the mouse looks first.
    if (['look', 'turn', 'details'].includes(act)) await this.check(page);
    const keys = this.#keys(act);
    this.log.push(keys.join(' '));
    for (const key of keys) {
      // A selector is clicked, the rest is pressed. Words come letter by letter, so .5 is a dot
      // and a 5 here and isn't mistaken for a selector.
      if (/^\.\w/.test(key) && key.length > 2) {
        await page.waitForSelector(ready);
        await page.click(key);
      } else await page.keyboard.press(key);
      await new Promise((done) => setTimeout(done, gap));
    }
  }

  /** All is as it must be. */
  async check(page: Page): Promise<void> {
    const message = this.log.join(', ');
    await page.waitForSelector(ready);
    await expect.poll(() => this.seen(page), { timeout: 40_000, message }).toEqual(this.shown());
    await expect.poll(() => this.seenPlace(page), { timeout: 5000, message }).toBe(this.place());
  }

  #pick = <Item>(list: readonly Item[]): Item => list[Math.floor(this.#random() * list.length)]!;

  /** The records in view. */
  #order(): number[] {
    const { cells, held, back, view } = this.#sheet;
    // A record at which he is counts as it was when he came: in the view Open, one just set to
    // Done stays until he goes to another.
    const lines = cells.map((line, y) => ({ y, line: held.get(y) ?? line }));
    const found = lines.filter(({ line }) => views[view]!.has?.(line) ?? true);
    const sorted = found.toSorted((a, b) => views[view]!.compare?.(a.line, b.line) ?? 0);
    // What an undo changed is added at the end when the view wouldn't have it. The test with
    // includes compares the objects themselves, so found must hold those of lines, not copies.
    return [...sorted, ...lines.filter((each) => back.has(each.y) && !found.includes(each))].map(({ y }) => y);
  }

  /** Those from one place to the other. */
  #between(start: Place, end: Place): number[] {
    const order = this.#order();
    // Positions in the view, not in the table, so that a selection covers what lies between on the
    // screen. Both ends must be in view: a -1 would cut out the wrong records.
    const ends = [order.indexOf(start.y), order.indexOf(end.y)];
    return order.slice(Math.min(...ends), Math.max(...ends) + 1);
  }

  /**
   * Within one record the held lines stay; on the way to another they go, all but those of the new
   * selection, and what was left is filtered and sorted as it is now. The rows are found before
   * the new places are set, while the view is still the one he sees.
   */
  #select(end: Place, start = end, isStill = end.y === this.#sheet.end.y): void {
    const { cells, held } = this.#sheet;
    const rows = this.#between(start, end).map((y) => [y, held.get(y) ?? cells[y]!] as const);
    Object.assign(this.#sheet, { start, end, held: new Map([...(isStill ? held : []), ...rows]) });
  }

  /**
   * Does the act to the model here and returns the keys that do the same in the application. An
   * empty array means that nothing is pressed.
   */
  #keys(act: string): string[] {
    const { start, end } = this.#sheet;
    // Counted as shown: a date such as 09/14/2026 has 10 characters, so it is still within the
    // limit of 11.
    const isFull = act === 'write' && written(this.#at(end), end.x).length > longest;
    switch (isFull ? 'clear' : act) {
      case 'write':
        return this.#write();
      case 'move': {
        const key = this.#pick(['ArrowUp', 'ArrowDown', 'ArrowLeft', 'ArrowRight', ...leaving]);
        this.#select(this.#next(key));
        return [key];
      }
      case 'select': {
        const key = this.#pick(['ArrowUp', 'ArrowDown', 'ArrowRight']);
        this.#select(this.#next(key), start);
        return [`Shift+${key}`];
      }
      case 'clear':
        this.#change(this.#range(), () => '');
        this.#sheet.start = end;
        return [this.#pick(['Delete', 'Backspace'])];
      case 'undo':
        return this.#step(this.#past, this.#future, 'Control+z');
      case 'redo':
        return this.#step(this.#future, this.#past, 'Control+Shift+z');
      case 'copy':
        this.#copy();
        return ['Control+c'];
      case 'cut':
        this.#copy();
        this.#change(this.#range(), () => '');
        this.#sheet.start = end;
        return ['Control+x'];
      case 'paste':
        return this.#paste();
      case 'look':
        return this.#look();
      case 'turn':
        return this.#turn(this.#sheets.find((sheet) => sheet !== this.#sheet)!);
      case 'details': {
        // What is pressed before the field has the focus is for nobody.
        this.#select(end, start, false);
        this.#change([{ y: end.y, x: 0 }], () => 'c');
        const name = '.record-panel h3 > [title="Name"]';
        return ['Shift+F10', 'Enter', 'x', 'Backspace', name, 'Control+a', 'Backspace', 'c', 'Escape'];
      }
      default:
        return this.#fill();
    }
  }

  /**
   * A word goes behind what the cell shows, with or without F2. But without F2, a date or a cell
   * with refused text is begun anew: where 4x waits, 12 makes 12, and after F2 it makes 4x12.
   */
  #write(): string[] {
    const { start, end: at } = this.#sheet;
    const kind = fields[names[at.x]!];
    const word = this.#pick(words[kind]);
    const isChanged = this.#random() < 0.2;
    const before = written(this.#at(at), at.x);
    const refused = this.#refusedAt(at);
    const isAnew = !isChanged && (refused !== undefined || kind === 'date');
    const text = (isAnew ? '' : (refused ?? before)) + word;
    const key = this.#pick([...leaving, 'Enter', 'Enter', 'Escape']);
    const range = this.#range();
    const isAlike = range.every(({ x }) => fields[names[x]!] === kind);
    const keys = [...(isChanged ? ['F2'] : []), ...word];
    if (kind === 'choice') {
      const option = options.find((option) => option.toLowerCase().includes(word));
      if (key === 'Escape' || (key.endsWith('Enter') && !option)) return [...keys, 'Escape'];
      if (option && isAlike) {
        this.#change(range, () => option);
        this.#sheet.start = at;
      }
      this.#select(this.#next(key));
      // The first one picks.
      return [...keys, ...(key.endsWith('Enter') ? ['Enter'] : []), key];
    }
    this.#sheet.refused.delete(`${at.y} ${at.x}`);
    if (key === 'Escape') return [...keys, key];
    const value = read(text, at.x, range.length === 1);
    if (text === before) this.#sheet.start = at;
    else if (isAlike && value !== undefined) {
      this.#change(range, () => value);
      this.#sheet.start = at;
    } else {
      // This happens to a good value, too, when the selection mixes kinds of fields. The value
      // beside the text tells #refusedAt later whether the cell still holds what it holds now.
      this.#sheet.refused.set(`${at.y} ${at.x}`, { text, value: this.#at(at) });
      this.#sheet.start = start;
    }
    this.#select(this.#next(key));
    return [...keys, key];
  }

  #copy(): void {
    const { start, end, cells } = this.#sheet;
    const [left, right] = [Math.min(start.x, end.x), Math.max(start.x, end.x)];
    // Stored values are copied, so dates go as 2026-09-14 and refused texts don't go at all.
    this.#copied = { left, cells: this.#between(start, end).map((y) => cells[y]!.slice(left, right + 1)) };
  }

  #paste(): string[] {
    const [first] = this.#range();
    const { cells = [], left: from = 0 } = this.#copied ?? {};
    const order = this.#order();
    const top = order.indexOf(first!.y);
    // It would add records.
    if (!cells.length || top + cells.length > order.length) return [];
    const places = cells.flatMap((line, y) => line.map((_, x) => ({ y: order[top + y]!, x: first!.x + x })));
    const valueAt = ({ y, x }: Place) =>
      converted(cells[order.indexOf(y) - top]![x - first!.x]!, from + x - first!.x, x);
    // All or nothing: one value that a field can't take, or a column past State, and no cell
    // changes. The key is still pressed, so the application has to refuse it too.
    if (places.every((place) => place.x < names.length && valueAt(place) !== undefined))
      this.#change(places, (place) => valueAt(place)!);
    return ['Control+v'];
  }

  #fill(): string[] {
    const range = this.#range();
    const [first] = range;
    const isDown = this.#random() < 0.5;
    // Down takes the value of the first record in the same column; right takes that of the first
    // column in the same record, converted.
    const valueAt = ({ y, x }: Place) =>
      isDown ? this.#at({ y: first!.y, x }) : converted(this.#at({ y, x: first!.x }), first!.x, x);
    if (range.every((place) => valueAt(place) !== undefined)) this.#change(range, (place) => valueAt(place)!);
    return [isDown ? 'Control+d' : 'Control+r'];
  }

  /** Another look at the table, if it shows anything, and the first cell there. */
  #look(): string[] {
    const { view, held, back } = this.#sheet;
    const name = this.#pick(Object.keys(views));
    if (name === view) return [];
    // Must come before #order, which reads the view and what is held. If nothing is found, all
    // three are put back.
    Object.assign(this.#sheet, { view: name, held: new Map(), back: new Set() });
    const [y] = this.#order();
    if (y === undefined) {
      Object.assign(this.#sheet, { view, held, back });
      return [];
    }
    return [`.project-saved-tab button:has-text("${name}")`, ...this.#press(y)];
  }

  #press(y: number): string[] {
    this.#select({ y, x: 0 });
    return [`.project-grid-wrap[data-table="${this.#sheet.name}"] td[data-row="r${y + 1}"]`, 'Escape'];
  }

  #turn(sheet: Sheet): string[] {
    const before = this.#sheet;
    // The open table is what #order reads, so this one is opened before it is known whether it
    // shows anything, and the old one is put back if not.
    this.#sheet = sheet;
    Object.assign(sheet, { held: new Map(), back: new Set() });
    const [y] = this.#order();
    if (y !== undefined) return [`.side-name:has-text("${sheet.name}")`, ...this.#press(y)];
    this.#sheet = before;
    return [];
  }

  #at = ({ y, x }: Place): string => this.#sheet.cells[y]![x]!;

  /** The text that waits in a cell, unless its value has changed since. */
  #refusedAt(at: Place): string | undefined {
    const { refused } = this.#sheet;
    const key = `${at.y} ${at.x}`;
    const found = refused.get(key);
    // Deleted for good, not just passed over: when a 4 with 4x waiting becomes 12 and then 4
    // again, 4x must not come back. That is why #step asks for each waiting text at once.
    if (found && found.value !== this.#at(at)) refused.delete(key);
    return refused.get(key)?.text;
  }

  /** Row by row. */
  #range(): Place[] {
    const { start, end } = this.#sheet;
    const [left, right] = [Math.min(start.x, end.x), Math.max(start.x, end.x)];
    const across = names.map((_, x) => x).slice(left, right + 1);
    return this.#between(start, end).flatMap((y) => across.map((x) => ({ y, x })));
  }

  /**
   * The new values are worked out while the sheet still has its old cells, so #fill reads no cell
   * that it has just written.
   */
  #change(places: readonly Place[], value: (place: Place) => string): void {
    const { cells: before, refused } = this.#sheet;
    const next = before.map((line) => [...line]);
    for (const place of places) {
      next[place.y]![place.x] = value(place);
      refused.delete(`${place.y} ${place.x}`);
    }
    // Nobody wants to take back what has changed nothing.
    if (JSON.stringify(next) === JSON.stringify(before)) return;
    this.#past.push({ sheet: this.#sheet, cells: before });
    this.#future = [];
    this.#sheet.cells = next;
  }

  /**
   * Undo and redo are the same with the two lists exchanged: what is there now goes to one, and
   * the last of the other takes its place. With an empty list the key is pressed and must change
   * nothing.
   */
  #step(from: Step[], to: Step[], key: string): string[] {
    // Nobody takes back what he doesn't see.
    if (from.length && from.at(-1)!.sheet !== this.#sheet) return [];
    const next = from.pop();
    if (!next) return [key];
    const before = this.#sheet.cells;
    to.push({ sheet: this.#sheet, cells: before });
    this.#sheet.cells = next.cells;
    this.#sheet.back.add(next.cells.findIndex((line, y) => String(line) !== String(before[y])));
    for (const key of [...this.#sheet.refused.keys()]) {
      const [y, x] = key.split(' ').map(Number) as [number, number];
      this.#refusedAt({ y, x });
    }
    return [key];
  }

  /** Where a key leads to. */
  #next(key: string): Place {
    const order = this.#order();
    const [bottom, end] = [order.length - 1, names.length - 1];
    let { x } = this.#sheet.end;
    let y = order.indexOf(this.#sheet.end.y);
    // Tab wraps: from State of r1 to Name of r2. In the last record it leads to that record's own
    // Name, since y is held to the bottom in the end.
    if (key === 'Tab') [y, x] = x < end ? [y, x + 1] : [y + 1, 0];
    else if (key === 'Shift+Tab') [y, x] = x > 0 ? [y, x - 1] : [y - 1, end];
    else if (/^(ArrowDown|Enter)$/.test(key)) y++;
    else if (/^(ArrowUp|Shift\+Enter)$/.test(key)) y--;
    else x += key === 'ArrowLeft' ? -1 : 1;
    return { y: order[Math.min(Math.max(y, 0), bottom)]!, x: Math.min(Math.max(x, 0), end) };
  }
}

const leaving = ['Enter', 'Tab', 'Shift+Enter', 'Shift+Tab'];

/** "2026-09-14" as Americans write it. */
const written = (value: string, x: number): string =>
  names[x] === 'Due' ? value.replace(/^(\d+)-(\d+)-(\d+)$/, '$2/$3/$1') : value;

/** What a cell of this field holds after this was typed; nothing if it can't. */
function read(text: string, x: number, isExact = false): string | undefined {
  const typed = text.trim();
  switch (names[x]) {
    case 'Takes':
      // Typed .5 becomes 0.5, 4x gives undefined, and an empty text stays empty instead of turning
      // into 0.
      return typed === '' || Number.isFinite(Number(typed)) ? typed && String(Number(typed)) : undefined;
    case 'Due': {
      const [, month = '', day = '', year = ''] = /^(\d\d?)\/(\d\d?)\/(\d\d|\d{4})$/.exec(typed) ?? [];
      // Typed 9/14/26 becomes 2026-09-14: 26 is filled up from the left with 20, the month with 0.
      // What doesn't match the pattern with slashes goes on as typed.
      const date = year && `${year.padStart(4, '20')}-${month.padStart(2, '0')}-${day.padStart(2, '0')}`;
      return asDate(date || typed);
    }
    case 'State':
      return typed === '' || options.includes(typed) ? typed : undefined;
    default:
      return isExact ? text : typed;
  }
}

/**
 * Of what the words above can make, 2026-02-30 is the one that has the form of a date and is no
 * day, so it is named here instead of asking a calendar.
 */
const asDate = (text: string): string | undefined =>
  text === '' || (/^\d{4}-\d\d-\d\d$/.test(text) && text !== '2026-02-30') ? text : undefined;

/** A value that is copied into another field. */
function converted(value: string, from: number, to: number): string | undefined {
  const [a, b] = [from, to].map((x) => fields[names[x]!]);
  if (a === b) return value;
  // Stricter than typing: a copied date must be written as 2026-09-14; with slashes it is refused.
  return b === 'date' ? asDate(value.trim()) : read(value, to);
}
