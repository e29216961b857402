import { byId } from '../../../../page/elements.ts';
import { telling } from '../../../../page/results.ts';
import { appendError } from '../../../page/error-copy.ts';
import type { ErrorCopy } from '../../copy.ts';

/** Below the sections, until something else is said there. */
export function setError(copy: string | ErrorCopy): void {
  const place = byId('settingsError');
  place.hidden = !copy;
  appendError(place, typeof copy === 'string' ? { text: copy, details: '' } : copy);
}

/** A handler whose failure stands there. */
export const toldThere = telling(setError);
