// What guests of a review link are told, and what they may say. Nothing in it leads back to the board.

import type { ReviewFolder, SnapshotItem } from '../published.ts';
import type { Stroke, StrokeStyle, Thread, ThreadReply } from './threads.ts';

export type GuestFile = Pick<SnapshotItem, 'name' | 'type' | 'mime' | 'note'> & {
  readonly folder: string | null;
  /** Is there a small picture of it? */
  readonly hasStill: boolean;
};

export type GuestReply = Omit<ThreadReply, 'client_id'> & Pick<Thread, 'origin'>;
/** Something that was said about the file at this place in the list, or a drawing of the board on it. */
export type GuestThread = Pick<
  Thread,
  'id' | 'author' | 'text' | 'time' | 'end_time' | 'created_at' | 'resolved' | 'origin' | 'strokes' | 'styles'
> & { readonly file: number; readonly isDrawing: boolean; readonly replies: readonly GuestReply[] };

/** What is new since a version; `gone` names threads that guests may no longer see. */
export type GuestNews = { readonly version: number; readonly threads: GuestThread[]; readonly gone: string[] };

export type GuestReview = GuestNews & {
  readonly title: string;
  readonly studio: string;
  /** Milliseconds since the epoch. */
  readonly created: number;
  readonly expires: number;
  readonly folders: readonly ReviewFolder[];
  readonly files: readonly GuestFile[];
};

/** A comment, or a reply to one. It counts once by its `id`, however often it comes. */
export type GuestWords = { readonly id: string; readonly author: string; readonly text: string } & (
  | {
      readonly file: number;
      readonly time: number;
      readonly end: number | null;
      readonly strokes: readonly Stroke[];
      readonly styles: readonly StrokeStyle[];
    }
  | { readonly thread: string }
);
