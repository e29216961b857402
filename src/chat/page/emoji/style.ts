// The style sheet of emoji, with their font, comes with the first of them.

import { laterStyle } from '../../../page/later.ts';

let style: Promise<void> | undefined;

export function emojiStyle(): Promise<void> {
  style ??= laterStyle('emoji').catch((error) => {
    style = undefined;
    throw error;
  });
  return style;
}
