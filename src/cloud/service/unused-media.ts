// Media that were taken off their board. An undo, a draft or somebody's own copy may bring them back for a while, and then
// they give their room back.

import { setImmediate as nextTurn } from 'node:timers/promises';
import { foundAgain } from '../../service/strays.ts';
import type { Service } from '../../service/subject.ts';
import { liveStore } from './live-store.ts';

const day = 24 * 60 * 60 * 1000;
const longestWait = 90 * day;
/** Others wait while so many signs are looked through. */
const slice = 1024 * 1024;
const longestId = 102;

type Medium = { board: string; id: string; file: string };

/** Which of these ids stand in the texts, in quotes. */
async function idsIn(texts: readonly string[], wanted: ReadonlySet<string>): Promise<Set<string>> {
  const found = new Set<string>();
  for (const text of texts)
    for (let at = 0; at < text.length; at += slice) {
      for (const [, id] of text.slice(at, at + slice + longestId).matchAll(/"([\w-]+)"/g))
        if (wanted.has(id!)) found.add(id!);
      await nextTurn();
    }
  return found;
}

const looked = new WeakMap<Service['store'], number>();

/** Once a day. */
export async function dropUnusedMedia(service: Service): Promise<void> {
  const { store, files, now } = service;
  if (Math.abs(now() - (looked.get(store) ?? 0)) < day - 60_000) return;
  looked.set(store, now());
  const unused = new Map<string, Medium>();
  for (const { board } of store.all<{ board: string }>(
    'SELECT DISTINCT board FROM board_media WHERE file IS NOT NULL',
  )) {
    const media = store.all<Medium>(
      'SELECT board, id, file FROM board_media WHERE board = ? AND file IS NOT NULL',
      board,
    );
    // A board that isn't live yet has its media on their way.
    const scene = liveStore(service).find(board)?.board;
    if (!scene) continue;
    const shown = new Set(scene.items.map(({ assetId }) => assetId));
    const rest = new Set(media.flatMap(({ id }) => (shown.has(id) ? [] : id)));
    const tables = store.all<{ content: string }>('SELECT content FROM project_tables WHERE board = ?', board);
    const contents = tables.map(({ content }) => content);
    const named = await idsIn(contents, rest);
    for (const medium of media)
      if (rest.has(medium.id) && !named.has(medium.id)) unused.set(`${board} ${medium.id}`, medium);
  }
  const since = now() - longestWait;
  for (const { id: key, found_at } of foundAgain(service, 'unused media', unused.keys())) {
    if (found_at > since) continue;
    const { board, id, file } = unused.get(key)!;
    store.run('DELETE FROM board_media WHERE board = ? AND id = ?', board, id);
    if (!store.get('SELECT 1 FROM board_media WHERE file = ?', file)) await files.drop('media', file);
  }
}
