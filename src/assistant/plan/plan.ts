// What the assistant proposes to do, as one record: a few words about it and a list of actions, which are carried
// out together or not at all.

import type { AcquisitionPolicy } from '../../imports/acquisition-policy.ts';
import { type Fields, isList, isText } from '../../model/reading.ts';

export type Plan = {
  readonly summary: string;
  readonly actions: readonly Action[];
  /** Of plans that bring files. */
  readonly excludedImportIds?: readonly string[];
  readonly reviewSources?: readonly { importId: string; reason: string }[];
  readonly acquisitionPolicy?: AcquisitionPolicy | null;
};

/** A model wrote this. Whoever carries the action out reads the fields of its kind and trusts none of them. */
export type Action = Fields & { readonly kind: string };

export const isId = (value: unknown): boolean => isText(value, 100) && value !== '';

/** Up to 5000 different ids. */
export const areIds = (value: unknown): value is readonly string[] =>
  isList(value, 5000) && value.every(isId) && new Set(value).size === value.length;
