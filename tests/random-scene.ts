// Random small boards and random edits of them, for tests of what holds on every board.

import fc from 'fast-check';
import { changeRow, checklistName, checklistText, removeRow } from '../src/model/rows.ts';
import {
  type Collection,
  collections,
  type Group,
  type Item,
  type Layer,
  limits,
  type Scene,
} from '../src/model/scene.ts';
import { chain } from '../src/model/scene-index.ts';
import { startOf } from '../src/model/start-of.ts';
import { formatRange, shiftRuns } from '../src/text/runs.ts';

/**
 * Describes random boards and edits with fast-check and turns them into plain scenes. A record is
 * drawn together with two numbers that say what it links to; these become ids only when the whole
 * board exists, because a record may link to a later one. Making a board and editing one both end
 * in the same mending step, so tests get boards without dangling links or circles. Positions are
 * drawn as small numbers and fitted to the length of a list with a remainder, so they still mean
 * something when a list gets shorter.
 */
const flag = fc.boolean();
/**
 * Multiples of 25 between -500 and 500. So coarse a grid makes records often share an edge or a
 * place.
 */
const place = fc.integer({ min: -20, max: 20 }).map((steps) => steps * 25);
const size = fc.integer({ min: 1, max: 8 }).map((steps) => steps * 50);
const color = fc.constantFrom('#b7ee85', '#e8d9aa', '#1D3557');
const name = fc.constantFrom('photo.png', 'Note', 'n'.repeat(255), '');
const points = fc.array(fc.record({ x: place, y: place }), { minLength: 1, maxLength: 4 });
/** One of them leaves no room in a row. */
const text = fc.constantFrom('', 'oak', 'oak ash', 'elm '.repeat(1000));
/**
 * A run starts at 0 to 4 and ends at 9, so it is never empty, but it can reach past the end of a
 * text such as 'Note', and runs can overlap.
 */
const textRuns = fc.array(fc.record({ start: fc.nat(4), end: fc.constant(9), key: fc.constant('bold'), value: flag }));
/** Says which of the records that are there is meant, if any. */
const choice = fc.option(fc.nat(6), { nil: undefined });

const box = { x: place, y: place, w: size, h: size };
const item = fc.oneof(
  some({ type: fc.constantFrom('image', 'file'), name, ...box, locked: flag }, { rotation: place }),
  some(
    { type: fc.constant('video'), name, ...box, locked: flag },
    {
      playback: fc.record({ time: place, muted: flag }),
      thumbnail: fc.constant('data:image/jpeg;base64,/9j/wAALCAABAAEBAREA'),
    },
  ),
  some(
    { type: fc.constant('note'), name, ...box, locked: flag },
    { text: name, noteColor: color, bold: flag, textRuns },
  ),
  some({
    ...{ type: fc.constant('note'), name, ...box, locked: flag },
    checklist: fc
      .uniqueArray(fc.record({ id: fc.constantFrom('r0', 'r1', 'r2'), text, checked: flag }), {
        ...{ minLength: 1, selector: ({ id }) => id },
      })
      .map((items) => ({ version: 1, items })),
  }),
  some({
    ...{ type: fc.constant('note'), name, ...box, locked: flag },
    widget: fc.record({ version: fc.constant(1), html: text, css: text, js: text }),
  }),
);
const drawing = some(
  { type: fc.constantFrom('pen', 'arrow', 'box', 'text'), points, width: fc.constantFrom(1, 3, 1000) },
  { color, opacity: fc.constantFrom(0, 0.5, 1), locked: flag, rotation: place },
);
const group = some(
  { name: fc.constant('Group'), x: place, y: place, collapsed: flag },
  { keepEmpty: flag, visible: flag, locked: flag, color },
);
const layer = some({ name: fc.constant('Layer') }, { visible: flag, locked: flag, auto: flag });

/**
 * Gives a pair of the fields and the link choices. The choices stay outside the fields, so they
 * never end up in the scene themselves. An optional field may be missing altogether, which is not
 * the same as being undefined.
 */
