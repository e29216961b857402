// The way to the bar of text formats, which comes when a text is first chosen.

import { later } from '../../../page/later.ts';
import { run } from '../../../page/results.ts';
import type { BoardText } from '../../text-style.ts';
import { installTyping } from './typing.ts';

let bar: typeof import('./format-bar.ts') | undefined;
let wanted: BoardText | undefined;

const load = later(
  () => import('./format-bar.ts'),
  (part) => {
    bar = part;
    bar.installFormatBar();
    if (wanted) bar.showTextFormat(wanted);
    // Nothing else of the page is bold: the first bold letters would be missing for a moment.
    document.fonts.load('bold 1em "Radio Canada Big"').catch(() => {});
  },
);

/** Shows the bar for a note or a canvas text; any other record hides it. */
export function showTextFormat(record: BoardText): void {
  wanted = record;
  if (bar) bar.showTextFormat(record);
  else void run(load)();
}

export function hideTextFormat(): void {
  wanted = undefined;
  bar?.hideTextFormat();
}

export const positionTextFormat = (): void => bar?.positionTextFormat();

export const installTextFormat = (): void => installTyping(hideTextFormat);
