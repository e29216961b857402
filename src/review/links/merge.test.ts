/*
 * Feeds threads of a review link to applyReviewSync, then checks the comments, notes and drawings
 * that the board holds afterwards. Applying changes the scene in place, so each test goes on with
 * the same scene object and clones whatever it wants to compare with later. Where planReviewSync
 * follows an apply, an empty plan shows that what came from the link isn't sent back to it. The
 * last tests leave the board out and look at how drawingData turns one drawing into a stroke and
 * its style.
 */
import { expect, test } from 'vitest';
import { board, drawing, item } from '../../../tests/small-scene.ts';
import type { Annotation, Item, Scene } from '../../model/scene.ts';
import { validateScene } from '../../model/scene-validation.ts';
import { changeComment, commentsOf, newReply, setComments } from '../comments.ts';
import { applyReviewSync, newsFor } from './merge.ts';
import { planReviewSync } from './plan.ts';
import { drawingData } from './strokes.ts';
import type { Thread } from './threads.ts';

/**
 * A thread as the link delivers it: times of creation are in seconds, and strokes and styles are
 * JSON text, not arrays. Its source is the item that film() puts on the board, so a test names
 * another source only to leave that item.
 */
const thread = (id: string, fields: Partial<Thread> = {}): Thread => ({
  ...{ id, client_id: null, source_id: 'film', author: 'Odile', text: 'Longer, please.', time: 14, end_time: null },
  ...{ created_at: 100, resolved: false, shared: 1, origin: 'guest', version: 1, deleted: false },
  ...{ strokes: '[]', styles: '[]', replies: [] },
  ...fields,
});
const reply = (id: string, text = 'Yes.') => ({ id, client_id: null, author: 'Odile', text, created_at: 200 });
const stroke = { strokes: '[[[0.1,0.2],[0.3,0.4]]]', styles: '[{"color":"#ffffff","width":4,"opacity":1}]' };

const film = (fields: Partial<Item> = {}): Scene => board({ items: [item('film', { type: 'video', ...fields })] });
const notes = ({ items }: Scene) => items.filter(({ type }) => type === 'note');

test('what a guest says stands at its moment, and what he draws on its frame', () => {
  const scene = film();
  const remote = [
    thread('a', { end_time: 16, ...stroke, replies: [reply('r')] }),
    thread('b', { source_id: 'elsewhere' }),
  ];
  // Thread b names an item that isn't on the board. It is counted as missing and skipped before
  // anything is bound or written.
  expect(applyReviewSync(scene, 'link', remote)).toEqual({ added: 1, missing: 1 });
  // Seconds become milliseconds on the way in, so 100 turns into 100_000. The local id is the
  // review prefix followed by the thread's id, which is how later tests address these comments.
  expect(commentsOf(scene.items[0]!)).toEqual([
    {
      ...{ id: 'review-a', author: 'Odile', text: 'Longer, please.', start: 14, end: 16, created: 100_000 },
      ...{ resolved: false, shared: true, reviewOrigin: 'guest' },
      replies: [{ id: 'r', author: 'Odile', text: 'Yes.', created: 200_000 }],
    },
  ]);
  expect(scene.annotations).toMatchObject([
    {
      id: 'review-drawing-a-0',
      parent: 'film',
      videoStart: 14,
      videoEnd: 16,
      points: [
        { x: 0.1, y: 0.2 },
        { x: 0.3, y: 0.4 },
      ],
    },
  ]);
  // Nothing of it is news for the link.
  expect(planReviewSync(scene, 'link', remote, new Set(['film']))).toEqual([]);
});

test('a drawing on a range that ends where it starts is shown for a moment all the same', () => {
  const scene = film();
  const remote = [thread('a', { end_time: 14, ...stroke })];
  applyReviewSync(scene, 'link', remote);
  // An end of 14 isn't after the start of 14, so the drawing gets one second and ends at 15.
  expect(scene.annotations).toMatchObject([{ videoStart: 14, videoEnd: 15 }]);
  // The longer range isn't sent back, since a drawing counts as changed only by its strokes and
  // styles, not by its times.
  expect(planReviewSync(scene, 'link', remote, new Set(['film']))).toEqual([]);
});

