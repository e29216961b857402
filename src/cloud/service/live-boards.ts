// Boards that several people edit at once. A list of changes is never refused for coming late: what no longer fits
// is mended, and everybody on the board hears the new revision.

import type { Change } from '../../model/changes.ts';
import { isList, isText } from '../../model/reading.ts';
import { validateRecord } from '../../model/record-validation.ts';
import { collections, type Scene } from '../../model/scene.ts';
import { validateScene } from '../../model/scene-validation.ts';
import { Refusal } from '../../service/refusal.ts';
import { largestBody } from '../../service/request.ts';
import { on, type Subject } from '../../service/subject.ts';
import { type Access, type LiveAnswer, liveRoutes } from '../routes.ts';
import { accessOf } from './board-access.ts';
import { mediaOf } from './board-media.ts';
import { noteEdit } from './boards.ts';
import { editor, viewer } from './guards.ts';
import { liveStore, liveTables, tellOfLive } from './live-store.ts';

export const liveBoards: Subject = {
  name: 'live boards',
  tables: liveTables,

  handlers: (service) => {
    const { store, now } = service;
    const live = liveStore(service);
    /**
     * Boards whose number stands above all that was ever given, because somebody knew more than a restored folder. Once is
     * enough: whoever names a higher one again has made it up, and must not have everybody read the whole board.
     */
    const raised = new Set<string>();

    /** `known` is the revision that the caller has. Without `inPart` he reads all of a board that has moved on. */
    function answer(id: string, access: Access, known?: number, inPart = true): LiveAnswer {
      const found = live.find(id);
      if (!found) return { initialized: false, access };
      if (known === found.revision) return { unchanged: true, access };
      if (known !== undefined && known > found.revision && !raised.has(id)) {
        raised.add(id);
        live.raise(id);
        tellOfLive(service, id);
      }
      const { revision, board } = live.find(id)!;
      const news = known === undefined || !inPart ? undefined : live.since(id, known);
      const named = news?.media ?? new Set(board.items.map(({ assetId }) => assetId));
      const isLost = known !== undefined && !live.knows(id, known);
      const state = news ? { since: known!, changes: news.changes } : { scene: board };
      return {
        initialized: true,
        revision,
        access,
        ...state,
        ...mediaOf(store, id, named),
        ...(isLost && { isOlder: true }),
      };
    }

    /** For whoever opens the board: later answers never have the stills. */
    function opened(id: string, access: Access): LiveAnswer {
      const state = answer(id, access);
      if (!('scene' in state)) return state;
      const posters = live.posters(id);
      const items = state.scene.items.map((item) => ({
        ...(posters[item.id] && { thumbnail: posters[item.id]! }),
        ...item,
      }));
      return { ...state, scene: { ...state.scene, items } };
    }

    return [
      on(liveRoutes.live, viewer, ({ board, role, query: { since, revision = since } }) => {
        if (revision === undefined) return opened(board.id, accessOf(role));
        return answer(board.id, accessOf(role), readRevision(Number(revision)), since !== undefined);
      }),

      on(liveRoutes.goLive, editor, async ({ account, board, role, body }) => {
        const { scene, archiveRevision } = await body(largestBody);
        const valid = live.find(board.id) ? undefined : await sound(() => validateRecords(validateScene(scene)));
        // Of two who open an archive at once, the first makes it live.
        if (valid && !live.find(board.id)) {
          if (archiveRevision !== board.archive_revision)
            throw new Refusal(409, 'Somebody else has saved this board meanwhile. Open it again to see their changes.');
          live.begin(board.id, valid);
          noteEdit(store, board.id, account.id, now());
          tellOfLive(service, board.id);
        }
        return opened(board.id, accessOf(role));
      }),

      on(liveRoutes.change, editor, async ({ account, board, role, body }) => {
        const { id, changes, since } = await body(largestBody);
        if (!isText(id, 100) || !/^[\w-]+$/.test(id) || !isList(changes)) throw new Refusal(400, 'Invalid live edits.');
        if (!live.find(board.id)) throw new Refusal(409, 'This board is not edited live yet. Open it again.');
        const note = () => noteEdit(store, board.id, account.id, now());
        const taken = await sound(() => live.take(board.id, id, changes as readonly Change[], note));
        if (taken) tellOfLive(service, board.id, taken);
        return answer(board.id, accessOf(role), since === undefined ? undefined : readRevision(since));
      }),
    ];
  },
};

/** Each member's application shows them, as if they had come one by one. */
function validateRecords(scene: Scene): Scene {
  for (const collection of collections)
    for (const record of scene[collection] ?? []) validateRecord(collection, record);
  return scene;
}

function readRevision(value: unknown): number {
  if (!Number.isSafeInteger(value)) throw new Refusal(400, 'The online service could not read this request.');
  return value as number;
}

/** What the board's own rules refuse is the sender's fault, and never the disk's. */
async function sound<T>(read: () => T | Promise<T>): Promise<T> {
  try {
    return await read();
  } catch (cause) {
    if (Object(cause).code) throw cause;
    throw new Refusal(400, (cause as Error).message, { cause });
  }
}
