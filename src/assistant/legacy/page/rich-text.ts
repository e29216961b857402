// Replies as elements: a little of what models write as Markdown, and all else as plain text. Nothing in it can load or run.

import { make } from '../../../page/elements.ts';
import { call, run } from '../../../page/results.ts';

export function richText(text = ''): HTMLElement {
  const block = make('div', { className: 'assistant-rich', dir: 'auto' });
  // These two hold the element that is still open, and undefined means that none is. Lines are
  // added to the open element, so a fence that isn't closed takes in the rest of the text as code.
  let code: HTMLElement | undefined;
  let list: HTMLElement | undefined;
  for (const line of text.split('\n')) {
    if (line.trim().startsWith('```')) {
      list = undefined;
      // The same mark opens and closes a block. Whatever else stands on that line, such as a
      // language name, is dropped.
      if (code) code = undefined;
      else block.append(make('pre', {}, (code = make('code'))));
      continue;
    }
    if (code) {
      code.append(`${line}\n`);
      continue;
    }
    // The fallback to an empty list leaves sign and item undefined when nothing matches. "2.
    // Brass" gives the sign "2." and the item "Brass".
    const [, sign, item] = /^\s*([-*]|\d+\.)\s+(\S.*)$/.exec(line) ?? [];
    if (item) {
      // The first item decides the kind of list; a later item with another sign still joins the
      // open one.
      if (!list) block.append((list = make(/^\d/.test(sign!) ? 'ol' : 'ul')));
      list.append(make('li', {}, ...inline(item)));
      continue;
    }
    // A line that isn't an item ends the list, a blank one included, so the next item starts a new
    // list.
    list = undefined;
    const [, heading] = /^#{1,3}\s+(\S.*)$/.exec(line) ?? [];
    if (heading) block.append(make('h4', {}, ...inline(heading)));
    else if (line.trim()) block.append(make('p', {}, ...inline(line)));
  }
  return block;
}

/** No part of it may read far ahead from many places: what a reply holds may come from anybody. */
const marked =
  /`([^`]+)`|\*\*([^*]+)\*\*|\[([^\]]{1,1000})\]\(((?:https?:\/\/|mailto:)[^\s)]+)\)|(https?:\/\/[^\s<>]+)/gi;

function inline(text: string): (Node | string)[] {
  const parts: (Node | string)[] = [];
  let end = 0;
  for (const { 0: source, 1: code, 2: strong, 3: label, 4: address, 5: bare, index } of text.matchAll(marked)) {
    // The plain text between two matches goes in as a string, not as markup. For "a **b** c" the
    // parts are "a ", a strong element and " c".
    parts.push(text.slice(end, index));
    end = index + source.length;
    if (code) parts.push(make('code', {}, code));
    else if (strong) parts.push(make('strong', {}, strong));
    else if (address) parts.push(link(label!, address) ?? source);
    else {
      // Punctuation that ends a sentence isn't taken into the address, and is put back as text
      // after the link.
      const plain = bare!.replace(/[.,;!]+$/, '');
      parts.push(link(plain, plain) ?? plain, bare!.slice(plain.length));
    }
  }
  return [...parts, text.slice(end)];
}

const open = run((address: string) => call(board.openLink(address)));

function link(label: string, address: string): HTMLElement | undefined {
  // An address that can't be parsed gives no link, and inline then shows the text instead.
  if (!URL.canParse(address)) return undefined;
  const element = make('a', { href: address, title: address }, label);
  element.addEventListener('click', (event) => {
    event.preventDefault();
    void open(address);
  });
  return element;
}
