// The versions of a record's media, the oldest first.

import type { Row, Source, Version } from '../table.ts';
import { readSource } from '../validation/cell-rules.ts';

type Medium = Pick<Version, 'itemId' | 'assetId' | 'name'>;

/**
 * What changes in a record when an item of the board becomes its newest medium. The source field names where the newest
 * comes from, which is the board itself unless it was imported; what it said before goes to the version that it was
 * about.
 */
export function withVersion(
  { versions = [], values }: Row,
  medium: Medium,
  sourceField: string | undefined,
  now: number,
  source: Source = { provider: 'quillfen', ...medium },
): Pick<Row, 'versions' | 'values'> {
  const latest = versions.at(-1);
  const before = sourceField === undefined ? undefined : readSource(values[sourceField]);
  const kept =
    latest && !latest.source && before ? [...versions.slice(0, -1), { ...latest, source: before }] : versions;
  const added: Version = { ...medium, number: (latest?.number ?? 0) + 1, createdAt: now };
  return {
    values: sourceField === undefined ? values : { ...values, [sourceField]: source },
    versions:
      latest?.itemId === medium.itemId ? kept : [...kept, sourceField === undefined ? added : { ...added, source }],
  };
}