function some(required: Record<string, fc.Arbitrary<unknown>>, optional: Record<string, fc.Arbitrary<unknown>> = {}) {
  const links = { first: choice, second: choice };
  return fc.tuple(fc.record({ ...required, ...optional }, { requiredKeys: Object.keys(required) }), fc.record(links));
}

/** Any board that can be opened. Its layers and items need not be in order yet. */
export const randomScene: fc.Arbitrary<Scene> = fc
  .record({
    items: fc.array(item, { maxLength: 6 }),
    groups: fc.array(group, { maxLength: 6 }),
    annotations: fc.array(drawing, { maxLength: 5 }),
    layers: fc.array(layer, { maxLength: 5 }),
  })
  .map((lists) => {
    // The cast holds only once the loop below has filled the four lists.
    const scene = { colorLibraryId: 'colors', version: 1, camera: { x: 0, y: 0, z: 1 } } as Scene;
    for (const collection of collections)
      Object.assign(scene, {
        [collection]: lists[collection].map(([fields], at) => ({ id: `${collection[0]}${at}`, ...fields })),
      });
    // A second pass, since a link needs the ids of all records: i0 may belong to the last group.
    // Ids are the first letter of the collection and the position, and as the four letters differ,
    // no id occurs twice on the board.
    for (const collection of collections)
      for (const [at, [, links]] of lists[collection].entries()) link(scene, collection, at, links.first, links.second);
    // As it comes from a file, with plain objects only.
    return JSON.parse(JSON.stringify(mended(scene)));
  });

/**
 * The order counts: the first choice goes to the first field and the second to the second. Groups
 * have one field and leave the second choice unused.
 */
const links = {
  items: ['groupId', 'layerId'],
  groups: ['parentId'],
  annotations: ['groupId', 'parent'],
  layers: ['parentId', 'owner'],
} as const;
/**
 * `parentId` is missing here because it points into the record's own collection, which the callers
 * handle themselves.
 */
const linked = { groupId: 'groups', layerId: 'layers', parent: 'items', owner: 'items' } as const;

type Records = Record<string, unknown>[];

/**
 * Sets or clears all links of one record. Choice 5 among 3 targets takes the one at 5 % 3 = 2.
 * Without a choice, or without targets, the field is deleted, so an old link goes away too. A
 * record can become its own parent here; callers have to mend the scene afterwards.
 */
function link(scene: Scene, collection: Collection, at: number, ...choices: (number | undefined)[]): void {
  const record = (scene[collection] as Records)[at];
  if (!record) return;
  for (const [nth, field] of links[collection].entries()) {
    const targets = scene[field === 'parentId' ? collection : linked[field]];
    const target = choices[nth] === undefined ? undefined : targets[choices[nth] % (targets.length || 1)];
    if (target) record[field] = target.id;
    else delete record[field];
  }
}

/** No record names one that isn't there, and nothing lies within itself. */
function mended(scene: Scene): Scene {
  // Dangling links go first. Only then does a parent at the end of a chain prove a circle, and not
  // just a parent that is gone.
  for (const collection of collections)
    for (const record of scene[collection] as Records)
      for (const field of links[collection]) {
        const targets = scene[field === 'parentId' ? collection : linked[field]];
        if (field in record && !targets.some((target) => target.id === record[field])) delete record[field];
      }
  for (const collection of ['groups', 'layers'] as const) {
    // The map holds the records themselves and no copies, so a parent deleted in the loop is gone
    // for the chains that follow. With g0 in g1 and g1 in g0, g0 loses its parent, and g1 then
    // keeps its own.
    const byId = new Map<string, Group | Layer>(scene[collection].map((record) => [record.id, record]));
    // Only a chain that runs in a circle ends at a record with a parent.
    for (const record of scene[collection]) if (chain(byId, record.id).at(-1)!.parentId) delete record.parentId;
  }
  return scene;
}

/**
 * 'write' stands here twice so that it is drawn twice as often as any other edit.
 */
const edits = ['move', 'style', 'unstyle', 'nested', 'link', 'restack', 'remove', 'add', 'write', 'write'] as const;

