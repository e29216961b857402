// The tables' panel in the board's page, as openBoard() gives it. The tables are those of a local board: whatever is
// changed is stored in its scene, checked as a saved board is.
//
//   const tables = await openTables();
//   await tables.show(tableOf('Shots', { Name: 'text', Takes: 'number' }, ['Stair', 8], ['Bowl', 17]));
//   await tables.write('r1', 'Takes', '9');
//   expect((await tables.rows())[0]).toEqual({ Name: 'Stair', Takes: 9 });

import type { Locator, Page } from 'playwright-core';
import type { Scene } from '../src/model/scene.ts';
import type { LocalTables } from '../src/tables/changes/local-tables.ts';
import type { Table, Value } from '../src/tables/table.ts';
import { type BoardPage, openBoard, openUncheckedBoard } from './board.ts';

declare const tableState: typeof import('../src/tables/page/state/tables.ts');

export class TablesPage {
  readonly board: BoardPage;
  readonly page: Page;
  /** What else lies on the board that `show` puts on the page. */
  around: Partial<Scene> = {};

  constructor(board: BoardPage) {
    this.board = board;
    this.page = board.page;
  }

  /** Puts a board with these tables on the page, and opens the panel with the first. */
  async show(...tables: Table[]): Promise<void> {
    const id = `local-${crypto.randomUUID()}`;
    const entries = tables.map((table) => ({ table: { sections: [], savedViews: [], ...table }, revision: 0 }));
    const localTables = { version: 1, id, revision: 0, tables: entries, receipts: [], trash: {} };
    await this.board.show({ ...this.around, colorLibraryId: crypto.randomUUID(), localTables });
    // The tab comes with the title bar.
    await this.page.mouse.move(600, 1);
    await this.page.click('#organize-tab');
    await this.page.waitForFunction(() => !!tableState.state && !tableState.isBusy());
    await this.board.frame();
  }

  /** A shown cell, by the ids of its record and field. */
  cell = (row: string, column: string): Locator =>
    this.page.locator(`.project-table-panel td[data-row="${row}"][data-col="${column}"]`);

  /** Types into a cell as a user does. */
  async write(row: string, column: string, text: string): Promise<void> {
    await this.cell(row, column).click();
    await this.page.keyboard.press('Control+a');
    await this.page.keyboard.type(text);
    await this.page.keyboard.press('Enter');
    await this.saved();
  }

  /** Waits until every change is stored. */
  async saved(): Promise<void> {
    await this.page.waitForFunction(() => {
      const { saving, pending, error } = tableState.workspace!.status;
      if (error) throw new Error(error);
      return !saving && !pending;
    });
    await this.board.frame();
  }

  /** The tables as the board holds them. */
  async stored(): Promise<Table[]> {
    return ((await this.board.scene()).localTables as LocalTables).tables.map(({ table }) => table);
  }

  /** The stored values of a table's records, by the names of their fields. */
  async rows(at = 0): Promise<Record<string, Value>[]> {
    const { columns, rows } = (await this.stored())[at]!;
    const names = new Map(columns.map(({ id, name }) => [id, name]));
    return rows.map(({ values }) =>
      Object.fromEntries(Object.entries(values).map(([id, value]) => [names.get(id)!, value])),
    );
  }
}

const modules = { tableState: '../src/tables/page/state/tables.ts' };

/** One for a test file. `more` are modules to reach, by paths from this folder. */
export const openTables = async (more: Record<string, string> = {}): Promise<TablesPage> =>
  new TablesPage(await openBoard({ ...modules, ...more }));

/** For measuring. */
export const openUncheckedTables = async (more: Record<string, string> = {}): Promise<TablesPage> =>
  new TablesPage(await openUncheckedBoard({ ...modules, ...more }));
