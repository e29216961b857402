// Published reviews as the service keeps them. A link is a secret that follows from the review and the service's own key:
// only its hash is stored.

import { createHmac } from 'node:crypto';
import { hash } from '../../cloud/service/sessions.ts';
import type { Migrations, Store } from '../../service/store.ts';
import type { Service } from '../../service/subject.ts';
import type { ReviewFolder, ReviewType } from '../published.ts';

/** Times are milliseconds. */
export type ReviewRow = {
  readonly id: string;
  readonly account: string;
  readonly title: string;
  /** JSON text of a list. */
  readonly folders: string;
  readonly status: 'draft' | 'published' | 'revoked';
  readonly created_at: number;
  readonly expires_at: number;
  readonly version: number;
};

export type ReviewFile = {
  readonly position: number;
  readonly source_id: string;
  readonly name: string;
  readonly type: ReviewType;
  readonly mime: string;
  readonly size: number;
  readonly folder: string | null;
  readonly note: string | null;
  /** A data address. */
  readonly still: string | null;
  /** Of the file in the data folder, once it has arrived. */
  readonly file: string | null;
};

export const reviewTables: Migrations = [
  `CREATE TABLE reviews (
     id TEXT PRIMARY KEY, account TEXT NOT NULL, title TEXT NOT NULL, folders TEXT NOT NULL, status TEXT NOT NULL,
     created_at INTEGER NOT NULL, expires_at INTEGER NOT NULL, version INTEGER NOT NULL, link TEXT UNIQUE
   ) WITHOUT ROWID;
   CREATE INDEX reviews_by_account ON reviews (account);
   CREATE TABLE review_files (
     review TEXT NOT NULL REFERENCES reviews, position INTEGER NOT NULL, source_id TEXT NOT NULL, name TEXT NOT NULL,
     type TEXT NOT NULL, mime TEXT NOT NULL, size INTEGER NOT NULL, folder TEXT, note TEXT, still TEXT, file TEXT,
     PRIMARY KEY (review, position)
   ) WITHOUT ROWID;`,
];

const fields = 'id, account, title, folders, status, created_at, expires_at, version';

export const reviewsOf = (store: Store, account: string): ReviewRow[] =>
  store.all<ReviewRow>(
    `SELECT ${fields} FROM reviews WHERE account = ? AND link IS NOT NULL ORDER BY created_at DESC`,
    account,
  );

export const ownReview = (store: Store, id: string, account: string): ReviewRow | undefined =>
  store.get<ReviewRow>(`SELECT ${fields} FROM reviews WHERE id = ? AND account = ?`, id, account);

/** Also one that has ended. */
export const linkedReview = (store: Store, link: string): ReviewRow | undefined =>
  store.get<ReviewRow>(`SELECT ${fields} FROM reviews WHERE link = ?`, hash(link));

/** 43 characters of A to Z, a to z, 0 to 9, "_" and "-". */
export const linkOf = ({ key }: Pick<Service, 'key'>, id: string): string =>
  createHmac('sha256', key).update(`review link ${id}`).digest('base64url');

export const isOpen = ({ status, expires_at }: ReviewRow, now: number): boolean =>
  status === 'published' && expires_at > now;

export const filesOf = (store: Store, review: string): ReviewFile[] =>
  store.all<ReviewFile>('SELECT * FROM review_files WHERE review = ? ORDER BY position', review);

/** The board's items in the order of the files. */
export const sourcesOf = (store: Store, review: string): string[] =>
  store
    .all<{ source_id: string }>('SELECT source_id FROM review_files WHERE review = ? ORDER BY position', review)
    .map(({ source_id }) => source_id);

/** Bytes of what a member has published, or is about to. */
export const publishedBy = (store: Store, account: string): number =>
  store.get<{ size: number }>(
    `SELECT total(iif(file IS NULL, 0, size) + ifnull(octet_length(still), 0) + ifnull(octet_length(note), 0)) AS size
     FROM review_files JOIN reviews ON id = review WHERE account = ?`,
    account,
  )!.size;

export const readFolders = ({ folders }: ReviewRow): ReviewFolder[] => JSON.parse(folders);
