// Between the markup of messages and the styled text that the composer edits. Nothing is ever escaped: signs that
// somebody types go out as they are, and what looks like markup is markup.

import { pieces } from '../text/pieces.ts';
import { formatRange, type Runs } from '../text/runs.ts';
import { formatted, type Piece } from './text-format.ts';

export type Composed = { text: string; textRuns: Runs };

/** Code keeps the signs around it, since the editor has no look for it; a link is its address. */
export function composeModel(text: string): Composed {
  const model: Composed = { text: '', textRuns: [] };
  const add = (piece: Piece): void => {
    const start = model.text.length;
    if ('content' in piece) {
      piece.content.forEach(add);
      model.textRuns = formatRange(model.textRuns, start, model.text.length, piece.type, true);
    } else if (piece.type === 'text') model.text += piece.text;
    else if (piece.type === 'link') model.text += piece.address;
    else if (piece.type === 'break') model.text += '\n';
    else if (piece.type === 'code') model.text += `\`${piece.text}\``;
    // No line break is told before it. Single signs would make one of its lines alone code, beside other text.
    else model.text += `${start ? '\n' : ''}\`\`\`\n${piece.text}\n\`\`\``;
  };
  formatted(text).forEach(add);
  return model;
}

/** The outermost first. */
const marks = { bold: '**', italic: '_', underline: '++', strike: '~~' } as const;
type Mark = keyof typeof marks;

/** Marks end with their line, and begin again on the next. */
export function composeText(model: { text?: string; textRuns?: Runs }): string {
  let written = '';
  let open: readonly Mark[] = [];
  const change = (wanted: readonly Mark[]): void => {
    const differs = open.findIndex((mark, i) => mark !== wanted[i]);
    const common = differs < 0 ? open.length : differs;
    for (const mark of open.slice(common).reverse()) written += marks[mark];
    for (const mark of wanted.slice(common)) written += marks[mark];
    open = wanted;
  };
  for (const { text, look } of pieces(model))
    for (const part of text.split(/(\n+)/)) {
      if (!part) continue;
      change(part.startsWith('\n') ? [] : (Object.keys(marks) as Mark[]).filter((mark) => look[mark]));
      written += part;
    }
  change([]);
  return written;
}
