// Shows what went wrong in a conversation, with the technical details folded beneath it.

import { make } from '../../page/elements.ts';
import type { ErrorCopy } from '../conversation/copy.ts';

export function appendError(element: HTMLElement, { text, details }: ErrorCopy): void {
  element.replaceChildren(text);
  if (!details) return;
  const summary = make('summary', {}, 'Technical details');
  element.append(make('details', { className: 'technical-details folds muted' }, summary, make('pre', {}, details)));
}
