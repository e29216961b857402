// What a review link has to be told of the board: new comments and drawings, replies, and what was changed or deleted here.

import type { Item, ReviewComment, Scene } from '../../model/scene.ts';
import { commentsOf } from '../comments.ts';
import { type Binding, Bindings, guestDrawingPrefix, holdsComments, type Local, reviewPrefix } from './bindings.ts';
import { drawingData } from './strokes.ts';
import {
  drawingPrefix,
  type Line,
  repliesIn,
  replyId,
  type Thread,
  type ThreadFields,
  type ThreadOperation,
} from './threads.ts';

/** More than these go another time. */
const most = 100;

const isShared = ({ shared }: ReviewComment): boolean => shared !== false;

/**
 * Answers what to send, and notes in the board that it has been begun. `remote` is what the link holds now; only the
 * items named last may begin new threads there.
 */
export function planReviewSync(
  scene: Scene,
  review: string,
  remote: readonly Thread[],
  createSourceIds: ReadonlySet<string> = new Set(),
): ThreadOperation[] {
  const bindings = new Bindings(scene, review);
  const operations = remote.flatMap((thread) => changed(bindings, thread));

  const creates: ThreadOperation[] = [];
  for (const item of scene.items) {
    if (!createSourceIds.has(item.id)) continue;
    const about = { sourceId: item.id, annotationIds: [] };
    if (holdsComments(item))
      for (const comment of commentsOf(item)) {
        const { id } = comment;
        if (!isShared(comment) || id.startsWith(reviewPrefix) || bindings.isBound(id)) continue;
        bindings.begin({ ...about, localId: id, clientId: id, kind: 'comment' });
        creates.push(createComment(comment, item));
      }
    for (const drawing of bindings.records.drawingsOn(item.id)) {
      const { id } = drawing;
      if (id.startsWith(guestDrawingPrefix) || bindings.isBound(id)) continue;
      const create = createDrawing({ drawing }, item);
      if (!create) continue;
      bindings.begin({ ...about, localId: id, clientId: create.clientId, kind: 'drawing', annotationIds: [id] });
      creates.push(create);
    }
  }

  // Those begun before whose answer was lost.
  const begun = new Set(creates.map(({ clientId }) => clientId));
  for (const binding of bindings.pending) {
    const item = bindings.records.item(binding.sourceId);
    const local = bindings.local(binding);
    if (!item || !local || begun.has(binding.clientId!)) continue;
    const create =
      'comment' in local
        ? isShared(local.comment) && createComment(local.comment, item)
        : 'drawing' in local && createDrawing(local, item);
    if (create) creates.push(create);
  }
  bindings.save();
  return [...operations, ...creates].slice(0, most);
}

const createComment = ({ id, author, text, start, end, resolved }: ReviewComment, item: Item): ThreadOperation => ({
  kind: 'create',
  clientId: id,
  sourceId: item.id,
  ...{ author, text, time: start, end: end ?? null, resolved },
  ...{ strokes: [], styles: [] },
});

function createDrawing(
  { drawing }: Extract<Local, { drawing: unknown }>,
  item: Item,
): (ThreadOperation & { kind: 'create' }) | undefined {
  const line = drawingData(drawing, item);
  return (
    line && {
      kind: 'create',
      clientId: drawingPrefix + drawing.id,
      sourceId: item.id,
      author: 'Board annotation',
      text: `Drawing · ${drawing.type}`,
      time: drawing.videoStart ?? 0,
      end: drawing.videoEnd ?? null,
      ...lists([line]),
    }
  );
}

const lists = (lines: readonly Line[]) => ({
  strokes: lines.map(({ stroke }) => stroke),
  styles: lines.map(({ style }) => style),
});

/** What happened on the board to something that the link knows. */
function changed(bindings: Bindings, thread: Thread): ThreadOperation[] {
  const binding = bindings.claim(thread);
  const item = bindings.records.item(thread.source_id);
  if (!binding || !item) return [];
  const { id, version = 1 } = thread;
  const local = bindings.local(binding);
  const update = (fields: ThreadFields): ThreadOperation[] =>
    Object.keys(fields).length ? [{ kind: 'update', id, version, clientId: `update:${id}:${version}`, fields }] : [];

  if (thread.deleted) {
    // It was deleted here, and an undo has brought it back.
    return binding.deleted && local ? update({ deleted: false }) : [];
  }
  if (!local) {
    // Restored from another computer meanwhile: it comes back here, too.
    if (binding.deleted && version > (binding.version ?? 0)) return [];
    bindings.bind(thread, { ...binding, deleted: true, version });
    return bindings.isCopied ? [] : update({ deleted: true });
  }
  // An undo was faster than the deletion. What the link has said meanwhile is still to be taken in.
  if (binding.deleted) bindings.bind(thread, { ...binding, deleted: false, version: 0 });
  const comment = 'comment' in local ? local.comment : undefined;
  const drawn = !comment || isShared(comment) ? redrawn(bindings, binding, thread, item) : {};
  return comment
    ? [
        ...replies(binding, thread, comment),
        ...update({
          ...(!(bindings.isCopied && !isShared(comment)) && settled(binding, thread, comment)),
          ...drawn,
          ...(!bindings.isCopied && withdrawn(binding, thread, comment)),
        }),
      ]
    : update(drawn);
}

/** What was changed here since the last time, unless it stands so with the service already. */
function settled(binding: Binding, thread: Thread, comment: ReviewComment): ThreadFields {
  const shared = isShared(comment);
  const { resolved } = comment;
  return {
    ...(shared !== binding.shared && shared !== (thread.shared !== 0) && { shared }),
    ...(shared && resolved !== binding.resolved && resolved !== thread.resolved && { resolved }),
  };
}

function replies(binding: Binding, thread: Thread, comment: ReviewComment): ThreadOperation[] {
  if (!isShared(comment)) return [];
  const known = new Set([
    ...repliesIn(thread).flatMap((reply) => [reply.id, replyId(reply)]),
    ...(binding.replies ?? []),
  ]);
  return (comment.replies ?? [])
    .filter((reply) => !known.has(reply.id))
    .map(({ id: clientId, author, text }) => ({ kind: 'reply', id: thread.id, clientId, author, text }));
}

/** Replies that were sent, and then undone. What the board has yet to take in is missing here for another reason. */
function withdrawn({ version, replies = [] }: Binding, thread: Thread, comment: ReviewComment): ThreadFields {
  if (!version || !isShared(comment)) return {};
  const here = new Set(comment.replies?.map(({ id }) => id));
  const gone = repliesIn(thread).flatMap(({ client_id: id }) =>
    id && replies.includes(id) && !here.has(id) ? id : [],
  );
  return gone.length ? { withdrawn: gone } : {};
}

/** The drawings of a thread, if the board shows them otherwise now. */
function redrawn(bindings: Bindings, binding: Binding, thread: Thread, item: Item): ThreadFields {
  if (!binding.annotationIds.length) return {};
  const { strokes = thread.strokes, styles = thread.styles } = binding;
  const lines = binding.annotationIds.flatMap((id) => {
    const drawing = bindings.records.drawing(id);
    return (drawing?.parent === item.id && drawingData(drawing, item)) || [];
  });
  if (bindings.isCopied && lines.length < binding.annotationIds.length) return {};
  const now = lists(lines);
  return JSON.stringify(now.strokes) === strokes && JSON.stringify(now.styles) === styles ? {} : now;
}
