// Somebody at a table who knows what a spreadsheet does: presses keys at random, and keeps what each cell must hold by then.
//
//   const sheet = new Spreadsheet(random, rows);
//   await sheet.press(page, 60);  // the next thing that people do, with so many milliseconds between the keys
//   expect(await sheet.seen(page)).toEqual(sheet.shown());

import type { Page } from 'playwright-core';
import type { Table } from '../src/tables/table.ts';
import { tableOf } from './example-table.ts';

const fields = { Name: 'text', Note: 'text', Takes: 'number', Due: 'date' } as const;
/** Longer texts are emptied, before numbers lose their last digits. */
const longest = 11;
const names = Object.keys(fields) as (keyof typeof fields)[];
type Cells = readonly (readonly string[])[];
type Place = { readonly y: number; readonly x: number };

const words = {
  text: ['ab', 'c', '12" d', ' e', 'f, g', '7'],
  number: ['4', '12', '.5', 'x'],
  date: ['9/14/26', '1/2/2026', '2026-10-03', '2/30/26'],
};

export class Spreadsheet {
  readonly #random: () => number;
  #cells: Cells;
  #start: Place = { y: 0, x: 0 };
  #end: Place = { y: 0, x: 0 };
  #past: Cells[] = [];
  #future: Cells[] = [];
  #copied: { readonly cells: Cells; readonly left: number } | undefined;
  /** What cells could not take, by their places, and what they held then. */
  #refused = new Map<string, { readonly text: string; readonly value: string }>();
  /** What was pressed, to be read when something differs. */
  readonly log: string[] = [];

  constructor(random: () => number, cells: Cells) {
    this.#random = random;
    this.#cells = cells;
  }

