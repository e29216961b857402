// What can be read of the page of a shared review. The core asks it of a script of ours that runs there
// (page/share-reader.ts). Everything that is expected of such a page stands in that script, and in the words that
// `readComment` looks for.

import type { DownloadOption } from './file-policy.ts';
import type { CommentRow } from './review-comments.ts';

export type Card = { readonly id: string; readonly folder: boolean; readonly name: string };

export type ShareReader = {
  /** The first part of what the page says. */
  text(): string;
  title(): string;
  address(): string;
  hasComments(): boolean;
  /** Whether a video can be played. */
  hasVideo(): boolean;
  /** Whether it shows a file or a folder, be that empty. */
  hasContent(): boolean;
  /** The comments in the page now, which has only those in view. Scrolls on, unless this is the end. */
  nextComments(): { rows: CommentRow[]; isEnd: boolean };
  /** The same for a folder's files and folders. `groups` has by its label how many each group announces. */
  nextCards(): { cards: Card[]; groups: [label: string, count: number][]; name: string; isEnd: boolean };
  /** The menu of the button "Download"; empty until it is open. */
  downloads(): DownloadOption[];
  /** The middle of that button, or of an entry of its menu, once it can be pressed. */
  placeOf(what: 'Download' | number): { x: number; y: number } | null;
};
