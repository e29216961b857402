// A small form beside the tool that opened it. The table stays in view around it.

import { signButton } from '../../../page/dialog.ts';
import { make } from '../../../page/elements.ts';
import { openFloating } from '../../../page/floating.ts';

/** Answers the way to close it. */
export function openPopover(
  title: string,
  beside: HTMLElement,
  content: readonly Node[],
  { className = '', closeLabel = 'Close' } = {},
): () => void {
  const leave = signButton('close', closeLabel, () => close(), { className: 'small' });
  const element = make(
    'section',
    { className: `project-popover ${className}`, role: 'dialog', ariaLabel: title },
    make('header', {}, make('h2', {}, title), leave),
    ...content,
  );
  beside.ariaExpanded = 'true';
  const close = openFloating(element, beside, {
    closed() {
      beside.ariaExpanded = null;
    },
  });
  element
    .querySelector<HTMLElement>('input:enabled, select:enabled')
    ?.focus({ preventScroll: true, focusVisible: false });
  return close;
}
