// Team boards that aren't live: the service keeps each as one archive with a revision. An upload that was interrupted
// stays here, whole, until it has arrived or the user has a copy of it.

import { createHash, randomUUID } from 'node:crypto';
import { createWriteStream, existsSync, mkdirSync } from 'node:fs';
import { rename, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { pipeline } from 'node:stream/promises';
import { ARCHIVE_LIMITS, archiveExtension } from '../../boards/archive.ts';
import type { BoardLoad, Saved } from '../../boards/board-files.ts';
import { type BoardText, writeBoard } from '../../boards/core/board-text.ts';
import { archivePending, hashFile, preserveRecovery } from '../../boards/core/recovery.ts';
import { sentence } from '../../bridge/bridge.ts';
import { metadata, writeMetadata } from '../../core/json-file.ts';
import { within } from '../../core/within.ts';
import { publicAssets } from '../../media/core/assets.ts';
import { fields, isText } from '../../model/reading.ts';
import { jsonText } from '../../platform/json-text.ts';
import { type Access, boardRoutes } from '../routes.ts';
import type { Api } from './api.ts';
import { ask, askBytes } from './ask.ts';
import { requireBoardId } from './team-files.ts';
import { uploadFile } from './upload-file.ts';
import { steadyFile } from './whole-file.ts';

/** What the user is asked when there is an interrupted upload, or no way to the service. */
export type RecoveryQuestion = {
  name: string;
  offline: boolean;
  /** The service answers, but has the board no more. */
  isLost?: boolean;
  canResume: boolean;
  /** The copy is that of a live board: with all its media, or without some. */
  completeCache?: boolean;
  /** There is no copy: the user can only go on waiting, or stay where he is. */
  hasNone?: boolean;
};
export type RecoveryChoice = 'local' | 'recover' | 'server' | 'cancel';

export type CloudBoard = { id: string; name: string; access: Access; revision: number; target: string };
/** A board for the canvas; `path` is the copy that was opened in place of a team board. */
export type OpenedBoard = { load: BoardLoad; path?: string };
export type OpenedArchive = OpenedBoard & { text: BoardText };

export type CloudScenesOptions = {
  /** The profile's folder of team boards. */
  directory: string;
  api: Api;
  /** Both check the board. */
  saveArchive(path: string, scene: BoardText): Promise<unknown>;
  openArchive(path: string): Promise<BoardText>;
  /** `signal` takes the question back, which counts as a cancel. */
  chooseRecovery?(question: RecoveryQuestion, signal?: AbortSignal): Promise<RecoveryChoice>;
};

type Pending = { boardId?: string; name?: string; baseRevision?: number; sceneHash?: string };

const emptyScene = () =>
  writeBoard({ version: 1, items: [], annotations: [], groups: [], layers: [], camera: { x: 0, y: 0, z: 1 } });

export const mayEdit = (access: Access): boolean => access === 'owner' || access === 'editor';

export class CloudScenes {
  readonly options: CloudScenesOptions;
  current: CloudBoard | undefined;

  constructor(options: CloudScenesOptions) {
    this.options = options;
    mkdirSync(options.directory, { recursive: true });
  }

  target = (id: string): string => join(this.options.directory, id + archiveExtension);
  pending = (id: string): string => `${this.target(id)}.pending`;

  leave(): void {
    this.current = undefined;
  }

  /** Answers nothing when the user cancels. */
  async open(id: string): Promise<OpenedArchive | null> {
    requireBoardId(id);
    const { api, openArchive } = this.options;
    const pending = this.pending(id);
    const known = fields(await metadata(`${pending}.json`)) as Pending;
    const target = this.target(id);
    const download = `${target}.${randomUUID()}.download`;
    let isDownloaded = false;
    try {
      const { board } = await ask(api, boardRoutes.board, { board: id });
      const answer = await askBytes(api, boardRoutes.scene, { board: id });
      const revision = readRevision(answer);
      const isSaved = answer.status !== 204;
      let first: Response | undefined = answer;
      const rest = steadyFile(async (options) => {
        const next = first ?? (await askBytes(api, boardRoutes.scene, { board: id }, options));
        first = undefined;
        if (readRevision(next) !== revision)
          throw Object.assign(new Error('This board was saved meanwhile. Open it again.'), { status: 409 });
        return next;
      });
      if (isSaved) await receive(answer, rest, download);
      isDownloaded = true;
      const current = { id, name: board.name, access: board.access, revision, target };
      const opened = async (source: string | undefined, recovery?: BoardLoad['recovery']): Promise<OpenedArchive> => {
        const scene = source ? await openArchive(source) : emptyScene();
        if (source === download) await rename(download, target);
        this.current = current;
        return {
          text: scene,
          load: {
            ...load(scene, board.name),
            cloud: true,
            boardId: id,
            access: board.access,
            ...(recovery && { recovery }),
          },
        };
      };
      const source = isSaved ? download : undefined;
      if (!existsSync(pending)) return await opened(source);

      const backup = await this.preserve(id, known.name);
      const [online, ours] = [isSaved ? await hashFile(download) : '', await hashFile(pending)];
      if (online === ours) {
        // It had arrived, and only the answer was lost.
        const result = await opened(source, 'completed');
        archivePending(pending, backup);
        return result;
      }
      const isBase =
        (known.boardId === id && known.baseRevision === revision) ||
        (isSaved && existsSync(target) && (await hashFile(target)) === online);
      const canResume = mayEdit(board.access) && isBase;
      const choice = await this.choose({ name: board.name, offline: false, canResume });
      if (choice === 'local') return await this.openCopy(id, backup, board.name);
      if (choice === 'recover') {
        if (!canResume)
          throw new Error(
            'A different version is saved online. Open the recovery as a local copy to keep both versions.',
          );
        const result = await opened(pending, 'resume');
        await writeMetadata(`${pending}.json`, { ...known, boardId: id, baseRevision: revision, recoveredAt: time() });
        return result;
      }
      if (choice !== 'server') return null;
      const result = await opened(source, 'server');
      archivePending(pending, backup);
      return result;
    } catch (error) {
      if (isDownloaded || !existsSync(pending)) throw error;
      const name = known.name ?? 'Board';
      const backup = await this.preserve(id, name);
      const choice = await this.choose({ name, offline: true, canResume: false });
      return choice === 'local' ? await this.openCopy(id, backup, name) : null;
    } finally {
      await rm(download, { force: true });
    }
  }

  /** Keeps the interrupted upload as a recovery copy, and answers its path. */
  preserve = (id: string, name = 'Board'): Promise<string> =>
    preserveRecovery(this.pending(id), join(this.options.directory, 'Recovered boards'), name);

  /** A copy of its own: nothing that is done to it reaches the team board. */
  async openCopy(id: string, copy: string, name: string): Promise<OpenedArchive> {
    const scene = await this.options.openArchive(copy);
    archivePending(this.pending(id), copy);
    this.leave();
    return {
      text: scene,
      load: { ...load(scene, `${name} (recovered)`), cloud: false, recovery: 'local' },
      path: copy,
    };
  }

  choose = async (question: RecoveryQuestion, signal?: AbortSignal): Promise<RecoveryChoice> =>
    (await this.options.chooseRecovery?.(question, signal)) ?? 'local';

  /** Sends the board as a whole. The same board isn't packed again after a failure. */
  async save(scene: BoardText): Promise<Saved> {
    const { current } = this;
    if (!current) throw new Error('No team board is open.');
    if (!mayEdit(current.access)) throw new Error('This board is view-only. Use Save as to keep a local copy.');
    const { id, name, revision, target } = current;
    const pending = this.pending(id);
    const about = `${pending}.json`;
    const sceneHash = createHash('sha256').update(scene).digest('hex');
    let known = fields(await metadata(about)) as Pending;
    if (!existsSync(pending) || known.sceneHash !== sceneHash || known.baseRevision !== revision) {
      await this.options.saveArchive(pending, scene);
      known = { boardId: id, name, baseRevision: revision, sceneHash, startedAt: time() } as Pending;
      await writeMetadata(about, known);
    }
    try {
      const done = await uploadFile(this.options.api, pending, { kind: 'scene', target: id, revision });
      current.revision = Number(done['revision']);
    } catch (error) {
      await writeMetadata(about, { ...known, lastError: sentence(error), lastAttempt: time() });
      throw error;
    }
    await rename(pending, target);
    await rm(about, { force: true });
    return { name, cloud: true };
  }
}

const time = (): string => new Date().toISOString();

const load = (scene: BoardText, name: string) => ({
  scene: jsonText<BoardLoad['scene']>(scene),
  assets: publicAssets(),
  name,
});

function readRevision({ headers }: Response): number {
  const text = headers.get('X-Scene-Revision');
  const revision = isText(text) && text ? Number(text) : -1;
  if (!Number.isSafeInteger(revision) || revision < 0)
    throw new Error('The saved board revision could not be verified.');
  return revision;
}

async function receive({ headers }: Response, bytes: AsyncIterable<Uint8Array>, path: string): Promise<void> {
  if (Number(headers.get('Content-Length')) > ARCHIVE_LIMITS.archive)
    throw new Error('This board is too large to open safely. Your local recovery is preserved.');
  const whole = within(bytes, ARCHIVE_LIMITS.archive, 'This board is too large to open safely.');
  await pipeline(whole, createWriteStream(path, { flags: 'wx' }));
}
