// The reactions below a message. Each has its button as long as somebody reacts so.

import { Recent } from '../../../model/recent.ts';
import { setChildren } from '../../../page/children.ts';
import { signButton } from '../../../page/dialog.ts';
import { make } from '../../../page/elements.ts';
import type { Reaction } from '../../messages.ts';
import { reactedBy, stableReactions } from '../../reactions.ts';
import { toggleEmojiPicker } from '../emoji/picker.ts';
import { emojiImage } from '../emoji/text.ts';
import { react } from './own-changes.ts';

export type ReactionRow = { readonly element: HTMLElement; draw(reactions: readonly Reaction[]): void };

/** By message: the emoji in the order in which they came. */
const orders = new Recent<string[]>({ entries: 1000 });

/**
 * A first call for a message stores its empty array before handing it out. The order is kept by
 * message id and not in a row, so a row built anew for the same message goes on from the stored
 * order.
 */
function orderOf(id: string): string[] {
  const order = orders.get(id) ?? [];
  orders.set(id, order);
  return order;
}

export function reactionRow(id: string): ReactionRow {
  const element = make('div', { className: 'bc-reactions' });
  const add = signButton('smile', 'Add reaction', (from) => toggleEmojiPicker(from, (emoji) => react({ id }, emoji)));
  // Nothing is removed from this map: an emoji that loses its last reaction and later gets one
  // again comes back as the same button, with its one click listener.
  const buttons = new Map<string, HTMLElement>();

  const buttonOf = (emoji: string): HTMLElement => {
    const known = buttons.get(emoji);
    if (known) return known;
    // The count's span has to stay the last child, because draw finds it through lastElementChild.
    const button = make('button', { type: 'button' }, emojiImage(emoji), make('span'));
    button.addEventListener('click', () => void react({ id }, emoji));
    buttons.set(emoji, button);
    return button;
  };
  return {
    element,
    draw(reactions) {
      const shown = stableReactions(reactions, orderOf(id)).map((reaction) => {
        const { emoji, count, mine } = reaction;
        const button = buttonOf(emoji);
        const people = reactedBy(reaction);
        button.lastElementChild!.textContent = String(count);
        button.ariaLabel = `${emoji} ${count}`;
        button.ariaPressed = String(mine);
        // With a count of 3 and no names from reactedBy, the title is "3 reactions".
        button.title = people.length ? `${people.join(', ')} reacted` : `${count} reactions`;
        return button;
      });
      // The add button stands last, and alone when there are no reactions.
      setChildren(element, [...shown, add]);
    },
  };
}