  table(): Table {
    const values = this.#cells.map((line) =>
      line.map((cell, x) => (cell && names[x] === 'Takes' ? Number(cell) : cell)),
    );
    const table = tableOf('Shots', { ...fields, Takes: { type: 'number', separator: false } }, ...values);
    for (const row of table.rows) row.primaryCell = { mode: 'text' };
    return table;
  }

  /** The cells as American eyes see them. */
  shown(): string[][] {
    return this.#cells.map((line, y) => line.map((cell, x) => this.#refusedAt({ y, x }) ?? written(cell, x)));
  }

  seen = (page: Page): Promise<string[][]> =>
    page.evaluate(
      (names) =>
        [...document.querySelectorAll('.project-record')].map((line) =>
          names.map((name) => {
            const cell = line.querySelector(`[data-col="${name}"]`)!;
            const field = cell.querySelector<HTMLInputElement>('.project-cell-input');
            return field?.value ?? (cell.querySelector('.project-name') ?? cell).textContent;
          }),
        ),
      names as string[],
    );

  async press(page: Page, gap: number): Promise<void> {
    const keys = this.#next();
    this.log.push(keys.join(' '));
    for (const key of keys) {
      await page.keyboard.press(key);
      await new Promise((done) => setTimeout(done, gap));
    }
  }

  #pick = <Item>(list: readonly Item[]): Item => list[Math.floor(this.#random() * list.length)]!;

  #next(): string[] {
    const act = this.#pick([
      ...['write', 'write', 'write', 'write', 'move', 'move', 'select', 'clear', 'clear'],
      ...['undo', 'undo', 'redo', 'copy', 'cut', 'paste', 'paste', 'fill'],
    ]);
    const isFull = act === 'write' && written(this.#at(this.#end), this.#end.x).length > longest;
    switch (isFull ? 'clear' : act) {
      case 'write':
        return this.#write();
      case 'move': {
        const key = this.#pick(['ArrowUp', 'ArrowDown', 'ArrowLeft', 'ArrowRight', ...leaving]);
        this.#leave(key);
        return [key];
      }
      case 'select': {
        const key = this.#pick(['ArrowUp', 'ArrowDown', 'ArrowRight']);
        const start = this.#start;
        this.#leave(key);
        this.#start = start;
        return [`Shift+${key}`];
      }
      case 'clear':
        this.#change(this.#range(), () => '');
        this.#start = this.#end;
        return [this.#pick(['Delete', 'Backspace'])];
      case 'undo':
        this.#step(this.#past, this.#future);
        return ['Control+z'];
      case 'redo':
        this.#step(this.#future, this.#past);
        return ['Control+Shift+z'];
      case 'copy':
        this.#copy();
        return ['Control+c'];
      case 'cut':
        this.#copy();
        this.#change(this.#range(), () => '');
        this.#start = this.#end;
        return ['Control+x'];
      case 'paste':
        return this.#paste();
      default:
        return this.#fill();
    }
  }

  #write(): string[] {
    const at = this.#end;
    const kind = fields[names[at.x]!];
    const word = this.#pick(words[kind]);
    const isChanged = this.#random() < 0.2;
    const before = written(this.#at(at), at.x);
    const refused = this.#refusedAt(at);
    const isAnew = !isChanged && (refused !== undefined || kind === 'date');
    const text = (isAnew ? '' : (refused ?? before)) + word;
    const key = this.#pick([...leaving, 'Enter', 'Enter', 'Escape']);
    const keys = [...(isChanged ? ['F2'] : []), ...word, key];
    this.#refused.delete(`${at.y} ${at.x}`);
    if (key === 'Escape') return keys;
    const range = this.#range();
    const isAlike = range.every(({ x }) => fields[names[x]!] === kind);
    const value = read(text, at.x, range.length === 1);
    if (text === before) this.#start = at;
    else if (isAlike && value !== undefined) this.#change(range, () => value);
    else this.#refused.set(`${at.y} ${at.x}`, { text, value: this.#at(at) });
    this.#leave(key);
    return keys;
  }

  #copy(): void {
    const { top, bottom, left, right } = this.#bounds();
    this.#copied = { left, cells: this.#cells.slice(top, bottom + 1).map((line) => line.slice(left, right + 1)) };
  }

  #paste(): string[] {
    const { top, left } = this.#bounds();
    const { cells = [], left: from = 0 } = this.#copied ?? {};
    // It would add records.
    if (!cells.length || top + cells.length > this.#cells.length) return [];
    const places = cells.flatMap((line, y) => line.map((_, x) => ({ y: top + y, x: left + x })));
    const valueAt = ({ y, x }: Place) => converted(cells[y - top]![x - left]!, from + x - left, x);
    if (places.every((place) => place.x < names.length && valueAt(place) !== undefined))
      this.#change(places, (place) => valueAt(place)!);
    return ['Control+v'];
  }

  #fill(): string[] {
    const { top, left } = this.#bounds();
    const isDown = this.#random() < 0.5;
    const valueAt = ({ y, x }: Place) =>
      isDown ? this.#at({ y: top, x }) : converted(this.#at({ y, x: left }), left, x);
    const range = this.#range();
    if (range.every((place) => valueAt(place) !== undefined)) this.#change(range, (place) => valueAt(place)!);
    return [isDown ? 'Control+d' : 'Control+r'];
  }

  #at = ({ y, x }: Place): string => this.#cells[y]![x]!;

  /** The text that waits in a cell, unless its value has changed since. */
  #refusedAt(at: Place): string | undefined {
    const key = `${at.y} ${at.x}`;
    const found = this.#refused.get(key);
    if (found && found.value !== this.#at(at)) this.#refused.delete(key);
    return this.#refused.get(key)?.text;
  }

  #bounds() {
    const [a, b] = [this.#start, this.#end];
    return {
      ...{ top: Math.min(a.y, b.y), bottom: Math.max(a.y, b.y) },
      ...{ left: Math.min(a.x, b.x), right: Math.max(a.x, b.x) },
    };
  }

  #range(): Place[] {
    const { top, bottom, left, right } = this.#bounds();
    return this.#cells.flatMap((line, y) =>
      y < top || y > bottom ? [] : line.flatMap((_, x) => (x < left || x > right ? [] : [{ y, x }])),
    );
  }

  #change(places: readonly Place[], value: (place: Place) => string): void {
    const before = this.#cells;
    const next = before.map((line) => [...line]);
    for (const place of places) {
      next[place.y]![place.x] = value(place);
      this.#refused.delete(`${place.y} ${place.x}`);
    }
    // Nobody wants to take back what has changed nothing.
    if (JSON.stringify(next) === JSON.stringify(before)) return;
    this.#past.push(before);
    this.#future = [];
    this.#cells = next;
  }

  #step(from: Cells[], to: Cells[]): void {
    const next = from.pop();
    if (!next) return;
    to.push(this.#cells);
    this.#cells = next;
    for (const key of [...this.#refused.keys()]) {
      const [y, x] = key.split(' ').map(Number) as [number, number];
      this.#refusedAt({ y, x });
    }
  }

  #leave(key: string): void {
    const [bottom, end] = [this.#cells.length - 1, names.length - 1];
    let { y, x } = this.#end;
    if (key === 'Tab') [y, x] = x < end ? [y, x + 1] : [y + 1, 0];
    else if (key === 'Shift+Tab') [y, x] = x > 0 ? [y, x - 1] : [y - 1, end];
    else if (/^(ArrowDown|Enter)$/.test(key)) y++;
    else if (/^(ArrowUp|Shift\+Enter)$/.test(key)) y--;
    else x += key === 'ArrowLeft' ? -1 : 1;
    this.#start = this.#end = { y: Math.min(Math.max(y, 0), bottom), x: Math.min(Math.max(x, 0), end) };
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
      return typed === '' || Number.isFinite(Number(typed)) ? typed && String(Number(typed)) : undefined;
    case 'Due': {
      const [, month = '', day = '', year = ''] = /^(\d\d?)\/(\d\d?)\/(\d\d|\d{4})$/.exec(typed) ?? [];
      const date = year && `${year.padStart(4, '20')}-${month.padStart(2, '0')}-${day.padStart(2, '0')}`;
      return asDate(date || typed);
    }
    default:
      return isExact ? text : typed;
  }
}

const asDate = (text: string): string | undefined =>
  text === '' || (/^\d{4}-\d\d-\d\d$/.test(text) && text !== '2026-02-30') ? text : undefined;

/** A value that is copied into another field. */
function converted(value: string, from: number, to: number): string | undefined {
  const [a, b] = [from, to].map((x) => fields[names[x]!]);
  if (a === b) return value;
  return b === 'date' ? asDate(value.trim()) : read(value, to);
}
