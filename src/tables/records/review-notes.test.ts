/*
 * Checks which reviewers' notes a record collects from the board, in what order, and how they
 * shrink to one line. One shared scene holds the repeats and exceptions, and the record reaches
 * its items by version, link and cell.
 */
import { expect, test } from 'vitest';
import { board, item } from '../../../tests/small-scene.ts';
import { notesPreview, rowReviewNotes } from './review-notes.ts';

const comment = (id: string, text = id, resolved = false) => {
  return { id, text, resolved, author: 'Ana', start: 0, created: 0 };
};
const thread = (sourceId: string, localId: string, remoteId: string, kind = 'comment') => {
  return { sourceId, localId, remoteId, kind, resolved: true };
};
/**
 * Threads 8 and 9 lead to the same note, one by its id and the other by its reviewSource, so it
 * must appear once. Thread 7 is about a video and 6 is a drawing, so neither adds a note.
 */
const scene = board({
  items: [
    item('photo', { assetId: 'f1', reviewComments: [comment('c1')] }),
    item('cut', { assetId: 'f2', type: 'video', videoComments: [comment('c2'), comment('c2')] }),
    item('page', { assetId: 'f3', type: 'pdf' }),
    item('review-9', { type: 'note', text: 'Guest - Nice', reviewSource: 'review-9' }),
  ],
  reviewThreads: {
    one: { 9: thread('page', 'gone', '9'), 8: thread('page', 'review-9', '8'), 7: thread('cut', 'review-9', '7') },
    two: { 6: thread('page', 'review-9', '6', 'drawing') },
  },
});

test('a record has the notes on its versions, its links and what its cells name', () => {
  const row = {
    id: 'r1',
    values: { a: 'page', b: 'photo', c: 'cut' },
    versions: [{ itemId: 'cut', assetId: 'f2', name: '', number: 3, createdAt: 0 }],
    links: [{ id: 'page', kind: 'item' } as const],
  };
  // The version comes first, then the link, then the cells. All three items are also named by
  // cells, yet cut and page aren't repeated, and cut keeps its number 3.
  expect(rowReviewNotes(scene, row)).toEqual([
    { ...comment('c2'), itemId: 'cut', assetName: 'cut', version: 3 },
    { id: 'review-9', itemId: 'page', assetName: 'page', text: 'Guest - Nice', author: 'Review', resolved: true },
    { ...comment('c1'), itemId: 'photo', assetName: 'photo' },
  ]);
  expect(rowReviewNotes(scene, { id: 'r2', values: {} })).toEqual([]);
});

test('the notes are told in one line', () => {
  const notes = (...texts: string[]) =>
    texts.map((text) => ({ ...comment(text, text, text === 'Done'), itemId: 'a', assetName: 'a' }));
  expect(notesPreview([])).toBe('No review notes');
  expect(notesPreview(notes(' Too \n dark '))).toBe('1 note · 1 open — Too dark');
  expect(notesPreview(notes('Done', 'Cut', 'More'))).toBe('3 notes · 2 open — Done · Cut');
  // The full line would have 222 characters. Above 150 it is cut to 147 and an ellipsis is added,
  // which gives 148.
  const long = notesPreview(notes('a'.repeat(100), 'b'.repeat(100)));
  expect([long.length, long.at(-1)]).toEqual([148, '…']);
});
