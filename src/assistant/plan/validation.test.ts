/*
 * Runs validatePlan on plans built by small helpers, without any board. One test holds plans at
 * the edges of what is allowed and expects each back as the same object; the other pairs plans
 * that break a rule with the exact sentence of the refusal. The last test pins the number of
 * action kinds. Whoever changes a limit or a sentence in the validation has to change the matching
 * row here.
 */
import { expect, test } from 'vitest';
import { actionKinds } from './actions.ts';
import { validatePlan } from './validation.ts';

/**
 * The summary is a valid one, so a refusal in a case built with this comes from its actions.
 */
const plan = (...actions: unknown[]) => ({ summary: 'Tidy up', actions });
const point = { x: 0, y: 0 };
/**
 * Makes texts of an exact length, mostly one character past a limit: 4001 for a summary that may
 * have 4000.
 */
const long = (length: number) => 'x'.repeat(length);

test('a plan that fits is answered as it was given, with what the core added to it', () => {
  // Limits belong to the allowed range: 40 actions, x at -100,000, w at 40 and h at 4000 all pass.
  // Empty texts pass too where the field only has to be a text, such as a note's text or the
  // section ID that rows move to.
  const accepted = [
    plan(),
    plan(...Array.from({ length: 40 }, () => ({ kind: 'note', text: '' }))),
    { ...plan({ kind: 'import-media', importIds: ['i'] }), excludedImportIds: ['j'] },
    plan({ kind: 'note', text: 'Hi', x: -100_000, w: 40, h: 4000 }),
    plan({ kind: 'move', id: 'a' }),
    plan({ kind: 'command', command: 'zoomReset' }),
    plan({ kind: 'table-move-rows', ids: ['r'], sectionId: '' }),
    plan({ kind: 'table-column', name: 'Mood', fieldType: 'choice', options: ['Calm'] }),
    plan({ kind: 'checklist', items: [''] }),
    plan({ kind: 'group' }),
    plan({ kind: 'dropbox-upload', assetIds: ['a'], folder: '' }),
    plan({ kind: 'drawing', shape: 'text', text: 'Hi', points: [point, point] }),
    plan({ kind: 'widget', html: '', css: '', js: '' }),
  ];
  // toBe compares identity, so a copy with equal content would fail. That is also how
  // excludedImportIds, which is no action, is shown to survive.
  for (const given of accepted) expect(validatePlan(given)).toBe(given);
});

