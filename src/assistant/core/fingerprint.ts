// Digests, by which calls, results and pictures are recognised when they come again.

import { createHash } from 'node:crypto';
import { canonicalText } from '../../tables/changes/canonical-text.ts';

/** In lower-case hex. */
export const sha256 = (text: string): string => createHash('sha256').update(text).digest('hex');

/** The same for every call of this tool with these arguments, in whatever order their keys stand. */
export const fingerprint = (tool: string, args: unknown): string => sha256(canonicalText([tool, args]));