/** A few edits that somebody makes before the next undo step is taken. */
export const randomEdits = fc.array(
  fc.record({
    edit: fc.constantFrom(...edits),
    collection: fc.constantFrom(...collections),
    at: fc.nat(6),
    to: fc.nat(6),
    also: choice,
  }),
  { maxLength: 6 },
);

type Edits = typeof randomEdits extends fc.Arbitrary<infer T> ? T : never;

/** Makes the edits in place, the way the board does. New records get ids that begin with `by`. */
export function makeEdits(scene: Scene, list: Edits, by: string): void {
  for (const [nth, { edit, collection, at: wanted, to, also }] of list.entries()) {
    const records = scene[collection] as Records;
    // With 4 records, a wanted 6 means the one at 2. In an empty list `record` is undefined, and
    // then only 'add' does anything.
    const at = wanted % (records.length || 1);
    const record = records[at];
    // A new record is a shallow copy of the one at `at`, links included, and shares its nested
    // values. The blank one serves an empty list only. The id is unique as long as each call on a
    // scene brings another `by`.
    if (edit === 'add') records.splice(to, 0, { ...(record ?? blank[collection]), id: `${by}${nth}` });
    else if (!record) continue;
    else if (edit === 'move') record.x = to * 100;
    else if (edit === 'style') record['locked'] = to % 2 > 0;
    else if (edit === 'unstyle') delete record['locked'];
    else if (edit === 'nested') record[collection === 'annotations' ? 'points' : 'toString'] = [{ x: to, y: 0 }];
    else if (edit === 'link') link(scene, collection, at, also, to);
    else if (edit === 'write') write(record as Partial<Item>, to, `${by}${nth}`);
    else if (edit === 'restack') records.splice(to, 0, ...records.splice(at, 1));
    else records.splice(at, 1);
  }
  // Once, after the last edit: until then a removed group may still be named by its items, and
  // links may run in a circle.
  mended(scene);
}

/** Puts a word into the text, or removes a row of a list or adds one. */
function write(record: Partial<Item>, at: number, word: string): void {
  // `at` counts words: at 1, 'oak ash' becomes 'oak', the word, 'ash'. A position past the end
  // appends. An empty text splits into one empty word, so it gains a space beside the new one.
  const withWord = (text = ''): string => startOf(text.split(' ').toSpliced(at, 0, word).join(' '), limits.rowText);
  const { checklist, widget } = record;
  if (widget) {
    const part = (['html', 'css', 'js'] as const)[at % 3]!;
    record.widget = { ...widget, [part]: withWord(widget[part]) };
  } else if (checklist) {
    // `at` decides both the row and the kind of edit: 0 to 3 rewrite a row, 4 appends one, 5 and 6
    // remove one. With three rows, 5 removes the row at 2. If removing gives nothing back, the
    // list stays as it was.
    const row = at % checklist.items.length;
    const list =
      at > 4
        ? (removeRow(checklist, row) ?? checklist)
        : at > 3
          ? { ...checklist, items: [...checklist.items, { id: word, text: word, checked: false }] }
          : changeRow(checklist, row, { text: withWord(checklist.items[row]!.text) });
    // Text and name are derived from the list, so all three are set together; otherwise they would
    // tell of rows that are no longer there.
    Object.assign(record, { checklist: list, text: checklistText({ checklist: list }), name: checklistName(list) });
  } else if (record.type === 'note') {
    // The old text is kept because shifting the runs compares it with the new one.
    const { text = '', textRuns } = record;
    record.text = withWord(text);
    if (textRuns) record.textRuns = [...shiftRuns(textRuns, text, record.text)];
    // For 5 this makes 1 to 6 italic, for 6 it makes 2 to 7, which may reach past the end of a
    // short text.
    if (at > 4) record.textRuns = [...formatRange(record.textRuns, at - 4, at + 1, 'italic', true)];
  }
}

const blank: Record<Collection, Record<string, unknown>> = {
  items: { type: 'image', name: 'New', x: 0, y: 0, w: 100, h: 100, locked: false },
  groups: { name: 'New', x: 0, y: 0, collapsed: false },
  annotations: { type: 'pen', points: [{ x: 0, y: 0 }], width: 3 },
  layers: { name: 'New' },
};