test('a plan that does not fit is refused whole, in one sentence', () => {
  const proposal = 'The AI returned an invalid proposal.';
  const drawing = 'Invalid drawing.';
  const dimensions = 'Invalid layout dimensions.';
  const upload = 'Dropbox uploads require nonempty assetIds from board context and a full destination folder path.';
  // Most rows break one rule only, because the first broken rule decides the sentence. Some sizes
  // are measured as JSON, where quotes count: a cell of 12,000 letters takes 12,002 characters and
  // is refused. JSON.parse is needed for the row with "__proto__", since in an object literal that
  // key would not become an entry. The row with y as null shows that a default stands in for a
  // missing field only. In the row with two notes the first is fine, and the second still refuses
  // the whole plan.
  const cases: [unknown, string][] = [
    [null, proposal],
    [{ summary: 5, actions: [] }, proposal],
    [{ summary: long(4001), actions: [] }, proposal],
    [plan(...Array(41).fill({ kind: 'note', text: '' })), proposal],
    [plan(null), 'Unsupported AI action.'],
    [plan({ kind: 'resize' }), 'Unsupported AI action.'],
    [plan({ kind: 'note', text: '' }, { kind: 'note' }), 'Invalid note.'],
    [plan({ kind: 'note', text: '', sectionId: long(101) }), 'Invalid section ID.'],
    [plan({ kind: 'note', text: '', w: 39 }), dimensions],
    [plan({ kind: 'note', text: '', h: 4001 }), dimensions],
    [plan({ kind: 'note', text: '', x: 100_001 }), dimensions],
    [plan({ kind: 'note', text: '', y: null }), dimensions],
    [plan({ kind: 'move' }), 'Invalid item.'],
    [plan({ kind: 'command', command: 'print' }), 'Unsupported command.'],
    [plan({ kind: 'table-move-rows', ids: ['r'] }), 'Choose a section ID or empty string.'],
    [plan({ kind: 'table-move-rows', ids: Array(1001).fill('r') }), 'Choose current row or section IDs.'],
    [plan({ kind: 'table-reorder-sections', ids: [''] }), 'Choose current row or section IDs.'],
    [plan({ kind: 'table-batch', batch: long(250_000) }), 'Table edit too large.'],
    [plan({ kind: 'table-column', name: 'Mail', fieldType: 'email' }), 'Invalid table column.'],
    [plan({ kind: 'table-column', name: 'Mood', fieldType: 'choice', options: [' '] }), 'Invalid table column.'],
    [plan({ kind: 'table-row', values: [] }), 'Invalid table row.'],
    [plan({ kind: 'table-row', values: JSON.parse('{"__proto__": 1}') }), 'Invalid table row.'],
    [plan({ kind: 'table-row', values: { Name: long(12_000) } }), 'Invalid table row.'],
    [
      plan({ kind: 'table-row', values: Object.fromEntries(Array.from({ length: 41 }, (_, at) => [at, at])) }),
      'Invalid table row.',
    ],
    [plan({ kind: 'select', collection: 'items', ids: [] }), 'Choose current board object IDs and their collection.'],
    [plan({ kind: 'select', collection: 'items', ids: ['a'], color: 'red' }), 'Invalid object color.'],
    [plan({ kind: 'fit-groups', groupIds: ['g'], name: long(81) }), 'Invalid object name.'],
    [plan({ kind: 'align', itemIds: ['a'] }), 'Choose an alignment.'],
    [plan({ kind: 'import-media', importIds: [] }), 'Invalid project import.'],
    [plan({ kind: 'import-media', importIds: ['i'], category: 5 }), 'Invalid import category.'],
    [plan({ kind: 'dropbox-upload', assetIds: ['a'], folder: 'Shots' }), upload],
    [plan({ kind: 'dropbox-upload', assetIds: [''], folder: '/Shots' }), upload],
    [plan({ kind: 'palette', colors: Array(9).fill('#112233') }), 'Invalid palette.'],
    [plan({ kind: 'palette', colors: ['#11223g'] }), 'Invalid palette.'],
    [
      plan({ kind: 'widget', html: '', css: '', js: long(100_001) }),
      'Widget code must be under 100,000 characters per editor.',
    ],
    [plan({ kind: 'checklist', items: Array(101).fill('') }), 'Invalid checklist.'],
    [plan({ kind: 'checklist', items: [long(2001)] }), 'Invalid checklist.'],
    [plan({ kind: 'drawing', shape: 'pen', points: [point] }), drawing],
    [plan({ kind: 'drawing', shape: 'pen', points: [point, { x: 100_001, y: 0 }] }), drawing],
    [plan({ kind: 'drawing', shape: 'text', points: [point, point] }), drawing],
    [plan({ kind: 'drawing', shape: 'star', points: [point, point] }), drawing],
    [plan({ kind: 'group', memberIds: [5] }), 'Invalid group members.'],
    [plan({ kind: 'reference' }), 'Invalid media reference.'],
  ];
  // The plan labels a failure, cut to 200 characters because some plans are hundreds of thousands
  // long. The message is compared as a whole; a bare string given to toThrow would also match a
  // part of it.
  for (const [given, sentence] of cases)
    expect(() => validatePlan(given), JSON.stringify(given)?.slice(0, 200)).toThrow(
      expect.objectContaining({ message: sentence }),
    );
});

// The set leaves out duplicates, so a kind listed twice doesn't hide one that was dropped. A new
// kind needs a new number here.
test('there are 51 kinds of actions', () => expect(new Set(actionKinds).size).toBe(51));