test('comments on what has none of its own become notes beside it, which keep what the user writes into them', () => {
  const scene = board({ items: [item('plan', { type: 'pdf', x: 10, y: 20 })] });
  const remote = [
    thread('a', { source_id: 'plan' }),
    thread('b', { source_id: 'plan', text: 'And this.', resolved: true }),
  ];
  applyReviewSync(scene, 'link', remote);
  // The first note stands 24 to the right of the item: 10 + 100 + 24 = 134. Each note added in the
  // same run goes 24 further down, so the second is at 20 + 24 = 44.
  expect(notes(scene)).toMatchObject([
    { id: 'review-a', name: 'Review: plan', text: 'Odile - Longer, please.', x: 134, y: 20, w: 300, h: 180 },
    { id: 'review-b', text: 'Odile - And this.\n✓ Resolved', y: 44 },
  ]);
  notes(scene)[0]!.text += '\nAsk Juno.';
  const answered = remote.map((each) => ({ ...each, version: 2, replies: [reply('r')] }));
  applyReviewSync(scene, 'link', answered);
  // The first note no longer matches the start of the thread's text, so it is kept whole and only
  // the new reply is appended. The second is untouched apart from its mark, which is left out of
  // the comparison, so it is written anew with the mark before the replies.
  expect(notes(scene).map(({ text }) => text)).toEqual([
    'Odile - Longer, please.\nAsk Juno.\nOdile: Yes.',
    'Odile - And this.\n✓ Resolved\nOdile: Yes.',
  ]);
});

test('a link that has ended changes nothing that was done on the board since', () => {
  const scene = film();
  const remote = [thread('kept'), thread('gone')];
  applyReviewSync(scene, 'link', remote);
  const video = scene.items[0]!;
  const own = newReply('Mara', 'Done.', 'own', 1);
  changeComment(video, 'review-kept', { resolved: true, replies: [own] });
  setComments(
    video,
    commentsOf(video).filter(({ id }) => id !== 'review-gone'),
  );
  // A copy, because the apply below may change the comments themselves.
  const here = structuredClone(commentsOf(video));

  // Both threads are still at version 1, which the board has already taken in. Applying them
  // regardless would bring back the comment that was deleted here.
  expect(newsFor(scene, 'link', remote)).toEqual([]);
  // Said just before the end: it comes, and everything else stays.
  const last = [thread('kept', { version: 2, replies: [reply('r')] }), thread('gone')];
  applyReviewSync(scene, 'link', newsFor(scene, 'link', last));
  // The comment stays resolved, because that was changed here and the link still says what it said
  // last time. Replies from the link come first, and those not yet sent follow.
  expect(commentsOf(video)).toEqual([{ ...here[0]!, replies: [expect.objectContaining({ id: 'r' }), own] }]);
});

test('whatever a link holds, the board can still be saved', () => {
  const long = 'x'.repeat(5000);
  const strange = [
    thread('long', {
      author: long,
      text: long,
      replies: Array.from({ length: 1200 }, (_, at) => reply(`r${at}`, long)),
    }),
    thread('numbers', { time: null as never, end_time: -5, created_at: Number.NaN }),
    thread('infinite', { time: Infinity, end_time: 1e300 }),
    thread('drawn', { strokes: '[[[5,-3],["a",1],null],[],7]', styles: '[{"color":"red","width":0,"opacity":9}]' }),
    thread('torn', { strokes: '[[[0.1', styles: '' }),
    thread('none', { author: null as never, text: 7 as never, replies: null as never, strokes: null as never }),
  ];
  const scene = film();
  // One item without comments of its own per thread, so that each odd thread also goes through the
  // writing of notes.
  for (const each of strange) scene.items.push(item(`plan ${each.id}`, { type: 'pdf' }));
  // The second round needs ids of its own, or its threads would be taken for those already bound
  // to the film.
  applyReviewSync(scene, 'link', [
    ...strange,
    ...strange.map((each) => ({ ...each, id: `${each.id} 2`, source_id: `plan ${each.id}` })),
  ]);
  expect(() => validateScene(structuredClone(scene))).not.toThrow();
  // Odd fields don't cost a thread its place: all six become comments.
  expect(commentsOf(scene.items[0]!)).toHaveLength(strange.length);
});

