// What a reply is made of. Models write Markdown; this much of it is shown, and all else stays text.

export type Inline =
  | string
  | { kind: 'code'; text: string }
  | { kind: 'strong'; parts: Inline[] }
  | { kind: 'link'; address: string; parts: Inline[] };

/**
 * `source` is what it was read from: a block whose source stayed the same is the same. `start` is where the text begins
 * that it has been read from, alone or with others.
 */
export type Block = { source: string; start: number } & (
  | { kind: 'code'; text: string }
  | { kind: 'heading' | 'paragraph'; text: string }
  | { kind: 'list'; items: string[] }
);

/** `isComing`: the text will go on, and so will code that has only begun. */
export function blocksOf(text: string, isComing = false): Block[] {
  const blocks: Block[] = [];
  let end = 0;
  for (const { 0: source, index } of text.matchAll(/```[\s\S]*?```/g)) {
    blocks.push(...paragraphsIn(text.slice(end, index), end), codeIn(source, source.slice(3, -3), index));
    end = index + source.length;
  }
  const rest = text.slice(end);
  const begun = isComing ? rest.indexOf('```') : -1;
  if (begun < 0) return [...blocks, ...paragraphsIn(rest, end)];
  const code = rest.slice(begun);
  return [...blocks, ...paragraphsIn(rest.slice(0, begun), end), codeIn(code, code.slice(3), end + begun)];
}

/** Those of a coming text that has grown: only its last blocks can have become others. */
export function blocksAfter(before: readonly Block[], text: string): Block[] {
  const start = before.at(-1)?.start ?? 0;
  const last = blocksOf(text.slice(start), true);
  return [
    ...before.slice(
      0,
      before.findIndex((block) => block.start === start),
    ),
    ...last.map((block) => ({ ...block, start: block.start + start })),
  ];
}

/** The first line names the language, unless it is the only one. */
const codeIn = (source: string, inside: string, start: number): Block => ({
  ...{ source, start, kind: 'code' },
  text: inside.replace(/^[^\n]*\n/, '').replace(/\n$/, ''),
});

function paragraphsIn(text: string, from: number): Block[] {
  let start = from;
  return text.split(/(\n\s*\n)/).flatMap((part) => {
    const source = part.replace(/^\s*\n/, '').trimEnd();
    const blocks = source ? blocksIn(source, start) : [];
    start += part.length;
    return blocks;
  });
}

function blocksIn(source: string, start: number): Block[] {
  const lines = source.split('\n');
  // Models write on right below a heading.
  const below = lines.findIndex((line) => !/^#{1,3} /.test(line));
  const headings = (below < 0 ? lines : lines.slice(0, below)).map(
    (line): Block => ({ source: line, start, kind: 'heading', text: line.replace(/^#+ /, '') }),
  );
  return below < 0 ? headings : [...headings, textIn(lines.slice(below), start)];
}

function textIn(lines: readonly string[], start: number): Block {
  const source = lines.join('\n');
  return lines.every((line) => /^[-*] /.test(line))
    ? { source, start, kind: 'list', items: lines.map((line) => line.slice(2)) }
    : { source, start, kind: 'paragraph', text: source };
}

/** No part of it may read far ahead from many places: what a reply holds may come from anybody. */
const marked = /`([^`]+)`|\*\*([^*]+)\*\*|\[([^[\]]+)\]\((https?:\/\/[^\s)]{1,2000})\)/g;

export function inlineOf(text: string): Inline[] {
  const parts: Inline[] = [];
  let end = 0;
  for (const { 0: source, 1: code, 2: strong, 3: label, 4: address, index } of text.matchAll(marked)) {
    if (index > end) parts.push(text.slice(end, index));
    if (code) parts.push({ kind: 'code', text: code });
    else if (strong) parts.push({ kind: 'strong', parts: inlineOf(strong) });
    else parts.push({ kind: 'link', address: address!, parts: inlineOf(label!) });
    end = index + source.length;
  }
  if (end < text.length) parts.push(text.slice(end));
  return parts;
}

/** For other programs, into which a reply is pasted. */
export const htmlOf = (text: string): string => blocksOf(text).map(blockHtml).join('');

function blockHtml(block: Block): string {
  if (block.kind === 'code') return `<pre><code>${escaped(block.text)}</code></pre>`;
  if (block.kind === 'list')
    return `<ul>${block.items.map((item) => `<li>${inlineHtml(inlineOf(item))}</li>`).join('')}</ul>`;
  const tag = block.kind === 'heading' ? 'h3' : 'p';
  return `<${tag}>${inlineHtml(inlineOf(block.text))}</${tag}>`;
}

const inlineHtml = (parts: readonly Inline[]): string =>
  parts
    .map((part) => {
      if (typeof part === 'string') return escaped(part).replaceAll('\n', '<br>');
      if (part.kind === 'code') return `<code>${escaped(part.text)}</code>`;
      if (part.kind === 'strong') return `<strong>${inlineHtml(part.parts)}</strong>`;
      return `<a href="${escaped(part.address)}">${inlineHtml(part.parts)}</a>`;
    })
    .join('');

const entities: Record<string, string> = { '&': '&amp;', '<': '&lt;', '>': '&gt;', '"': '&quot;', "'": '&#39;' };
const escaped = (text: string): string => text.replace(/[&<>"']/g, (sign) => entities[sign]!);
