// A reply as elements. A long one comes in thousands of pieces, so only the blocks that differ are written again.

import { make } from '../../../../page/elements.ts';
import { type Block, blocksOf, type Inline, inlineOf } from '../../reply.ts';

export type RichText = HTMLElement & { drawn?: { text: string; blocks: readonly Block[] } };

export function drawText(element: RichText, text: string, isComing = false): void {
  const blocks = blocksOf(text, isComing);
  const before = element.drawn?.blocks ?? [];
  let at = 0;
  for (const block of blocks) {
    const known = before[at];
    const place = element.children[at++];
    if (known && place && known.kind === block.kind) {
      if (known.source !== block.source) redraw(place, known, block);
    } else if (place) place.replaceWith(elementOf(block));
    else element.append(elementOf(block));
  }
  while (element.children.length > blocks.length) element.lastElementChild!.remove();
  element.drawn = { text, blocks };
}

/** Long lists and long code grow in place: a line that was there stays. */
function redraw(element: Element, before: Block, block: Block): void {
  if (block.kind === 'list' && before.kind === 'list') {
    for (const [at, item] of block.items.entries()) {
      if (item === before.items[at]) continue;
      const line = make('li', {}, ...inline(item));
      if (element.children[at]) element.children[at].replaceWith(line);
      else element.append(line);
    }
    while (element.children.length > block.items.length) element.lastElementChild!.remove();
  } else if (block.kind === 'code' && before.kind === 'code') {
    const code = element.querySelector('pre')!.firstChild as Text;
    if (block.text.startsWith(before.text)) code.appendData(block.text.slice(before.text.length));
    else code.data = block.text;
  } else element.replaceWith(elementOf(block));
}

function elementOf(block: Block): HTMLElement {
  if (block.kind === 'list') return make('ul', {}, ...block.items.map((item) => make('li', {}, ...inline(item))));
  if (block.kind !== 'code') return make(block.kind === 'heading' ? 'h3' : 'p', { dir: 'auto' }, ...inline(block.text));
  const copy = make('button', { className: 'quiet copy-code', type: 'button' }, 'Copy');
  return make('div', { className: 'code-block' }, copy, make('pre', {}, document.createTextNode(block.text)));
}

const inline = (text: string): (Node | string)[] => inlineOf(text).map(nodeOf);

function nodeOf(part: Inline): Node | string {
  if (typeof part === 'string') return part;
  if (part.kind === 'code') return make('code', {}, part.text);
  if (part.kind === 'strong') return make('strong', {}, ...part.parts.map(nodeOf));
  return make(
    'a',
    { href: part.address, target: '_blank', rel: 'noreferrer', title: part.address },
    ...part.parts.map(nodeOf),
  );
}
