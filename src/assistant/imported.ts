// Files that the assistant has found and brought. A model knows each by an id alone, which leads to its source for an
// hour; no model ever names an address or a path to load from.

import type { AcquisitionPolicy } from '../imports/acquisition-policy.ts';
import type { Fields } from '../model/reading.ts';
import type { Asset } from '../model/scene.ts';

export type ImportedFile = {
  importId: string;
  asset: Asset;
  /** Where it came from, as a text. */
  source: string;
  copyKind: 'original' | 'review';
  /** The names of the folders that it lay in, the outermost first. */
  relativePath: readonly string[];
  /** SHA-256 in hexadecimal digits. */
  contentHash: string;
};

export type ImportResult = {
  files: ImportedFile[];
  failures: { importId?: string; name: string; error: string; source?: string }[];
  duplicates: { importId: string; name: string; duplicateOf: string }[];
  skipped: { name: string; reason: string }[];
  /** What stays a link. */
  references: Reference[];
};

export type Reference = { name: string; url: string; description: string; relativePath: readonly string[] };

export type ImportOptions = {
  excluded?: unknown;
  reviewSources?: unknown;
  policy?: AcquisitionPolicy | null;
  /** Once it is stopped, nothing comes of it. */
  signal?: AbortSignal;
};

/** Answers which of these links may be followed: whoever looks at a site tells it so. */
export type FollowLinks = (links: readonly string[]) => Promise<readonly string[]>;

/** Shown while something is loaded or sent. */
export type AssistantProgress = { stage: string; loaded?: number; total?: number; message?: string };

/** A message, a listing or a document with ids in place of ways to its files. Other fields stay as they were. */
export type Decorated = Fields & { attachments?: readonly Fields[]; links?: readonly Fields[] };

export type ImportService = {
  decorate(owner: string, message: Fields): Decorated;
  dropbox(owner: string, listing: Fields): Fields;
  preview(owner: string, ids: readonly string[]): { id: string; name: string; source: string }[];
  /** Fails unless all of them may be brought. What their documents lead to is asked about on the way. */
  admit(owner: string, ids: readonly string[], follow: FollowLinks): Promise<void>;
  inspectDocuments(
    owner: string,
    message: Decorated,
    options?: { seen?: Set<string>; follow?: FollowLinks },
  ): Promise<Decorated>;
  import(ids: unknown, options?: ImportOptions): Promise<ImportResult>;
};
