// Threads: what is said and drawn on the files of a review link, as the online service keeps it. Guests and the board
// both write them. Whatever comes from there is cut here to what a board can be saved with.

import { clamp } from '../../model/clamp.ts';
import { isColor } from '../../model/colors.ts';
import { fields, isList, isObject, isText, isWithin, readJson } from '../../model/reading.ts';
import { limits, type Point, type ReviewComment, type ReviewReply } from '../../model/scene.ts';

/** Pairs of fractions of the item's unrotated box. */
export type Stroke = readonly (readonly [x: number, y: number])[];
/**
 * Written in this order, or the same style reads as a change. The width is that on a picture `lineBase` wide, so that a
 * line is as bold on the board as on a guest's screen, however large the picture is.
 */
export type StrokeStyle = { readonly color: string; readonly width: number; readonly opacity: number };

export type ThreadReply = {
  readonly id: string;
  /** Of the reply on the board, if it was written there. */
  readonly client_id: string | null;
  readonly author: string;
  readonly text: string;
  /** Seconds since the epoch. */
  readonly created_at: number;
};

export type Thread = {
  readonly id: string;
  /** What the board called it, if it was begun there. */
  readonly client_id: string | null;
  /** The item on the board. */
  readonly source_id: string;
  readonly author: string;
  readonly text: string;
  readonly time: number;
  readonly end_time: number | null;
  readonly created_at: number;
  readonly resolved: boolean;
  /** 0: guests don't see it. */
  readonly shared: 0 | 1;
  readonly origin: 'guest' | 'app';
  /** Rises with each change, replies included. */
  readonly version: number;
  readonly deleted: boolean;
  /** JSON texts of a list of strokes, and of a style for each. */
  readonly strokes: string;
  readonly styles: string;
  readonly replies: readonly ThreadReply[];
};

/** What can be changed of a thread from the board. */
export type ThreadFields = {
  readonly deleted?: boolean;
  readonly shared?: boolean;
  readonly resolved?: boolean;
  readonly strokes?: readonly Stroke[];
  readonly styles?: readonly StrokeStyle[];
  /** Replies of the board's that were taken back, by their ids there. */
  readonly withdrawn?: readonly string[];
};

/** What a board tells the service. It counts once by its `clientId`, however often it comes. */
export type ThreadOperation = { readonly clientId: string } & (
  | {
      readonly kind: 'create';
      readonly sourceId: string;
      readonly author: string;
      readonly text: string;
      readonly time: number;
      readonly end: number | null;
      readonly resolved?: boolean;
      readonly strokes: readonly Stroke[];
      readonly styles: readonly StrokeStyle[];
    }
  | { readonly kind: 'reply'; readonly id: string; readonly author: string; readonly text: string }
  | { readonly kind: 'update'; readonly id: string; readonly version: number; readonly fields: ThreadFields }
);

/** One for each operation, in their order. */
export type OperationResult = { readonly clientId: string } & ({ readonly ok: true } | { readonly error: string });

export const lineBase = 960;

export const strokeLimits = { strokes: 100, points: 500, width: { min: 1, max: 20 } } as const;
export const usualStyle: StrokeStyle = { color: '#b7ee85', width: 3, opacity: 1 };

export const drawingPrefix = 'drawing:';

/** Drawings of the board have a thread each, which nobody has written. */
export const isBoardDrawing = ({ client_id }: Pick<Thread, 'client_id'>): boolean =>
  client_id?.startsWith(drawingPrefix) ?? false;

const number = (value: unknown, least: number, most: number, otherwise: number): number =>
  isWithin(value, -Infinity, Infinity) ? clamp(value, least, most) : otherwise;

const list = (value: unknown): readonly unknown[] => {
  const known = isText(value) ? readJson(value) : value;
  return isList(known) ? known : [];
};

export type Line = { readonly stroke: Stroke; readonly style: StrokeStyle };

/** The drawing of a thread, from JSON texts or lists of any content. Empty strokes are left out. */
export function linesOf({ strokes, styles }: { readonly strokes?: unknown; readonly styles?: unknown }): Line[] {
  const looks = list(styles);
  return list(strokes)
    .slice(0, strokeLimits.strokes)
    .map((stroke, at) => ({ stroke: readStroke(stroke), style: readStyle(looks[at]) }))
    .filter(({ stroke }) => stroke.length > 0);
}

const readStroke = (stroke: unknown): Stroke =>
  list(stroke)
    .slice(0, strokeLimits.points)
    .flatMap((point): Stroke => {
      const [x, y] = list(point);
      return isWithin(x, -Infinity, Infinity) && isWithin(y, -Infinity, Infinity)
        ? [[clamp(x, 0, 1), clamp(y, 0, 1)]]
        : [];
    });

function readStyle(style: unknown): StrokeStyle {
  const { color, width, opacity } = fields(style);
  const { min, max } = strokeLimits.width;
  return {
    color: isColor(color) ? color : usualStyle.color,
    width: number(width, min, max, usualStyle.width),
    opacity: number(opacity, 0, 1, usualStyle.opacity),
  };
}

/** Where a thread is on its video. */
export function stretchOf({ time, end_time }: { readonly time?: unknown; readonly end_time?: unknown }): {
  start: number;
  end: number | null;
} {
  const start = number(time, 0, limits.seconds, 0);
  return { start, end: isWithin(end_time, start, limits.seconds) ? end_time : null };
}

export const authorOf = (author: unknown): string => (isText(author) ? author.trim().slice(0, limits.author) : '');
export const wordsOf = (text: unknown): string => (isText(text) ? text.slice(0, limits.commentText) : '');

/** A reply is known on the board by the id that it was given there. */
export const replyId = ({ id, client_id }: Pick<ThreadReply, 'id' | 'client_id'>): string => client_id || id;

const replyOf = (reply: ThreadReply): ReviewReply => ({
  id: replyId(reply),
  author: authorOf(reply.author),
  text: wordsOf(reply.text),
  created: number(reply.created_at, 0, limits.seconds * 1000, 0) * 1000,
});

/** However the list came. */
export const repliesIn = ({ replies }: Partial<Thread>): readonly ThreadReply[] =>
  isList(replies) ? replies.filter((reply) => isObject(reply) && isText(reply.id)).slice(0, limits.replies) : [];

/** The thread as a comment on the board. */
export const commentOf = (thread: Thread, id: string): ReviewComment => ({
  id,
  author: authorOf(thread.author),
  text: wordsOf(thread.text),
  ...stretchOf(thread),
  created: number(thread.created_at, 0, limits.seconds * 1000, 0) * 1000,
  resolved: thread.resolved === true,
  replies: repliesIn(thread).map(replyOf),
  shared: thread.shared !== 0,
  reviewOrigin: thread.origin === 'app' ? 'app' : 'guest',
});

export const points = (stroke: Stroke): Point[] => stroke.map(([x, y]) => ({ x, y }));
