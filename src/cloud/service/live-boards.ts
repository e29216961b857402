// Boards that several people edit at once. A list of changes is never refused for coming late: what no longer fits
// is mended, and everybody on the board hears the new revision.

import pLimit from 'p-limit';
import type { Change } from '../../model/changes.ts';
import { isList, isText } from '../../model/reading.ts';
import { readValues } from '../../model/reading-values.ts';
import { validateRecord } from '../../model/record-validation.ts';
import { collections, type Scene } from '../../model/scene.ts';
import { validateScene } from '../../model/scene-validation.ts';
import { largeJson } from '../../service/large-json.ts';
import { Refusal } from '../../service/refusal.ts';
import type { Reply } from '../../service/reply.ts';
import { type Incoming, largestBody } from '../../service/request.ts';
import { on, type Subject } from '../../service/subject.ts';
import { type Access, boardIsFull, type LiveAnswer, liveRoutes } from '../routes.ts';
import { accessOf } from './board-access.ts';
import { mediaOf } from './board-media.ts';
import { noteEdit } from './boards.ts';
import { editor, viewer } from './guards.ts';
import { liveStore, liveTables, tellOfLive } from './live-store.ts';
import { demandEditRoom } from './uploads.ts';

export const liveBoards: Subject = {
  name: 'live boards',
  tables: liveTables,
  tidy: (service) => liveStore(service).forgetOld(),

  handlers: (service) => {
    const { store, now } = service;
    const live = liveStore(service);
    /**
     * Boards whose number stands above all that was ever given, because somebody knew more than a restored folder. Once is
     * enough: whoever names a higher one again has made it up, and must not have everybody read the whole board.
     */
    const raised = new Set<string>();

    /**
     * `known` is the revision that the caller has. He gets what is new since; if he wants so, or that can't be said, the whole
     * board, and the stills of its videos only while he opens it.
     */
    function answer(id: string, access: Access, known?: number, wanted?: 'whole' | 'opened'): LiveAnswer {
      const last = live.revision(id);
      if (last === undefined) return { initialized: false, access };
      if (known === last && wanted !== 'opened') return { unchanged: true, access };
      if (known !== undefined && known > last && !raised.has(id)) {
        raised.add(id);
        live.raise(id);
        tellOfLive(service, id);
      }
      const revision = live.revision(id)!;
      const news = known === undefined || wanted ? undefined : live.since(id, known);
      const isLost = known !== undefined && !live.knows(id, known);
      const scene = news ? undefined : wanted === 'opened' ? live.opened(id) : live.find(id)!.board;
      return {
        initialized: true,
        revision,
        access,
        ...(news ? { since: known!, changes: news.changes } : { scene: scene! }),
        ...mediaOf(store, id, news?.media ?? new Set(scene!.items.map(({ assetId }) => assetId))),
        ...(isLost && { isOlder: true }),
      };
    }

    const inTurn = pLimit(1);
    /** Large ones are written one after the other: all that are asked for at the same moment might not fit into the memory. */
    function reply(
      { message }: Pick<Incoming, 'message'>,
      ...asked: Parameters<typeof answer>
    ): LiveAnswer | Promise<Reply> {
      const [id, , known, wanted] = asked;
      const isSmall =
        wanted !== 'opened' &&
        known !== undefined &&
        (known === live.revision(id) || (!wanted && (live.behind(id, known) ?? Infinity) < leastLarge));
      if (isSmall) return answer(...asked);
      return inTurn(() => largeJson(answer(...asked), message));
    }

    return [
      on(liveRoutes.live, viewer, (request) => {
        const { board, role, query } = request;
        const { since, revision = since, had } = query;
        const access = accessOf(role);
        if (revision === undefined)
          return reply(request, board.id, access, had === undefined ? had : readRevision(Number(had)), 'opened');
        const known = readRevision(Number(revision));
        return reply(request, board.id, access, known, since === undefined ? 'whole' : undefined);
      }),

      on(liveRoutes.goLive, editor, async (request) => {
        const { account, board, role } = request;
        const { scene, archiveRevision } = await request.body(largestBody);
        const valid = live.revision(board.id)
          ? undefined
          : await sound(() => readValues(validateRecords(validateScene(scene))));
        // Of two who open an archive at once, the first makes it live.
        if (valid && !live.revision(board.id)) {
          if (archiveRevision !== board.archive_revision)
            throw new Refusal(409, 'Somebody else has saved this board meanwhile. Open it again to see their changes.');
          service.files.demandRoom(0);
          live.begin(board.id, valid);
          noteEdit(store, board.id, account.id, now());
          tellOfLive(service, board.id);
        }
        return reply(request, board.id, accessOf(role), undefined, 'opened');
      }),

      on(liveRoutes.change, editor, async (request) => {
        const { account, board, role, body } = request;
        const { id, changes, since } = await body(largestBody).catch((cause) => {
          throw cause.status === 413 ? new Refusal(413, boardIsFull, { cause }) : cause;
        });
        if (!isText(id, 100) || !/^[\w-]+$/.test(id) || !isList(changes)) throw new Refusal(400, 'Invalid live edits.');
        if (live.revision(board.id) === undefined)
          throw new Refusal(409, 'This board is not edited live yet. Open it again.');
        demandEditRoom(service, account.id, () => JSON.stringify(changes).length);
        const note = () => noteEdit(store, board.id, account.id, now());
        const taken = await sound(() => live.take(board.id, id, changes as readonly Change[], note));
        if (taken) tellOfLive(service, board.id, taken);
        return reply(request, board.id, accessOf(role), since === undefined ? undefined : readRevision(since));
      }),
    ];
  },
};

/** In bytes of changes. */
const leastLarge = 256 * 1024;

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
    if (cause instanceof Refusal || Object(cause).code) throw cause;
    throw new Refusal(400, (cause as Error).message, { cause });
  }
}
