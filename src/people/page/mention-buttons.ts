// Names of members in texts, after an at sign: each becomes the way to that person.

import { make } from '../../page/elements.ts';
import { mentionFinder } from '../mentions-in-text.ts';

/** Texts that do something already, or are being written. */
const untouched = 'button, a, code, pre, textarea, .mention, [contenteditable="true"]';

export function decorateMentions(
  root: Element,
  members: readonly { readonly id: string; readonly name: string }[],
  open: (id: string) => unknown,
): void {
  if (!root.textContent?.includes('@')) return;
  const find = mentionFinder(members);
  const texts = document.createTreeWalker(root, NodeFilter.SHOW_TEXT);
  const nodes: Text[] = [];
  while (texts.nextNode()) nodes.push(texts.currentNode as Text);
  for (const node of nodes) {
    const { data } = node;
    const found = find(data);
    if (!found.length || node.parentElement?.closest(untouched)) continue;
    let end = 0;
    const parts = found.flatMap(({ at, length, id }) => {
      const before = data.slice(end, at);
      end = at + length;
      return [before, mention(data.slice(at, end), () => open(id))];
    });
    node.replaceWith(...[...parts, data.slice(end)].filter((part) => part !== ''));
  }
}

/** No <button>: lines break in it as they do in the text. */
function mention(text: string, open: () => unknown): HTMLElement {
  const name = make('span', { className: 'mention', role: 'button', tabIndex: 0 }, text);
  name.ariaLabel = `View ${text.slice(1)} profile`;
  // Else it would also edit or drag what the text stands on.
  for (const type of ['pointerdown', 'dblclick']) name.addEventListener(type, (event) => event.stopPropagation());
  name.addEventListener('click', (event) => {
    event.stopPropagation();
    open();
  });
  name.addEventListener('keydown', (event) => {
    if (event.key !== 'Enter' && event.key !== ' ') return;
    event.preventDefault();
    event.stopPropagation();
    open();
  });
  return name;
}
