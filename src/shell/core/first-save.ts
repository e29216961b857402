// The first save of a local board to the online service. Each step is noted on disk before it is taken, so that a save
// that was interrupted anywhere goes on where it was: nothing is lost, and no board is made twice.

import { createHash, randomUUID } from 'node:crypto';
import { mkdir, rm } from 'node:fs/promises';
import { join } from 'node:path';
import type { BoardLoad, SaveChoice, Saved } from '../../boards/board-files.ts';
import { type BoardText, readBoard } from '../../boards/core/board-text.ts';
import type { BoardSaver } from '../../boards/core/saving.ts';
import type { Api } from '../../cloud/core/api.ts';
import { ask } from '../../cloud/core/ask.ts';
import { accountRoutes, boardRoutes, liveRoutes } from '../../cloud/routes.ts';
import { readIfThere, replaceFile } from '../../core/json-file.ts';
import type { Scene } from '../../model/scene.ts';
import { cloudTableCopy } from '../../tables/changes/cloud-copy.ts';
import { validateLocalTables } from '../../tables/changes/local-tables.ts';
import type { StoredTable, Transaction } from '../../tables/changes/requests.ts';
import { tableRoutes } from '../../tables/routes.ts';

export type FirstSaveOptions = {
  directory: string;
  api: Api;
  saveLocal: BoardSaver['saveInBackground'];
  /** Makes a new team board live with a scene; again after a failure, as often as need be. */
  initialize(board: string, scene: Scene): Promise<void>;
  /** Puts it in the place of the board on the canvas. */
  take(board: string): Promise<BoardLoad>;
};

/** How far a save has come. */
type Job = {
  accountId: string;
  name: string;
  sceneHash: string;
  operationId: string;
  /** The service was asked for a board, and hasn't answered yet. */
  creating: boolean;
  boardId?: string;
  tables?: Transaction;
  /** The team board has taken the place of the local one. What is saved from a copy of that later is another board. */
  ended: boolean;
};

/** In milliseconds. */
const patience = 10_000;

export function cloudBoardSaver({ directory, api, saveLocal, initialize, take }: FirstSaveOptions) {
  return async (text: BoardText, { name, accountId }: SaveChoice): Promise<Saved> => {
    // The window waits, and nobody can call it off: a line that is silent by now is no way to save a board.
    const signal = AbortSignal.timeout(patience);
    const { user, canCreateBoards } = await ask(api, accountRoutes.me, {}, { signal });
    if (!canCreateBoards || user.id !== accountId)
      throw new Error('Your account changed or cannot create cloud boards. Save locally or sign in again.');
    const scene = readBoard(text) as Scene;
    const tables = tablesOf(scene, accountId);
    if (tables.length && !(await ask(api, tableRoutes.feature, {})).enabled)
      throw new Error('Organize cloud storage is unavailable for this account. Save this board on this device.');

    await mkdir(directory, { recursive: true });
    const file = join(directory, hash(`${accountId}:${scene.colorLibraryId}`));
    const keep = (job: Job): Promise<void> => replaceFile(`${file}.json`, JSON.stringify(job));
    let job = await readJob(`${file}.json`);
    // However the user looks at it by now, it is the same board.
    const { camera: _, ...lasting } = scene;
    const sceneHash = hash(JSON.stringify(lasting));
    if (job?.sceneHash !== sceneHash) await saveLocal(`${file}.pelliton`, text.slice());
    const isFirst = !job;
    job = { operationId: randomUUID(), sceneHash, ...job, accountId, name, creating: true, ended: false };
    await keep(job);
    // The service knows the operation: it answers the board that it has made, or another one if that was deleted since.
    const board = await create(name, job.operationId, () => isFirst && rm(`${file}.json`, { force: true }));
    if (board !== job.boardId) delete job.tables;
    if (job.sceneHash !== sceneHash && (job.tables || (await hasBegun(board))))
      throw new Error(
        'This board changed after its cloud save was interrupted. Save on this device to keep the latest edits, then check the cloud copy on Home.',
      );
    job = { ...job, sceneHash, creating: false, boardId: board };
    await keep(job);
    const { owner_id, access } = (await ask(api, boardRoutes.board, { board })).board;
    if (owner_id !== accountId || access !== 'owner')
      throw new Error('The saved cloud destination is no longer owned by this account. Your local copy is safe.');

    if (tables.length) {
      if (!job.tables) {
        job = { ...job, tables: await transaction(board, job.operationId, tables) };
        await keep(job);
      }
      await ask(api, tableRoutes.transaction, { board, body: job.tables! });
    }
    await initialize(board, scene);
    const opened = await take(board);
    // Everything is where it should be, whether or not this can be noted.
    await keep({ ...job, ended: true }).catch(console.error);
    return { name: job.name, cloud: true, opened };
  };

  async function hasBegun(board: string): Promise<boolean> {
    const state = await ask(api, liveRoutes.live, { board, query: {} });
    return !('initialized' in state) || state.initialized;
  }

  async function create(name: string, operationId: string, refused: () => unknown): Promise<string> {
    try {
      const body = { name, visibility: 'private', operationId } as const;
      return (await ask(api, boardRoutes.createBoard, { body })).board.id;
    } catch (error) {
      const { status, message } = error as Error & { status?: number };
      if (status && status < 500) await refused();
      throw new Error(
        `${message} Your local board is safe. If the request reached the cloud, check Home before saving another copy.`,
        { cause: error },
      );
    }
  }

  async function transaction(board: string, operationId: string, tables: StoredTable[]): Promise<Transaction> {
    const found = await ask(api, tableRoutes.catalog, { board, query: {} });
    const { revision } = found.migrationRequired ? await ask(api, tableRoutes.open, { board }) : found;
    const operations = tables.map((table) => ({ tableId: table.id, revision: -1, table }));
    return { operationId, catalogRevision: revision, operations };
  }
}

const tablesOf = ({ localTables }: Scene, accountId: string): StoredTable[] =>
  localTables ? validateLocalTables(localTables).tables.map(({ table }) => cloudTableCopy(table, accountId)) : [];

/** One that is still to be finished. Earlier versions didn't note the end: better a board twice than not at all. */
async function readJob(file: string): Promise<Job | undefined> {
  const text = String((await readIfThere(file)) ?? '');
  const job: Job | undefined = text && JSON.parse(text);
  return job?.ended === false ? job : undefined;
}

const hash = (value: string | Uint8Array): string => createHash('sha256').update(value).digest('hex');
