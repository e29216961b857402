// Takes the threads of a review link into the board: comments at their moment on videos and reviewed pictures, notes
// beside everything else, and drawings on their frame.

import { itemBounds } from '../../model/layout.ts';
import {
  type Annotation,
  type Item,
  limits,
  type ReviewComment,
  type ReviewReply,
  type Scene,
} from '../../model/scene.ts';
import { within } from '../../model/within.ts';
import { type Binding, Bindings, guestDrawingId, holdsComments, lastSeen, reviewPrefix } from './bindings.ts';
import { commentOf, lineBase, linesOf, points, stretchOf, type Thread } from './threads.ts';

/** `added` came to the board as comments or notes; `missing` belong to items that aren't on it. */
export type Merged = { readonly added: number; readonly missing: number };

/**
 * The threads that the board doesn't have as they stand now. A link that has ended sends nothing back, so whatever was
 * changed here since must not be asked for again.
 */
export function newsFor(scene: Scene, review: string, remote: readonly Thread[]): Thread[] {
  const bindings = new Bindings(scene, review);
  const news = remote.filter((thread) => (thread.version ?? 1) > (bindings.claim(thread)?.version ?? 0));
  bindings.save();
  return news;
}

export function applyReviewSync(scene: Scene, review: string, remote: readonly Thread[]): Merged {
  const bindings = new Bindings(scene, review);
  let [added, missing] = [0, 0];
  for (const thread of remote) {
    const item = bindings.records.item(thread.source_id);
    if (!item) {
      missing++;
      continue;
    }
    const known = bindings.claim(thread);
    if (thread.deleted) {
      if (known) remove(bindings, thread, known);
      else removeLeft(bindings, thread);
      continue;
    }
    const binding = known ?? {
      sourceId: item.id,
      localId: reviewPrefix + thread.id,
      kind: 'comment',
      annotationIds: [],
    };
    const isDrawing = binding.kind === 'drawing';
    const said = isDrawing ? 'kept' : write(scene, bindings, item, thread, binding, added);
    if (said === 'no room') continue;
    if (said === 'added') added++;
    // One's own that was deleted here comes back as comments do, when something has been said of it since.
    const isHere = isDrawing && !!bindings.local(binding);
    const annotationIds = isHere ? binding.annotationIds : draw(scene, bindings, item, thread, binding, !known);
    const localId = (isDrawing && annotationIds[0]) || binding.localId;
    const { id, version = 1 } = thread;
    const { deleted: _, clientId: __, ...rest } = binding;
    bindings.bind(thread, { ...rest, localId, remoteId: id, annotationIds, version, ...lastSeen(thread) });
  }
  bindings.save();
  return { added, missing };
}

/** Who has deleted it here may have taken that back since: only what a guest has drawn goes for certain. */
function remove(bindings: Bindings, thread: Thread, binding: Binding): void {
  const { version = 1 } = thread;
  if (binding.deleted && binding.version === version) return;
  const { records } = bindings;
  const local = binding.deleted ? undefined : bindings.local(binding);
  if (local && 'comment' in local) records.removeComment(records.item(binding.sourceId)!, binding.localId);
  else if (local && 'note' in local) records.removeNote(local.note);
  const isOwn = binding.kind === 'drawing' && binding.deleted;
  if (!isOwn) records.removeDrawings(binding.annotationIds);
  bindings.bind(thread, { ...binding, deleted: true, version });
}

/** A live board may have lost its comment and what tied it to the thread, and still show the guest's drawing. */
function removeLeft({ records }: Bindings, thread: Thread): void {
  const drawn = linesOf(thread).map((_, at) => guestDrawingId(thread.id, at));
  const left = drawn.filter((id) => records.drawing(id));
  if (left.length) records.removeDrawings(left);
}

/** Writes what was said into the board. */
function write(
  scene: Scene,
  bindings: Bindings,
  item: Item,
  thread: Thread,
  binding: Binding,
  added: number,
): 'added' | 'kept' | 'no room' {
  const { records } = bindings;
  const local = bindings.local({ ...binding, remoteId: thread.id });
  if (local && 'note' in local) {
    const text = noteText(thread, local.note.text);
    if (text !== local.note.text) local.note.text = text;
    return 'kept';
  }
  if (!holdsComments(item)) {
    if (scene.items.length >= limits.items || scene.layers.length >= limits.layers) return 'no room';
    records.addNote(noteFor(item, thread, added));
    return 'added';
  }
  if (local && 'comment' in local) {
    const next = merged(local.comment, commentOf(thread, binding.localId), binding);
    if (JSON.stringify(next) !== JSON.stringify(local.comment)) records.putComment(item, next);
    return 'kept';
  }
  if (records.comments(item).size >= limits.comments) return 'no room';
  records.putComment(item, commentOf(thread, binding.localId));
  return 'added';
}

