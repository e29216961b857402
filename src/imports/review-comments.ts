// The timed comments of a shared review, from the lines that its page shows to the notes of a video on the board.

import { type Item, limits, type ReviewComment } from '../model/scene.ts';

/** A comment's element on the page: its id, and its text without empty lines. */
export type CommentRow = { readonly id: string; readonly lines: readonly string[] };

export type SharedComment = {
  readonly id: string;
  readonly author: string;
  readonly text: string;
  readonly timecode: string;
};
/** `start` in seconds. */
export type TimedComment = SharedComment & { readonly start: number };
export type SharedReview<Comment = TimedComment> = {
  readonly fileId: string;
  readonly comments: readonly Comment[];
};

/** Frames per second, as the file counts them: 24000 / 1001. */
export type FrameRate = { readonly numerator: number; readonly denominator: number };

const timecode = /^\d+:\d\d:\d\d:\d\d$/;

/** A row shows the author, when he wrote it, "#3", the time, the text and "Reply", with other things in between. */
export function readComment({ id, lines }: CommentRow): SharedComment {
  const time = lines.findIndex((line) => timecode.test(line));
  if (time < 0) throw new Error('An untimed or unsupported comment was found; import stopped to avoid losing notes.');
  const reply = lines.indexOf('Reply', time + 1);
  if (reply < 0) throw new Error('Frame.io comment layout changed.');
  const text = lines.slice(time + 1, reply).join('\n');
  if (!text || text.length > limits.commentText) throw new Error('Unsupported comment content.');
  const author = lines[lines.findIndex((line) => /^#\d+$/.test(line)) - 2] ?? '';
  return { id, author: author.slice(0, limits.author) || 'Frame.io reviewer', text, timecode: lines[time]! };
}

/** When a frame shows, by the timecode that counts all frames. At 23.976 fps, 00:01:00:00 is after 60.06 seconds. */
export function secondsAt(timecode: string, { numerator, denominator }: FrameRate): number {
  const parts = /^(\d+):(\d\d):(\d\d):(\d\d)$/.exec(timecode);
  if (!parts) throw new Error('Unsupported timecode format (including drop-frame).');
  const [hours, minutes, seconds, frames] = parts.slice(1).map(Number) as [number, number, number, number];
  const counted = Math.round(numerator / denominator);
  const start = (((hours * 3600 + minutes * 60 + seconds) * counted + frames) * denominator) / numerator;
  if (minutes > 59 || seconds > 59 || frames >= counted || start > limits.seconds)
    throw new Error('Invalid comment timecode.');
  return start;
}

export const withTimes = ({ fileId, comments }: SharedReview<SharedComment>, rate: FrameRate): SharedReview => ({
  fileId,
  comments: comments.map((comment) => ({ ...comment, start: secondsAt(comment.timecode, rate) })),
});

/**
 * What changes in a video when the review is read, and how many notes are new or different. What was said to them here
 * stays.
 */
export function mergeFrameComments(
  { videoComments = [] }: Pick<Item, 'videoComments'>,
  { fileId, comments }: SharedReview,
  now: number,
): { changed: number; fields: Pick<Item, 'videoComments' | 'frameio'> } {
  const merged = new Map(videoComments.map((comment) => [comment.id, comment]));
  let changed = 0;
  for (const { id: shared, author, text, start } of comments) {
    const id = `frameio:${fileId}:${shared}`;
    const known = merged.get(id);
    if (known?.text === text && known.author === author && known.start === start) continue;
    const { created = now, resolved = false, replies = [] } = known ?? {};
    const note: ReviewComment = {
      ...{ id, author, text, start, end: null, created, resolved, replies },
      ...{ shared: false, reviewOrigin: 'app' },
    };
    merged.set(id, note);
    changed++;
  }
  if (merged.size > limits.comments) throw new Error('Too many review notes.');
  return { changed, fields: { videoComments: [...merged.values()], frameio: { fileId, lastFetch: now } } };
}