test('a board that has forgotten its bindings takes its own drawings and comments for what they are', () => {
  const scene = film({ videoComments: [] });
  scene.annotations.push(drawing('line', { parent: 'film', baseWidth: 100, points: [{ x: 0, y: 0 }] }));
  // Made by the same function that planning uses, so the thread holds exactly what the board would
  // send for this line.
  const sent = drawingData(scene.annotations[0]!, scene.items[0]!)!;
  const remote = [
    thread('a', {
      client_id: 'drawing:line',
      strokes: JSON.stringify([sent.stroke]),
      styles: JSON.stringify([sent.style]),
    }),
    thread('b', stroke),
  ];
  applyReviewSync(scene, 'link', remote);
  const before = structuredClone({ items: scene.items, annotations: scene.annotations });
  // Drops what ties threads to the board. The second apply has to find the line by its client id
  // and the guest's things by their ids, or they would appear twice.
  delete scene.reviewThreads;
  applyReviewSync(scene, 'link', remote);
  expect({ items: scene.items, annotations: scene.annotations }).toEqual(before);
  expect(planReviewSync(scene, 'link', remote, new Set(['film']))).toEqual([]);
});

test('comments and drawings of the board go to the link once, a hundred changes at a time', () => {
  const comment = (id: string, fields = {}) => ({
    ...{ id, author: 'Mara', text: id, start: 1, created: 1, resolved: false, replies: [] },
    ...fields,
  });
  const scene = film({
    videoComments: [comment('new'), comment('internal', { shared: false }), comment('review-old')],
  });
  scene.annotations.push(
    ...Array.from({ length: 150 }, (_, at) => drawing(`line${at}`, { parent: 'film', videoStart: 2, videoEnd: 3 })),
    drawing('words', { type: 'text', text: 'No', parent: 'film' }),
    drawing('elsewhere'),
  );
  const first = planReviewSync(scene, 'link', [], new Set(['film']));
  // The comment and 99 of the lines fill the hundred. The list is cut only after everything has
  // been noted as begun, so the next plan finds its creates among the pending bindings.
  expect(first).toHaveLength(100);
  expect(first.slice(0, 2)).toMatchObject([
    { kind: 'create', clientId: 'new', time: 1, end: null },
    { clientId: 'drawing:line0', author: 'Board annotation', text: 'Drawing · pen', time: 2, end: 3 },
  ]);
  // Nobody has answered: the same things are said again, and no others.
  expect(planReviewSync(scene, 'link', [], new Set(['film'])).map(({ clientId }) => clientId)).toEqual(
    first.map(({ clientId }) => clientId),
  );
});

test('a box goes along its corners from where it was begun', () => {
  const points = [
    { x: 0.8, y: 0.6 },
    { x: 0.2, y: 0.2 },
  ];
  const { stroke } = drawingData(drawing('a', { type: 'box', points }), item('film', { w: 100, h: 100 }))!;
  // Rounded, so that tiny floating-point remainders don't count. The path ends on its first
  // corner, which closes the box.
  expect(stroke.map((point) => point.map((at) => Number(at.toFixed(3))))).toEqual([
    ...[[0.8, 0.6], [0.2, 0.6], [0.2, 0.2], [0.8, 0.2]], // biome-ignore format: corners
    [0.8, 0.6],
  ]);
});

// Each row gives a name, the fields that differ, the number of points expected and the part of the
// style that matters. Thinning 1000 points to 334 fits keeping every third, from 0 to 999.
test.each<[string, Partial<Annotation>, number, Partial<{ width: number; opacity: number }>]>([
  ['an arrow is a shaft with two barbs', { type: 'arrow' }, 5, {}],
  ['a box is closed', { type: 'box' }, 5, {}],
  ['a triangle stays one', { type: 'box', shape: 'triangle' }, 4, {}],
  ['a highlighter is wide and faint', { type: 'highlighter', width: 2 }, 2, { width: 10, opacity: 0.35 }],
  ['a line is as bold as on the board', { baseWidth: 480, width: 4 }, 2, { width: 8 }],
  ['a long stroke is thinned', { points: Array.from({ length: 1000 }, (_, x) => ({ x: x / 999, y: 0 })) }, 334, {}],
])('%s', (_, fields, points, style) => {
  const shown = drawingData(
    drawing('a', {
      points: [
        { x: 0.2, y: 0.2 },
        { x: 0.8, y: 0.6 },
      ],
      ...fields,
    }),
    item('film', { w: 960, h: 540 }),
  )!;
  expect(shown.stroke).toHaveLength(points);
  expect(shown.style).toMatchObject(style);
  // Only the thinned stroke has more than five points; its last one must survive, or the line
  // would end short.
  if (points > 5) expect(shown.stroke.at(-1)).toEqual([1, 0]);
});
