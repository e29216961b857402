// A copy of a live board on this computer, for when the online service can't be reached. It is written whole once the
// board has opened; what comes afterwards is added line by line, so that keeping it costs what changes.

import { appendFile, mkdir, open, readdir, readFile, rm, stat } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { metadata, replaceFile } from '../../core/json-file.ts';
import { apply, type Change, type Shared, shared } from '../../model/changes.ts';
import { repairDrawingScene } from '../../model/drawing-repair.ts';
import { joined, jsonPieces } from '../../model/json-pieces.ts';
import { fields, isList, readJson } from '../../model/reading.ts';
import type { Scene } from '../../model/scene.ts';
import { sharedAfter } from '../../model/shared.ts';
import { isMedium } from '../live.ts';
import type { BoardMedium } from '../routes.ts';
import { accountFolder, hasSize } from './team-files.ts';

export type CopiedMedium = BoardMedium & { path: string };
type Whole = {
  accountId: string;
  boardId: string;
  name: string;
  /** The account owns the board. */
  isOwn?: boolean;
  data: { revision: number; scene: Shared };
  assets: CopiedMedium[];
};
/** What was new since the line before, or since the whole copy. */
type Line = { since: number; revision: number; changes: readonly Change[]; assets: CopiedMedium[] };

export type BoardCopy = { name: string; isOwn: boolean; revision: number; scene: Shared; assets: CopiedMedium[] };

/** Beyond that, writing the board whole takes less room. */
const mostChanges = 20_000;

const ending = '.complete.json';
const fileOf = (cache: string, account: string, board: string): string =>
  join(accountFolder(cache, account), board + ending);
const linesOf = (file: string): string => `${file}.since`;

export class LiveCopy {
  readonly #file: string;
  readonly #of: Pick<Whole, 'accountId' | 'boardId' | 'name' | 'isOwn'>;
  /** Up to where the copy on the disk tells of the board. */
  #revision = 0;
  #known = new Set<string>();
  #changes = 0;
  #work: Promise<unknown> = Promise.resolve();

  constructor(cache: string, of: Pick<Whole, 'accountId' | 'boardId' | 'name' | 'isOwn'>) {
    this.#file = fileOf(cache, of.accountId, of.boardId);
    this.#of = of;
  }

  /** The next copy is written whole, also if the board hasn't changed. */
  forget(): void {
    this.#revision = 0;
  }

  /** `changes` lead from the last board that was kept to this one; without them it is written whole. */
  keep(board: Shared, revision: number, files: CopiedMedium[], changes?: readonly Change[]): Promise<void> {
    const since = this.#revision;
    if (since === revision) return Promise.resolve();
    this.#changes = changes && since ? this.#changes + changes.length : 0;
    const isLine = changes && since && this.#changes < mostChanges;
    const assets = isLine ? files.filter(({ id }) => !this.#known.has(id)) : files;
    this.#revision = revision;
    if (!isLine) this.#changes = 0;
    this.#known = new Set(files.map(({ id }) => id));
    const kept = this.#work.then(async () => {
      await mkdir(dirname(this.#file), { recursive: true });
      if (isLine) {
        const line: Line = { since, revision, changes, assets };
        return appendFile(linesOf(this.#file), `${JSON.stringify(line)}\n`);
      }
      const whole: Whole = { ...this.#of, data: { revision, scene: board }, assets };
      // In pieces, between which others have their turn.
      await replaceFile(this.#file, joined(jsonPieces(whole)));
      // Lines of an older copy begin elsewhere, and would be passed over.
      return rm(linesOf(this.#file), { force: true });
    });
    this.#work = kept.catch(() => (this.#revision = 0));
    return kept;
  }
}

/** The boards of which there is a copy, the one opened last first. */
export async function copiedBoards(cache: string, account: string): Promise<{ id: string; name: string }[]> {
  const folder = accountFolder(cache, account);
  const names = (await readdir(folder).catch(() => [])).filter((name) => name.endsWith(ending));
  const found = names.map(async (file) => {
    const path = join(folder, file);
    const [of] = (await startOf(path)).split(',"data":');
    const { name } = fields(readJson(`${of}}`)) as Partial<Whole>;
    return { id: file.slice(0, -ending.length), name: name ?? 'Board', at: (await stat(path)).mtimeMs };
  });
  return (await Promise.all(found)).sort((a, b) => b.at - a.at);
}

/** The revision of the copy. Reading all of a large one takes longer than the service takes to answer. */
export async function copiedRevision(cache: string, account: string, board: string): Promise<string | undefined> {
  const file = fileOf(cache, account, board);
  const lines = await readFile(linesOf(file), 'utf8').catch(() => '');
  const last = [...lines.matchAll(/^\{"since":\d+,"revision":(\d+),/gm)].at(-1)?.[1];
  return last ?? /,"data":\{"revision":(\d+),/.exec(await startOf(file).catch(() => ''))?.[1];
}

/** What the copy is of stands before the board itself, which may be large. */
async function startOf(file: string): Promise<string> {
  const copy = await open(file);
  try {
    const { buffer, bytesRead } = await copy.read(Buffer.alloc(2048));
    return buffer.toString('utf8', 0, bytesRead);
  } finally {
    await copy.close();
  }
}

/** The copy of a board with those of its media that are here. */
export async function readLiveCopy(cache: string, account: string, board: string): Promise<BoardCopy | undefined> {
  const file = fileOf(cache, account, board);
  const whole = fields(await metadata(file)) as Partial<Whole>;
  if (whole.accountId !== account || whole.boardId !== board || !whole.data || !isList(whole.assets)) return undefined;
  const assets = new Map(whole.assets.map((medium) => [medium.id, medium]));
  let { revision } = whole.data;
  const changes: Change[] = [];
  const lines = await readFile(linesOf(file), 'utf8').catch(() => '');
  for (const text of lines.split('\n')) {
    const line = readJson(text) as Line | undefined;
    if (line?.since !== revision) continue;
    ({ revision } = line);
    changes.push(...line.changes);
    for (const medium of line.assets) assets.set(medium.id, medium);
  }
  const scene = sharedAfter(apply(shared(repairDrawingScene(whole.data.scene) as unknown as Scene), changes));
  const named = new Set(scene.items.map(({ assetId }) => assetId));
  const here: CopiedMedium[] = [];
  for (const medium of assets.values())
    if (named.has(medium.id) && isMedium(medium) && (await hasSize(medium.path, medium.size))) here.push(medium);
  return { name: whole.name ?? 'Board', isOwn: !!whole.isOwn, revision, scene, assets: here };
}
