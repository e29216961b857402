/*
 * Puts one value at a time into a full, valid board and compares the verdict of validateScene with
 * a table. For each row `judge` builds a new board, changes the place that the row names and
 * answers 'valid' or the message of the error, so rows don't depend on one another. Further tests
 * cover values that are no board, a board with several faults, and random boards after random
 * edits. The messages are compared word for word, so rewording one in the validator means changing
 * it here too.
 */
import assert from 'node:assert/strict';
import fc from 'fast-check';
import { test } from 'vitest';
import { makeEdits, randomEdits, randomScene } from '../../tests/random-scene.ts';
import { normalizeLayers } from './layers.ts';
import { validateScene } from './scene-validation.ts';

/**
 * The parts below are used in several places of the board. `everything` clones what it builds from
 * them, because a case such as "items.0.reviewComments.0.end" would otherwise change the constant
 * itself, and with it the boards of later cases.
 */
const box = { x: 0, y: 0, w: 100, h: 100, locked: false };
/**
 * An `end` of null passes. A number must not lie before `start`: with start 1, the case that sets
 * 0.5 is refused.
 */
const comment = { id: 'c', author: 'Ann', text: 'Here', start: 1, end: null, created: 5, resolved: false };
const reply = { id: 'r', author: 'Ben', text: 'Done', created: 6 };
/**
 * The run covers the first four characters of 'Some text'. Its address has the scheme in capitals
 * on purpose: the unchanged board must pass, so a validator that accepted small letters alone
 * would fail the 'valid' cases.
 */
const run = { start: 0, end: 4, key: 'href', value: 'HTTPS://example.com/a' };
const stroke = { type: 'pen', points: [{ x: 0, y: 0 }], width: 3 };

/** A board with one of everything. Each case below changes one place in it. */
const everything = () =>
  structuredClone({
    colorLibraryId: 'colors',
    version: 1,
    items: [
      { id: 'image', type: 'image', name: 'a.png', ...box, layerId: 'low', reviewComments: [comment] },
      {
        id: 'video',
        type: 'video',
        name: 'b.mp4',
        ...box,
        groupId: 'inner',
        videoComments: [{ ...comment, replies: [reply] }],
      },
      { id: 'note', type: 'note', name: 'Note', ...box, text: 'Some text', noteColor: '#E8d9aa', textRuns: [run] },
      {
        id: 'list',
        type: 'note',
        name: 'Checklist',
        ...box,
        checklist: { version: 1, items: [{ id: '1', text: '', checked: false }] },
      },
      { id: 'widget', type: 'note', name: 'Clock', ...box, widget: { version: 1, html: '', css: '', js: '' } },
      { id: 'palette', type: 'note', name: 'Color palette', ...box, palette: { version: 1, colors: ['#112233'] } },
    ],
    annotations: [
      { id: 'pen', ...stroke, opacity: 0.5 },
      { id: 'box', ...stroke, type: 'box', shape: 'ellipse', fill: '#ffffff' },
      { id: 'text', ...stroke, type: 'text', text: 'Hello', fontSize: 24, textWidth: 200 },
      { id: 'timed', ...stroke, parent: 'video', videoStart: 1, videoEnd: 2 },
    ],
    groups: [
      { id: 'outer', name: 'Outer', x: 0, y: 0, collapsed: false },
      { id: 'inner', name: 'Inner', x: 0, y: 0, collapsed: true, manualFrame: true, w: 80, h: 80, parentId: 'outer' },
    ],
    layers: [
      { id: 'low', name: 'Low' },
      { id: 'high', name: 'High', visible: false, parentId: 'low' },
    ],
    camera: { x: 0, y: 0, z: 1 },
  });

/**
 * Stands for a field that is not there, which can have another verdict than null: without `groups`
 * a board is valid, with null it is refused. As a symbol it cannot be mistaken for a value under
 * test.
 */
const absent = Symbol('absent');

