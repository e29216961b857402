// What ties the threads of review links to comments, notes and drawings of a board. It lies in the board itself, so that
// it is there after a restart and in every copy.

import { fields, isList, isObject, isText } from '../../model/reading.ts';
import type { Annotation, Item, ReviewComment, Scene } from '../../model/scene.ts';
import type { Shared } from '../../model/shared.ts';
import { commentsOf } from '../comments.ts';
import { Records } from './records.ts';
import { drawingPrefix, linesOf, points, repliesIn, replyId, type Thread } from './threads.ts';

/** What the board has of a thread, and how the thread was when it was last seen. */
export type Binding = {
  /** The item that the thread is about. */
  readonly sourceId: string;
  /** The comment, the note or the drawing. */
  readonly localId: string;
  readonly kind: 'comment' | 'drawing';
  /** The drawings that show the thread's strokes. */
  readonly annotationIds: readonly string[];
  /** Until the service has answered, a thread begun here has only the id that was sent along. */
  readonly remoteId?: string;
  readonly clientId?: string;
  readonly resolved?: boolean;
  readonly shared?: boolean;
  /** As they came. */
  readonly strokes?: unknown;
  readonly styles?: unknown;
  readonly replies?: readonly string[];
  readonly version?: number;
  readonly deleted?: boolean;
};

const pending = 'client:';

/** What comments and notes that came from a review link are called. They are never offered to one as new. */
export const reviewPrefix = 'review-';
export const guestDrawingPrefix = 'review-drawing-';

/** Videos have comments of their own, and pictures once they were reviewed. Of other items, notes beside them tell. */
export const holdsComments = ({ type, reviewComments }: Item): boolean =>
  type === 'video' || (type === 'image' && !!reviewComments);

export type Local =
  { readonly comment: ReviewComment } | { readonly note: Item } | { readonly drawing: Annotation } | undefined;

/** The bindings of one link, on one board. They are written back together, if any has changed. */
export class Bindings {
  readonly records: Records;
  readonly #scene: Scene;
  readonly #review: string;
  readonly #all: Readonly<Record<string, Readonly<Record<string, Binding>>>>;
  readonly #mine: Map<string, Binding>;
  #isChanged: boolean;
  #claimed: { readonly locals: Set<string>; readonly drawings: Set<string> } | undefined;

  constructor(scene: Scene, review: string) {
    this.#scene = scene;
    this.records = new Records(scene);
    this.#review = review;
    this.#all = readAll(scene.reviewThreads);
    this.#mine = new Map(Object.entries(this.#all[review] ?? {}));
    this.#isChanged = !this.#all[review];
  }

  /** The link is that of the board of which this is a copy. Here its comments come in, and nothing of it may go. */
  get isCopied(): boolean {
    return !!this.#scene.copiedReviews?.includes(this.#review);
  }

  /** Those of threads that the service hasn't been seen to hold. */
  get pending(): Binding[] {
    return [...this.#mine].flatMap(([key, binding]) => (key.startsWith(pending) ? binding : []));
  }

  bind(thread: Thread, binding: Binding): void {
    this.#put(thread.id, binding);
  }

  /** A thread that is being begun. */
  begin(binding: Binding & { readonly clientId: string }): void {
    this.#put(pending + binding.clientId, binding);
  }

  #put(key: string, binding: Binding): void {
    this.#mine.set(key, binding);
    this.#claimed?.locals.add(binding.localId);
    for (const id of binding.annotationIds) this.#claimed?.drawings.add(id);
    this.#isChanged = true;
  }

  save(): void {
    this.records.save();
    if (!this.#isChanged) return;
    this.#scene.reviewThreads = { ...this.#all, [this.#review]: Object.fromEntries(this.#mine) };
    this.#isChanged = false;
  }

  /** Does a thread of any link already tell of this comment, note or drawing? */
  isBound(id: string): boolean {
    const { locals, drawings } = this.#claims();
    return locals.has(id) || drawings.has(id);
  }

  #claims() {
    if (this.#claimed) return this.#claimed;
    const others = Object.entries(this.#all).flatMap(([id, bound]) =>
      id === this.#review ? [] : Object.values(bound),
    );
    const all = [...others, ...this.#mine.values()];
    return (this.#claimed = {
      locals: new Set(all.map(({ localId }) => localId)),
      drawings: new Set(all.flatMap(({ annotationIds }) => annotationIds)),
    });
  }

  /** What the board has of a thread; nothing if it is gone, or has never been there. */
  local({ sourceId, localId, kind, remoteId }: Binding): Local {
    const item = this.records.item(sourceId);
    if (kind === 'drawing') {
      const drawing = this.records.drawing(localId);
      return drawing?.parent === sourceId ? { drawing } : undefined;
    }
    const comment = item && holdsComments(item) && this.records.comments(item).get(localId);
    if (comment) return { comment };
    // A picture that was reviewed only later has kept its notes.
    const note = this.records.item(localId) ?? (remoteId && this.records.item(reviewPrefix + remoteId));
    return note && note.type === 'note' && note.reviewSource ? { note } : undefined;
  }

  /** The binding of a thread. One that was lost, with an older copy of the board perhaps, is found again. */
  claim(thread: Thread): Binding | undefined {
    const { id, client_id: clientId } = thread;
    const known = this.#mine.get(id);
    if (known) return this.#withoutCopy(thread, known);
    const begun = clientId && this.#mine.get(pending + clientId);
    const found = begun ? { ...begun, remoteId: id } : this.#recover(thread);
    if (begun) this.#mine.delete(pending + clientId);
    if (found) this.bind(thread, found);
    return found;
  }

  /**
   * A comment that was deleted here may have come again from the link, as a new one. If an undo then brings back the first,
   * that one stays.
   */
  #withoutCopy(thread: Thread, known: Binding): Binding {
    const { id, client_id: first } = thread;
    const item = this.records.item(known.sourceId);
    if (!item || !first || known.localId !== reviewPrefix + id || !this.records.comments(item).has(first)) return known;
    this.records.removeComment(item, known.localId);
    const binding = { ...known, localId: first, version: 0 };
    this.bind(thread, binding);
    return binding;
  }

