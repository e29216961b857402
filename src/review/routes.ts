// What the online service answers about review links: to those who share them, and to guests.

import { type Bytes, type Done, get, post } from '../bridge/route.ts';
import type { GuestNews, GuestWords } from './links/guests.ts';
import type { OperationResult, Thread, ThreadOperation } from './links/threads.ts';
import type { ListedReview, ReviewFolder, SnapshotItem } from './published.ts';

/** Links by which guests see files of a board and comment on them. These are for the account that published them. */
export const reviewRoutes = {
  /** Newest first. */
  reviews: get('/api/reviews')<{ answer: { reviews: ListedReview[] } }>(),
  /** Nobody sees it until it is published. */
  createReview: post('/api/reviews', 'named')<{
    body: { title: string; folders: readonly ReviewFolder[]; items: readonly SnapshotItem[] };
    answer: { review: { id: string } };
  }>(),
  publish: post('/api/reviews/:review/publish', 'again')<{ answer: { url: string; expires_at: number } }>(),
  revoke: post('/api/reviews/:review/revoke', 'again')<{ answer: Done }>(),
  /** Also of links that have ended. */
  comments: get('/api/reviews/:review/comments')<{ answer: { comments: Thread[] } }>(),
  changeThreads: post('/api/reviews/:review/threads', 'again')<{
    body: { operations: readonly ThreadOperation[] };
    answer: { results: OperationResult[]; comments: Thread[] };
  }>(),
};

/** For everybody who has the link. */
export const guestRoutes = {
  page: get('/review/:link')<{ answer: Bytes }>(),
  /** Files count from 0. */
  medium: get('/review/:link/media/:file')<{ answer: Bytes }>(),
  still: get('/review/:link/stills/:file')<{ answer: Bytes }>(),
  news: get('/review/:link/threads')<{ query: { since: string }; answer: GuestNews }>(),
  say: post('/review/:link/threads')<{ body: GuestWords; answer: Done }>(),
};