/** `place` is a way such as "items.2.textRuns.0.value". */
function judge(place: string, value: unknown): string {
  // A new board for every call, since the change below is made in place.
  const scene = everything();
  // For "items.2.textRuns.0.value" the last step, `value`, is the field to change, and the others
  // lead to the run that owns it. Steps made of digits work as array indexes, because property
  // keys are strings anyway.
  const way = place.split('.');
  const field = way.pop()!;
  const owner = way.reduce((at, step) => (at as Record<string, unknown>)[step], scene as unknown) as Record<
    string,
    unknown
  >;
  // Deleted rather than set to undefined, so that the key itself is gone.
  if (value === absent) delete owner[field];
  else owner[field] = value;
  // Taken after the change, so that the comparison at the end shows what the validator did and not
  // what the case did.
  const before = structuredClone(scene);
  try {
    // The same object must come back, not a copy. Should this assertion fail, its own message
    // becomes the verdict, which matches no sentence in the table, so the case still fails.
    assert.equal(validateScene(scene), scene);
    return 'valid';
  } catch (error) {
    return (error as Error).message;
  } finally {
    // Runs for refused boards too: the validator may not alter what it judges. An error thrown
    // here takes the place of the verdict. The strict comparison counts NaN as equal to NaN, which
    // the case with a NaN position needs.
    assert.deepEqual(scene, before);
  }
}

/**
 * A single line of parents: nested(3) gives '0' at the top, '1' in '0' and '2' in '1', so the
 * count is also the depth. `parentId` comes after `more`, which therefore cannot break the line.
 */
const nested = (levels: number, more = {}) =>
  Array.from({ length: levels }, (_, at) => ({ id: `${at}`, name: '', ...more, parentId: at ? `${at - 1}` : null }));
/**
 * What nested groups need besides id and name; nested layers pass without it.
 */
const openGroup = { x: 0, y: 0, collapsed: false };
/**
 * Mostly used to go one over a limit, as with 201 letters for a layer's name.
 */
const letters = (count: number) => 'x'.repeat(count);

/**
 * Where a limit matters, the value lies just past it: 5001 items, or a width of 79 where the
 * board's own 80 passes. Some rows pin the order of checks: 5001 nulls are reported as too many,
 * not as bad references. 'constructor' is a name that plain objects inherit, so a lookup that
 * counted inherited names would accept it. The 'valid' rows matter as much, for they keep the
 * validator from growing stricter: drawings may share an id, and a `videoComments` field on an
 * image is ignored. Replaced layers and groups keep 'low' or 'inner' where items refer to them and
 * the board should pass.
 */