  #recover(thread: Thread): Binding | undefined {
    const { id, client_id: clientId, source_id: sourceId } = thread;
    const item = this.records.item(sourceId);
    if (!item) return undefined;
    const seen = { sourceId, remoteId: id, ...lastSeen(thread) };
    // Nobody but the board has ever had it: if it isn't there any more, it was deleted.
    const drawing = clientId?.startsWith(drawingPrefix) && clientId.slice(drawingPrefix.length);
    if (drawing) return { ...seen, kind: 'drawing', localId: drawing, annotationIds: [drawing] };
    const name = reviewPrefix + id;
    const comments = this.records.comments(item);
    const local = comments.get(name) ?? comments.get(clientId ?? '') ?? this.records.note(name);
    const had = openedWith.get(this.#scene);
    const localId = local?.id ?? [name, clientId ?? ''].find((each) => had?.has(each));
    return localId ? { ...seen, kind: 'comment', localId, annotationIds: this.#drawingsOf(thread) } : undefined;
  }

  /** Those that were made of the thread's strokes, and that no other thread has. */
  #drawingsOf(thread: Thread): string[] {
    const found = new Set<string>();
    const near = this.records.drawingsOn(thread.source_id).filter(({ id }) => !this.isBound(id));
    for (const [at, { stroke }] of linesOf(thread).entries()) {
      const text = JSON.stringify(points(stroke));
      const isFree = ({ id }: Annotation): boolean => !found.has(id) && !id.startsWith(guestDrawingPrefix);
      const match =
        near.find(({ id }) => id === guestDrawingId(thread.id, at)) ??
        near.find((each) => isFree(each) && JSON.stringify(each.points.map(({ x, y }) => ({ x, y }))) === text);
      if (match) found.add(match.id);
    }
    return [...found];
  }
}

/** What boards had when they were opened. */
const openedWith = new WeakMap<Scene, ReadonlySet<string>>();

/**
 * Live boards don't keep what ties them to links. Whatever this one has lost before its links were first heard was deleted
 * here, and mustn't come back from there.
 */
export function noteOpened(scene: Scene): void {
  const ids = scene.items.flatMap((item) => [item.reviewSource ?? '', ...commentsOf(item).map(({ id }) => id)]);
  openedWith.set(scene, new Set(ids.filter(Boolean)));
}

export const guestDrawingId = (thread: string, at: number): string => `${guestDrawingPrefix}${thread}-${at}`;

/** How a thread stands with the service. */
export const lastSeen = (thread: Thread) => ({
  resolved: thread.resolved === true,
  shared: thread.shared !== 0,
  strokes: thread.strokes,
  styles: thread.styles,
  replies: repliesIn(thread).map(replyId),
});

/**
 * The threads of a link as the board last saw them, and the version of the link by then. They tell as much as
 * `planReviewSync` asks, so a link that stands at this version needn't be asked.
 */
export function lastKnown(scene: Scene, review: string): { version: number; threads: Thread[] } {
  const bound = Object.entries(readAll(scene.reviewThreads)[review] ?? {});
  const threads = bound.flatMap(([id, { sourceId, version, ...seen }]): Thread[] =>
    version === undefined
      ? []
      : [
          {
            ...{ id, source_id: sourceId, version, client_id: null, author: '', text: '', time: 0, end_time: null },
            ...{ created_at: 0, origin: 'guest', resolved: seen.resolved ?? false, deleted: seen.deleted ?? false },
            ...{ shared: seen.shared === false ? 0 : 1, strokes: String(seen.strokes), styles: String(seen.styles) },
            replies: (seen.replies ?? []).map((reply) => ({
              id: reply,
              client_id: null,
              author: '',
              text: '',
              created_at: 0,
            })),
          },
        ],
  );
  return { version: Math.max(0, ...threads.map((thread) => thread.version)), threads };
}

/** Do two moments of a board differ in nothing that review links are about? */
export const isSameForReview = (before: Shared, after: Shared): boolean =>
  before === after ||
  (before.annotations === after.annotations &&
    before.items.length === after.items.length &&
    before.items.every((item, at) => {
      const is = after.items[at]!;
      return (
        item === is ||
        (item.id === is.id &&
          item.videoComments === is.videoComments &&
          item.reviewComments === is.reviewComments &&
          item.reviewSource === is.reviewSource &&
          (!item.reviewSource || item.text === is.text))
      );
    }));

/** A board may come from anywhere. */
function readAll(value: unknown): Record<string, Record<string, Binding>> {
  const isBinding = (binding: unknown): boolean => {
    const { sourceId, localId, annotationIds } = fields(binding);
    return isText(sourceId) && isText(localId) && isList(annotationIds) && annotationIds.every((id) => isText(id));
  };
  return Object.fromEntries(
    Object.entries(fields(value))
      .filter(([, threads]) => isObject(threads))
      .map(([review, threads]) => [
        review,
        Object.fromEntries(Object.entries(fields(threads)).filter(([, binding]) => isBinding(binding))),
      ]),
  ) as Record<string, Record<string, Binding>>;
}
