// The media of live boards. A board first declares a medium and then sends its bytes, unless somebody else's board had
// them already; several boards may share one file. Media stay when their item goes, because an undo brings it back.

import { mimeType } from '../../media/media-types.ts';
import { byteLimit } from '../../model/byte-limit.ts';
import { isText } from '../../model/reading.ts';
import { startOf } from '../../model/start-of.ts';
import { Pace } from '../../service/pace.ts';
import { Refusal } from '../../service/refusal.ts';
import { file } from '../../service/reply.ts';
import type { Store } from '../../service/store.ts';
import { on, type Service, type Subject, type Upload } from '../../service/subject.ts';
import { isMedium } from '../live.ts';
import { type BoardMedium, boardMediaRoutes } from '../routes.ts';
import { roleOn } from './board-access.ts';
import { editor, viewer } from './guards.ts';
import { liveStore, tellOfLive } from './live-store.ts';
import { dropUnusedMedia } from './unused-media.ts';
import { largestFile } from './uploads.ts';

const tables = [
  `CREATE TABLE board_media (
     board TEXT NOT NULL REFERENCES boards, id TEXT NOT NULL, name TEXT NOT NULL, extension TEXT NOT NULL,
     size INTEGER NOT NULL, file TEXT, PRIMARY KEY (board, id)
   ) WITHOUT ROWID;
   CREATE INDEX media_by_id ON board_media (id, size);`,
];

/** The media of a board among those that are named: the ones whose bytes are here, and the ones that are awaited. */
export function mediaOf(
  store: Store,
  board: string,
  named: ReadonlySet<unknown>,
): { assets: BoardMedium[]; arriving: BoardMedium[] } {
  const [assets, arriving]: BoardMedium[][] = [[], []];
  const rows = named.size ? store.all<Row>('SELECT * FROM board_media WHERE board = ?', board) : [];
  for (const { id, name, extension, size, file } of rows)
    if (named.has(id)) (file ? assets : arriving)!.push({ id, name, extension, size });
  return { assets: assets!, arriving: arriving! };
}

function readMedium(told: { [Field in keyof BoardMedium]?: unknown }): BoardMedium {
  if (!isMedium(told) || !isText(told.name)) throw new Refusal(400, 'The online service can’t take this file.');
  const { id, name, extension, size } = told as BoardMedium;
  if (size > largestFile) throw new Refusal(400, `A file may have up to ${byteLimit(largestFile)}.`);
  return { id, name: startOf(name, 255), extension, size };
}

type Row = BoardMedium & { file: string | null };

/** Bytes mostly come before their item; members who have the item already must learn of them. */
function tellOfMedium(service: Service, board: string, medium: string): void {
  if (liveStore(service).arrived(board, medium)) tellOfLive(service, board);
}

export const boardMedia: Subject = {
  name: 'board media',
  tables,
  tidy: dropUnusedMedia,

  handlers: (service) => {
    const { store, files, now } = service;
    /** Full boards come with thousands. */
    const pace = new Pace({ atOnce: 10_000, every: 1000, aDay: 50_000 });

    /**
     * The file of a medium that the caller has from another board. Anybody can send other bytes under a known id, so it
     * counts only while all boards have the same.
     */
    function heldElsewhere(board: string, { id, size }: BoardMedium, account: string): string | undefined {
      const others = store.all<{ board: string; file: string | null }>(
        'SELECT board, file FROM board_media WHERE id = ? AND size = ? AND board <> ?',
        ...[id, size, board],
      );
      const file = others[0]?.file;
      if (!file || others.some((other) => other.file !== file)) return undefined;
      // Whoever may open a board has its media already, so nothing becomes known by this.
      return others.some((other) => roleOn(store, other.board, account)) ? file : undefined;
    }

    return [
      on(boardMediaRoutes.declare, editor, async ({ account, board, body }) => {
        const medium = readMedium(await body());
        pace.take(account.id, now());
        return store.write(() => {
          const { id, name, extension, size } = medium;
          const known = store.get<Row>('SELECT * FROM board_media WHERE board = ? AND id = ?', board.id, id);
          if (known?.file) return { ready: true };
          const held = heldElsewhere(board.id, medium, account.id);
          store.run(
            'INSERT OR REPLACE INTO board_media VALUES (?, ?, ?, ?, ?, ?)',
            ...[board.id, id, name, extension, size, held ?? null],
          );
          if (held) tellOfMedium(service, board.id, id);
          return { ready: held !== undefined };
        });
      }),

      on(boardMediaRoutes.medium, viewer, ({ board, path, message }) => {
        const medium = store.get<Row>('SELECT * FROM board_media WHERE board = ? AND id = ?', board.id, path.medium);
        if (!medium?.file) throw new Refusal(404, 'The original is missing from this board.');
        return file(files.path('media', medium.file), mimeType(medium.extension), { message });
      }),
    ];
  },

  uploads: (service) => {
    const { store } = service;
    /** Where the caller has declared it. */
    const declared = ({ target, size, account }: Upload) =>
      store
        .all<Row & { board: string }>('SELECT * FROM board_media WHERE id = ? AND size = ?', target, size)
        .filter(({ board }) => ['owner', 'editor'].includes(roleOn(store, board, account)?.role ?? ''));
    return {
      canvas: {
        folder: 'media',
        check(upload) {
          if (!declared(upload).length) throw new Refusal(409, 'No board of yours is waiting for this file.');
        },
        complete(upload) {
          const waiting = declared(upload).filter(({ file }) => !file);
          for (const { board, id } of waiting) {
            store.run('UPDATE board_media SET file = ? WHERE board = ? AND id = ?', upload.id, board, id);
            tellOfMedium(service, board, id);
          }
          // Somebody else has sent the same file meanwhile.
          return { answer: {}, givenUp: waiting.length ? null : upload.id };
        },
      },
    };
  },
};