const cases: [place: string, value: unknown, verdict: string][] = [
  ['camera', null, 'valid'],
  ['localTables', null, 'Invalid local table storage.'],
  ['version', '1', 'This is not a supported Quillfen scene.'],
  ['annotations', absent, 'This is not a supported Quillfen scene.'],
  ['items', Array(5001).fill(null), 'This scene is too large to open.'],
  ['annotations', Array(50_001).fill(null), 'This scene is too large to open.'],

  ['layers', null, 'Invalid layers.'],
  ['layers.0.name', letters(201), 'Invalid layer.'],
  ['layers.0.id', letters(101), 'Invalid layer.'],
  ['layers.1.id', 'low', 'Invalid layer.'],
  ['layers.1.visible', null, 'Invalid layer.'],
  ['layers.1.parentId', '', 'Layer belongs to a missing parent.'],
  ['layers.0.parentId', 'high', 'Invalid layer hierarchy.'],
  ['layers', [{ id: 'low', name: '' }, ...nested(32)], 'valid'],
  ['layers', nested(33), 'Invalid layer hierarchy.'],

  ['items.0', null, 'Invalid reference in scene.'],
  ['items.0', 7, 'Invalid reference in scene.'],
  ['items.1.id', 'image', 'Invalid reference in scene.'],
  ['items.0.type', 'constructor', 'Invalid reference in scene.'],
  ['items.0.rotation', null, 'Invalid reference rotation.'],
  ['items.0.rotation', 100_000_001, 'Invalid reference rotation.'],
  ['items.5.palette.colors', [], 'Invalid palette.'],
  ['items.5.palette.colors', Array(9).fill('#112233'), 'Invalid palette.'],
  ['items.5.widget', { version: 1, html: '', css: '', js: '' }, 'Invalid palette.'],
  ['items.0.widget', null, 'Invalid widget.'],
  ['items.4.widget.js', letters(100_001), 'Invalid widget.'],
  ['items.0.layerId', null, 'Reference belongs to a missing layer.'],
  ['layers', absent, 'Reference belongs to a missing layer.'],
  ['items.3.widget', { version: 1, html: '', css: '', js: '' }, 'Invalid checklist.'],
  ['items.3.checklist.items', Array(2).fill({ id: '1', text: '', checked: false }), 'Invalid checklist.'],
  ['items.3.checklist.items.0.text', letters(4001), 'Invalid checklist.'],
  ['items.2.noteColor', '#fff', 'Invalid note color.'],
  ['items.0.noteColor', '#ffffff', 'Invalid note color.'],
  ['items.0.y', Number.NaN, 'Invalid reference position.'],
  ['items.0.w', '100', 'Invalid reference position.'],
  ['items.0.h', 0, 'Invalid reference size.'],
  ['items.1.thumbnail', 'data:image/jpeg;base64,AA==', 'valid'],
  ['items.1.thumbnail', 'data:image/jpeg;base64,AA==\n', 'Invalid thumbnail.'],
  ['items.1.thumbnail', `data:image/jpeg;base64,${letters(150_000)}`, 'Invalid thumbnail.'],
  ['items.0.videoComments', 'anything', 'valid'],
  ['items.1.videoComments', { length: 0 }, 'Invalid video comments.'],
  ['items.2.videoComments', [], 'Invalid video comments.'],
  ['items.0.reviewComments', [comment, comment], 'Invalid timestamped comment.'],
  ['items.0.reviewComments.0.end', 0.5, 'Invalid timestamped comment.'],
  ['items.0.reviewComments.0.author', letters(81), 'Invalid timestamped comment.'],
  ['items.0.reviewComments.0.shared', null, 'Invalid review note visibility.'],
  ['items.0.reviewComments.0.reviewOrigin', 'mail', 'Invalid review note origin.'],
  ['items.0.reviewComments.0.replies', Array(1001).fill(reply), 'Invalid comment replies.'],
  ['items.1.videoComments.0.replies.0.id', 1, 'Invalid comment reply.'],

  ['groups', absent, 'valid'],
  ['groups', null, 'Invalid groups in scene.'],
  ['groups', Array(5001).fill(null), 'Invalid groups in scene.'],
  ['groups.0.collapsed', absent, 'Invalid group in scene.'],
  ['groups.0.x', 1e300, 'valid'],
  ['groups.1.w', 79, 'Invalid group border.'],
  ['groups.0.manualFrame', true, 'Invalid group border.'],
  ['groups.0.manualFrame', false, 'valid'],
  ['groups.0.visible', 1, 'Invalid group visibility.'],
  ['items.0.groupId', 'gone', 'Reference belongs to a missing group.'],
  ['items.0.groupId', '', 'valid'],
  ['groups.0.parentId', '', 'Group belongs to a missing parent.'],
  ['groups.0.parentId', 'inner', 'Groups cannot contain a cycle.'],
  ['groups', [{ id: 'inner', name: '', ...openGroup }, ...nested(32, openGroup)], 'valid'],
  ['groups', [{ id: 'inner', name: '', ...openGroup }, ...nested(33, openGroup)], 'Group nesting exceeds 32 levels.'],

  ['annotations.0', null, 'Invalid annotation.'],
  ['annotations.2.fontSize', 7.9, 'Invalid font size.'],
  ['items.2.bold', null, 'Invalid text style.'],
  ['annotations.2.textAlign', 'justify', 'Invalid text alignment.'],
  ['items.2.fontFamily', 'arial', 'Invalid font.'],
  ['items.2.textRuns', {}, 'Too many text styles.'],
  ['items.2.textRuns', Array(2001).fill(run), 'Too many text styles.'],
  ['items.2.textRuns.0.end', 0, 'valid'],
  ['items.2.textRuns.0.end', 100_001, 'Invalid text style range.'],
  ['items.2.textRuns.0.start', 0.5, 'Invalid text style range.'],
  ['items.2.textRuns.0.key', 'constructor', 'Invalid text style range.'],
  ['items.2.textRuns.0', null, 'Invalid text style range.'],
  ['items.2.textRuns.0.value', 'https://example.com/a b', 'Invalid text style value.'],
  ['items.2.textRuns.0.value', 'javascript:alert(1)', 'Invalid text style value.'],
  ['items.2.textRuns.0.key', 'bold', 'Invalid text style value.'],

  ['annotations.1.id', 'pen', 'valid'],
  ['annotations.0.rotation', null, 'Invalid drawing rotation.'],
  ['annotations.2.textHeight', 0.5, 'Invalid text box size.'],
  ['annotations.0.fill', '#ffffff', 'Invalid shape fill.'],
  ['annotations.0.shape', 'ellipse', 'valid'],
  ['annotations.0.shape', 'line', 'Invalid shape.'],
  ['annotations.0.type', 'line', 'Invalid annotation.'],
  ['annotations.0', 'pen', 'Invalid annotation.'],
  ['annotations.0.points.0', null, 'Invalid annotation points.'],
  ['annotations.0.points.0.x', Number.POSITIVE_INFINITY, 'Invalid annotation points.'],
  ['annotations.0.width', 0, 'Invalid annotation width.'],
  ['annotations.0.width', 1001, 'Invalid annotation width.'],
  ['annotations.0.opacity', 1.1, 'Invalid annotation opacity.'],
  ['annotations.3.videoEnd', 0.5, 'Invalid video annotation time.'],
  ['annotations.0.videoEnd', 'never', 'valid'],
];

