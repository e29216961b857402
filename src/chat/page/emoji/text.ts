// Emoji within texts: drawn with the application's own colour font, so that they look the same on every computer, and
// those of the workspace as small pictures.

import { Recent } from '../../../model/recent.ts';
import { make } from '../../../page/elements.ts';
import { call } from '../../../page/results.ts';
import { customEmoji, customName, cutAtCustom } from '../../custom-emoji.ts';
import { emojiStyle } from './style.ts';

/** By their names. */
const pictures = new Recent<Promise<string>>({ entries: 100 });

/** Another member has signed in. */
export const forgetEmoji = (): void => pictures.clear();

function pictureOf(name: string): Promise<string> {
  const known = pictures.get(name);
  if (known) return known;
  const picture = call(board.chat('emoji-image', { name })).then(({ image }) => image);
  pictures.set(name, picture);
  // The next wish tries again.
  picture.catch(() => pictures.get(name) === picture && pictures.delete(name));
  return picture;
}

export function emojiImage(emoji: string): HTMLElement {
  void emojiStyle().catch(() => {});
  const name = customName(emoji);
  if (!name) return make('span', { className: 'emoji', role: 'img', ariaLabel: emoji }, emoji);
  const picture = make('img', { className: 'custom-emoji', alt: emoji, title: `:${name}:`, width: 24, height: 24 });
  picture.style.visibility = 'hidden';
  pictureOf(name).then(
    (image) => {
      picture.src = image;
      picture.style.visibility = '';
    },
    () => (picture.hidden = true),
  );
  return picture;
}

const clusters = new Intl.Segmenter(undefined, { granularity: 'grapheme' });
const anyEmoji = /[^\p{ASCII}]/u;
/** A flag, a key, or a sign that has an emoji; those of trade marks belong to their words. */
const isEmoji = /^(?:\p{Regional_Indicator}{2}|[\d#*]\ufe0f?\u20e3|(?![\p{ASCII}\p{Regional_Indicator}©®™])\p{Emoji})/u;

/** In one message; further ones stay letters. Thousands would stop the page of everybody who reads it. */
const mostEmoji = 500;

function decorated(text: string, room: { left: number }): (Node | string)[] | undefined {
  const parts = cutAtCustom(text);
  if (parts.length > 1)
    return parts.map((part, at) => {
      if (at % 2 === 0) return part;
      return room.left-- > 0 ? emojiImage(customEmoji(part)) : customEmoji(part);
    });
  if (!anyEmoji.test(text)) return undefined;
  const found: (Node | string)[] = [];
  let plain = '';
  for (const { segment, index } of clusters.segment(text)) {
    if (room.left <= 0) {
      plain += text.slice(index);
      break;
    }
    if (isEmoji.test(segment)) {
      room.left--;
      found.push(plain, emojiImage(segment));
      plain = '';
    } else plain += segment;
  }
  return found.length ? [...found, plain] : undefined;
}

/** Puts emoji in the place of the texts below an element that stand for them; code stays as it is. */
export function decorateEmoji(root: Node): void {
  const walker = document.createTreeWalker(root, NodeFilter.SHOW_TEXT);
  const texts: Text[] = [];
  while (walker.nextNode()) texts.push(walker.currentNode as Text);
  const room = { left: mostEmoji };
  for (const text of texts) {
    if (text.parentElement?.closest('code, pre, .emoji')) continue;
    const parts = decorated(text.data, room);
    if (parts) text.replaceWith(...parts);
  }
}
