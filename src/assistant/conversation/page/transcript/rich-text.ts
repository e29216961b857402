// A reply as elements. A long one comes in thousands of pieces, so only the blocks that differ are written again.

import { make } from '../../../../page/elements.ts';
import { type Block, blocksAfter, blocksOf, type Inline, inlineOf } from '../../reply.ts';

export type RichText = HTMLElement & { drawn?: { text: string; isComing: boolean; blocks: readonly Block[] } };

/** So many blocks stand together: while more comes in, the browser passes over all that is whole. */
const together = 24;

/**
 * A block that still grows is written again when it is longer by such a part. So a reply without paragraphs costs as much
 * for each letter as any other, however long it gets.
 */
const pace = 50;

export function drawText(element: RichText, text: string, isComing = false): void {
  const { drawn } = element;
  const before = drawn?.blocks ?? [];
  const isMore = drawn?.isComing && isComing && text.startsWith(drawn.text);
  if (isMore && text.length - drawn.text.length < (drawn.text.length - (before.at(-1)?.start ?? 0)) / pace) return;
  const blocks = isMore ? blocksAfter(before, text) : blocksOf(text, isComing);
  for (const [at, block] of blocks.entries()) {
    const known = before[at];
    if (known === block || (known?.source === block.source && known.kind === block.kind)) continue;
    const part = element.children[Math.floor(at / together)] ?? element.appendChild(make('div'));
    const place = part.children[at % together];
    if (!place) part.append(elementOf(block));
    else if (known?.kind === block.kind) redraw(place, known, block);
    else place.replaceWith(elementOf(block));
  }
  for (let at = before.length - 1; at >= blocks.length; at--) {
    const part = element.children[Math.floor(at / together)]!;
    part.lastElementChild!.remove();
    if (!part.childElementCount) part.remove();
  }
  element.drawn = { text, isComing, blocks };
}

/** Long lists and long code grow in place: a line that was there stays. */
function redraw(element: Element, before: Block, block: Block): void {
  if (block.kind === 'list' && before.kind === 'list') {
    for (const [at, item] of block.items.entries()) {
      if (item === before.items[at]) continue;
      const line = make('li', { dir: 'auto' }, ...inline(item));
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
  if (block.kind === 'list')
    return make('ul', {}, ...block.items.map((item) => make('li', { dir: 'auto' }, ...inline(item))));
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
