// How texts on a board look unless they say otherwise, and the board's three text styles. Board text is every
// canvas text and every note that is neither a widget nor a palette card.

import { readableInk } from '../model/colors.ts';
import { textFontSize } from '../model/drawings.ts';
import type { Annotation, Font, Item, Scene, TextStyle } from '../model/scene.ts';

export type TextRole = NonNullable<TextStyle['textRole']>;

export const presets: Readonly<Record<TextRole, { readonly fontSize: number; readonly bold: boolean }>> = {
  heading: { fontSize: 36, bold: true },
  subheading: { fontSize: 24, bold: true },
  body: { fontSize: 18, bold: false },
};
export const textRoles = Object.keys(presets) as TextRole[];

export const noteColor = '#e8d9aa';
/** What a checklist is written in: its own colour, or what can be read on its card. */
export const checklistInk = (item: Item): string => item.color ?? readableInk(item.noteColor ?? noteColor);
export const textColor = '#b7ee85';

export type BoardText = Item | Annotation;

export const isNote = (record: BoardText): record is Item => record.type === 'note';

/** A note, or a canvas text: what the text format bar is for. */
export const isBoardText = (record: BoardText): boolean =>
  record.type === 'text' || (isNote(record) && !record.widget && !record.palette);

/** In world units. */
export const fontSize = (record: BoardText): number =>
  'width' in record ? textFontSize(record) : (record.fontSize ?? 18);

type Records = Pick<Scene, 'items' | 'annotations'>;

export const boardTexts = ({ items, annotations }: Records): BoardText[] =>
  [...annotations, ...items].filter(isBoardText);

export type RoleStyle = { fontFamily: Font; fontSize: number };

/** What each style looks like on this board: like the first text that follows it. */
export function roleStyles(scene: Records): Record<TextRole, RoleStyle> {
  const texts = boardTexts(scene);
  const style = (role: TextRole): RoleStyle => {
    const first = texts.find((text) => (text.textRole ?? 'body') === role);
    return { fontFamily: first?.fontFamily ?? 'Segoe UI', fontSize: first ? fontSize(first) : presets[role].fontSize };
  };
  return { heading: style('heading'), subheading: style('subheading'), body: style('body') };
}

/** Gives texts the font and size of the style they follow, parts that had their own included. */
export function applyRoleStyles(texts: readonly BoardText[], styles: Record<TextRole, RoleStyle>): void {
  for (const text of texts) {
    Object.assign(text, styles[text.textRole ?? 'body'] ?? styles.body);
    const runs = text.textRuns?.filter((run) => run.key !== 'fontFamily' && run.key !== 'fontSize');
    if (runs && runs.length !== text.textRuns!.length) text.textRuns = runs;
  }
}
