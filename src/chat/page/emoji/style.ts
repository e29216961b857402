// The style sheet of emoji, with their font, comes with the first of them.

import { once } from '../../../model/once.ts';
import { laterStyle } from '../../../page/later.ts';

export const emojiStyle = once(() => laterStyle('emoji'));
