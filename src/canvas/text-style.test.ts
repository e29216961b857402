/*
 * Checks which records count as board text, how the look of the three styles is read from a board,
 * and how that look is written back into texts. The first test settles the order that the second
 * relies on, as a style is taken from the first text found.
 */
import { expect, test } from 'vitest';
import { drawing, item } from '../../tests/small-scene.ts';
import type { Annotation, Item } from '../model/scene.ts';
import { applyRoleStyles, boardTexts, roleStyles } from './text-style.ts';

const note = (id: string, more: Partial<Item> = {}): Item => item(id, { type: 'note', ...more });
const text = (id: string, more: Partial<Annotation> = {}): Annotation => drawing(id, { type: 'text', ...more });

test('board text is canvas texts and then notes, but no cards and drawings', () => {
  const scene = {
    items: [note('n'), note('w', { widget: { version: 1, html: '', css: '', js: '' } }), note('i', { type: 'image' })],
    annotations: [text('p', { type: 'pen' }), text('t')],
  };
  expect(boardTexts(scene).map(({ id }) => id)).toEqual(['t', 'n']);
});

test('a style looks like the first text that follows it, and as it comes when none does', () => {
  // Both a and t follow the body style by default. Canvas texts come first, so t decides, and its
  // width of 4 stands for a size of 30.
  const scene = {
    items: [note('a'), note('b', { textRole: 'heading', fontSize: 50, fontFamily: 'Georgia' })],
    annotations: [text('t', { width: 4 })],
  };
  expect(roleStyles(scene)).toEqual({
    heading: { fontFamily: 'Georgia', fontSize: 50 },
    subheading: { fontFamily: 'Segoe UI', fontSize: 24 },
    body: { fontFamily: 'Segoe UI', fontSize: 30 },
  });
});

test('applying a style takes font and size from parts of the text, and nothing else', () => {
  const bold = { start: 0, end: 1, key: 'bold', value: true } as const;
  const plain = note('a', { color: '#112233' });
  const styled = note('b', { textRole: 'heading', textRuns: [bold, { start: 0, end: 1, key: 'fontSize', value: 9 }] });
  // An empty board gives the presets, here 18 for body and 36 for heading.
  const styles = roleStyles({ items: [], annotations: [] });
  applyRoleStyles([plain, styled], styles);
  expect(plain).toEqual(note('a', { color: '#112233', ...styles.body }));
  // The run with a size of its own must go, or that letter would stay at 9; the bold one remains.
  expect(styled).toMatchObject({ ...styles.heading, textRuns: [bold] });
});
