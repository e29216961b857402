// Who made a record when, and who changed it last. Whatever stores tables notes it; nobody can send it.

import type { Row } from '../table.ts';
import { isSameRecord } from './canonical-table.ts';

type Change = { readonly name: string; readonly time: number };

/** The record as it is stored, after the one that was there. */
export function audited(row: Row, old: Row | undefined, { name, time }: Change): Row {
  const { audit: _, ...sent } = row;
  if (old && isSameRecord(old, row)) return { ...sent, ...(old.audit && { audit: old.audit }) };
  const made = old ? old.audit : { created: time, createdBy: name };
  return { ...sent, audit: { ...made, modified: time, modifiedBy: name } };
}