test('a board with one wrong place is refused with the sentence for it', () => {
  // The loop ends at the first wrong verdict, so the message names the place and the value. It is
  // cut to 60 characters because some values are very long, and `?.` is there because
  // JSON.stringify answers undefined for the symbol `absent`.
  for (const [place, value, verdict] of cases)
    assert.equal(judge(place, value), verdict, `${place} = ${JSON.stringify(value)?.slice(0, 60)}`);
});

test('what is no board at all is refused', () => {
  // The exact message matters: reading a field of null without a check would throw as well, but
  // with a TypeError's text.
  for (const value of [null, undefined, 5, 'scene', [], {}])
    assert.throws(() => validateScene(value), { message: 'This is not a supported Quillfen scene.' });
});

test('of several faults the first in order is told', () => {
  // Items, groups and annotations would each be refused on their own. The lists are short enough
  // to pass the check of size, so the sentence about items shows that they are judged before the
  // other two.
  const scene = { ...everything(), items: [null, 5], groups: 7, annotations: [null] };
  assert.throws(() => validateScene(scene), { message: 'Invalid reference in scene.' });
});

test('whatever edits and layers do to a board, it stays valid', () => {
  // The property returns nothing, so a run passes when nothing throws. On a failure fast-check
  // looks for a smaller scene and fewer edits that still fail.
  fc.assert(
    fc.property(randomScene, randomEdits, (scene, edits) => {
      // Judged before any edit, so that a fault in the random board itself is not blamed on the
      // edits.
      validateScene(scene);
      makeEdits(scene, edits, 'new');
      // Validity is asked of the board once its layers are normalized; between the edits and that
      // step nothing is checked.
      validateScene(normalizeLayers(scene));
    }),
  );
});