/** The service's word holds, but for what was changed here and hasn't been sent yet. */
function merged(mine: ReviewComment, theirs: ReviewComment, last: Binding): ReviewComment {
  const isInternal = mine.shared === false;
  const replies = mergedReplies(mine.replies ?? [], theirs.replies!, new Set(last.replies));
  if (isInternal === (last.shared ?? true) || (isInternal && !theirs.shared))
    return { ...mine, replies, reviewOrigin: theirs.reviewOrigin! };
  const isSettledHere = last.resolved !== undefined && mine.resolved !== last.resolved;
  return {
    ...theirs,
    // The service only knows when it first heard of it.
    ...(mine.reviewOrigin !== 'guest' && { created: mine.created }),
    resolved: isSettledHere && theirs.resolved === last.resolved ? mine.resolved : theirs.resolved,
    replies,
  };
}

function mergedReplies(
  mine: readonly ReviewReply[],
  theirs: readonly ReviewReply[],
  last: ReadonlySet<string>,
): ReviewReply[] {
  const own = new Map(mine.map((reply) => [reply.id, reply]));
  const sent = new Set(theirs.map(({ id }) => id));
  const unsent = mine.filter(({ id }) => !sent.has(id) && !last.has(id));
  return [...theirs.map((reply) => own.get(reply.id) ?? reply), ...unsent].slice(0, limits.replies);
}

const noteFor = (item: Item, thread: Thread, added: number): Item => {
  const id = reviewPrefix + thread.id;
  const { x, y, w } = itemBounds(item);
  return {
    id,
    type: 'note',
    name: `Review: ${item.name}`,
    text: noteText(thread),
    reviewSource: id,
    x: within.position(x + w + 24),
    y: within.position(y + 24 * added),
    w: 300,
    h: 180,
    noteColor: '#e8d9aa',
    locked: false,
  };
};

const resolvedMark = '\n✓ Resolved';

/** What a note says of a thread. Whoever has written into it keeps his words; new replies then go below them. */
function noteText(thread: Thread, now?: string): string {
  const { author, text, resolved, replies = [] } = commentOf(thread, '');
  const first = `${author} - ${text}`;
  const rest = replies.map((reply) => `\n${reply.author}: ${reply.text}`);
  const isOurs = now === undefined || (first + rest.join('')).startsWith(now.replace(resolvedMark, ''));
  if (isOurs) return first + (resolved ? resolvedMark : '') + rest.join('');
  return now + rest.filter((reply) => !now.includes(reply.trim())).join('');
}

/** Shows the thread's strokes on the item. Answers the ids of its drawings. */
function draw(
  scene: Scene,
  bindings: Bindings,
  item: Item,
  thread: Thread,
  binding: Binding,
  isNew: boolean,
): readonly string[] {
  const local = bindings.local(binding);
  if (local && 'comment' in local && local.comment.shared === false) return binding.annotationIds;
  const lines = linesOf(thread);
  const { records } = bindings;
  const shown = binding.annotationIds.filter((id) => records.drawing(id));
  const isChanged =
    binding.strokes !== undefined && (thread.strokes !== binding.strokes || thread.styles !== binding.styles);
  if (!isNew && !isChanged && !(lines.length && !shown.length)) return binding.annotationIds;
  if (!lines.length && !shown.length) return [];

  const { start, end } = stretchOf(thread);
  const until = end !== null && end > start ? end : Math.min(limits.seconds, start + 1);
  const time = item.type === 'video' && { videoStart: start, videoEnd: until };
  const drawings = lines.map(
    ({ stroke, style: { color, width, opacity } }, at): Annotation => ({
      id: guestDrawingId(thread.id, at),
      type: 'pen',
      ...{ color, width, opacity },
      points: points(stroke),
      parent: item.id,
      baseWidth: lineBase,
      page: null,
      ...time,
    }),
  );
  records.removeDrawings([...shown, ...drawings.map(({ id }) => id)]);
  const placed = drawings.slice(0, Math.max(0, limits.annotations - scene.annotations.length));
  for (const drawing of placed) records.addDrawing(drawing);
  return placed.map(({ id }) => id);
}
