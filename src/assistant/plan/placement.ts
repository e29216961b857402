// Where files that were brought lie on the board: in lanes of groups named like their folders, with what is written about
// them in two columns beside. It is worked out on a copy of the board.

import { requireRoom } from '../../model/room.ts';
import { type Asset, type Group, type Item, limits, type Point, type Scene, type Size } from '../../model/scene.ts';
import { copyScene } from '../../model/scene-copy.ts';
import { shortName } from '../../model/start-of.ts';
import type { ImportedFile, ImportResult } from '../imported.ts';
import { assetLinks, groupedBy, linkNotes } from './link-notes.ts';
import type { Action } from './plan.ts';

/**
 * The scene already holds the files, their groups and the report. Notes of the plan are still
 * actions, now with a box and a group id.
 */
export type Placed = {
  scene: Scene;
  /** What is left of the plan, with places. */
  actions: Action[];
  /** For the model, and in short for the user. */
  outcome: string;
  notice: string;
};

type Around = {
  /**
   * Has to give a new id at each call, as groups, files and the report all take theirs from it.
   */
  uid(): string;
  /**
   * The top left corner of the notes; the files begin `toMedia` to the right of it.
   */
  origin: Point;
  /** By asset id, of media that can be shown. */
  sizes: ReadonlyMap<string, Size>;
};

/** From the notes to the media. */
const toMedia = 1700;
const lanes = 3;
const perRow = 3;
/**
 * Has to stay larger than `width` by `tallest`, or neighbours would touch: it leaves gaps of 40
 * across and 50 down.
 */
const cell = { w: 380, h: 350 };
const width = 340;
const tallest = 300;
const reportColor = '#e8d9aa';

/**
 * Places the files first and then the notes, both on the copy, and only then asks whether the
 * board has room, because the number of new groups isn't known earlier.
 */
export function placeImported(scene: Scene, plan: readonly Action[], result: ImportResult, around: Around): Placed {
  const copy = copyScene(scene);
  const files = placeFiles(copy, plan, result.files, around);
  const { failures, duplicates, skipped, references } = result;
  // What an earlier import has left there needs no second note.
  const written = new Set(scene.items.map(({ text }) => text));
  // References are gathered by their whole folder path, ["Fonts", "Serif"] becoming "Fonts /
  // Serif".
  const folders = groupedBy(references, ({ relativePath }) => relativePath.join(' / ') || 'Production assets');
  // Whole texts are compared, so a link note that somebody has edited on the board no longer
  // counts as written.
  const links = linkNotes(folders).filter((text) => !written.has(text));
  const report = reportOf(result);
  // The import itself is done by now and drops out of the plan; the link notes join at its end.
  const rest = [
    ...plan.filter(({ kind }) => kind !== 'import-media'),
    ...links.map((text) => ({ kind: 'note', text })),
  ];
  // Undefined means that no report is placed, be it that there is nothing to tell or that the same
  // report is on the board.
  const actions = placeNotes(copy, rest, written.has(report) ? undefined : report, around);
  const more = (kind: 'items' | 'groups') => copy[kind].length - scene[kind].length;
  requireRoom(scene, { items: more('items'), groups: more('groups') });

  // What placeFiles passed over because its content was known.
  const already = result.files.length - files.length;
  const counts = [
    `Imported ${files.length} file(s); ${already} already on this board; ${failures.length} need attention.`,
    ...(skipped.length ? [`${skipped.length} file(s) skipped.`] : []),
    ...(duplicates.length ? [`${duplicates.length} repeated original(s) skipped.`] : []),
  ];
  const troubles = failures.map(({ name, error }) => `${name}: ${error}`);
  return {
    ...{ scene: copy, actions },
    outcome: [
      counts.join(' '),
      ...files.map(({ name }) => name),
      ...(troubles.length ? ['Needs attention:', ...troubles] : []),
    ].join('\n'),
    notice: `Imported ${files.length} file(s)${failures.length ? ` · ${failures.length} need attention.` : '.'}`,
  };
}

/** Adds the files that the board doesn't have yet, and answers them. */
function placeFiles(scene: Scene, plan: readonly Action[], files: readonly ImportedFile[], around: Around): Item[] {
  const { uid, origin, sizes } = around;
  const filed = files.map((file) => {
    // Empty parts are dropped and the path is cut to the depth that is allowed, so a file from
    // deeper down lands in the last group that is kept.
    const parts = file.relativePath.filter(Boolean).slice(0, limits.levels);
    // The import id keeps folders of the same name from two imports apart. Files without folders
    // share one scope, so that those of one category meet in one group.
    const scope = parts.length ? file.importId : 'loose';
    return { file, scope, parts: parts.length ? parts : [categoryOf(file, plan)] };
  });
  // Worked out for all files, those passed over below included, so every key looked up later has a
  // place.
  const places = placesInLanes(filed, { x: origin.x + toMedia, y: origin.y });
  // Knows only the groups made in this call. A group of the same name that is already on the board
  // isn't reused.
  const groups = new Map<string, Group>();
  const groupOf = (scope: string, parts: readonly string[], at: Point): Group => {
    const key = keyOf(scope, parts);
    const known = groups.get(key);
    if (known) return known;
    // Parents are made before their children, and at the same point if they don't exist yet. At a
    // single part this is false, and spreading false adds nothing.
    const parent = parts.length > 1 && groupOf(scope, parts.slice(0, -1), at);
    const group = { ...emptyGroup(uid(), parts.at(-1)!, at), ...(parent && { parentId: parent.id }) };
    groups.set(key, group);
    scene.groups.push(group);
    return group;
  };

  const known = new Set(scene.items.flatMap(({ importHash }) => importHash ?? []));
  const counts = new Map<Group, number>();
  const placed: Item[] = [];
  for (const { file, scope, parts } of filed) {
    // Stands before groupOf, so a folder whose files are all known leaves no empty group behind.
    if (known.has(file.contentHash)) continue;
    // Added at once, so that the same content twice within one import is placed once.
    known.add(file.contentHash);
    const at = places.get(keyOf(scope, parts))!;
    const group = groupOf(scope, parts, at);
    const count = counts.get(group) ?? 0;
    counts.set(group, count + 1);
    // Rows fill from the left. The fifth file of a group has count 4, so it goes to column 1 of
    // row 1: 380 to the right, and 80 + 350 down.
    const x = at.x + (count % perRow) * cell.w;
    const y = at.y + 80 + Math.floor(count / perRow) * cell.h;
    placed.push({ ...itemOf(file, sizes.get(file.asset.id)), id: uid(), x, y, groupId: group.id });
  }
  scene.items.push(...placed);
  return placed;
}

/**
 * Written as JSON so that ["a/b"] and ["a", "b"] stay different, which joining with a separator
 * wouldn't ensure.
 */
const keyOf = (scope: string, parts: readonly string[]): string => JSON.stringify([scope, ...parts]);

/** Each folder at the top goes to the lane that is the shortest so far, with all that lies below it. */
function placesInLanes(
  filed: readonly { scope: string; parts: readonly string[] }[],
  { x, y }: Point,
): ReadonlyMap<string, Point> {
  // The deepest path sets the distance of all lanes: at a depth of 2 they start 1220 + 120 = 1340
  // apart. Without files it is 1.
  const depth = Math.max(1, ...filed.map(({ parts }) => parts.length));
  // By top folder, how many files lie directly in each folder below it. A folder that holds only
  // folders has no entry, and its group starts where the child that first needs it does.
  const roots = new Map<string, Map<string, number>>();
  for (const { scope, parts } of filed) {
    const root = keyOf(scope, parts.slice(0, 1));
    const counts = roots.get(root) ?? new Map<string, number>();
    const key = keyOf(scope, parts);
    roots.set(root, counts.set(key, (counts.get(key) ?? 0) + 1));
  }
  const places = new Map<string, Point>();
  const bottoms = Array.from({ length: lanes }, () => y);
  for (const counts of roots.values()) {
    // Among lanes of equal height the leftmost is taken.
    const lane = bottoms.indexOf(Math.min(...bottoms));
    let top = bottoms[lane]! + 60;
    for (const [key, count] of counts) {
      places.set(key, { x: x + lane * (1220 + depth * 60) + depth * 30, y: top });
      // Seven files need three rows, so 3 * 350 + 180 = 1230. The 180 includes the 80 that
      // placeFiles leaves above the first row.
      top += Math.ceil(count / perRow) * cell.h + 180;
    }
    bottoms[lane] = top + depth * 60 + 120;
  }
  return places;
}

/**
 * Types that are missing here end up as "Source Assets", except pdf, which categoryOf decides by
 * the file's name.
 */
const categories: { readonly [Type in Asset['type']]?: string } = {
  image: 'Artwork',
  video: 'Edits & References',
  audio: 'Edits & References',
};

/** What a file without folders lies under. */
function categoryOf({ importId, asset: { type, name } }: ImportedFile, plan: readonly Action[]): string {
  // A category that the plan gives for this import goes before anything derived from the file.
  const asked = plan.find(
    ({ kind, importIds }) => kind === 'import-media' && (importIds as string[]).includes(importId),
  );
  if (asked?.['category']) return asked['category'] as string;
  if (type === 'pdf') return /schedule|timeline/i.test(name) ? 'Schedules' : 'Briefs & Specs';
  return categories[type] ?? 'Source Assets';
}

/** A longer name would be refused with the whole board. */
const nameWithin = (name: string): string => shortName(name, limits.name);

const emptyGroup = (id: string, name: string, { x, y }: Point): Group => ({
  ...{ id, name: nameWithin(name), x, y, collapsed: false, keepEmpty: true },
});

/**
 * The content hash is kept on the item as `importHash`, by which placeFiles recognises the file at
 * the next import.
 */
function itemOf({ asset, source, contentHash, copyKind }: ImportedFile, size: Size | undefined) {
  const { id: assetId, name } = asset;
  // Without a size the media can't be shown, so it becomes a plain file and gets neither playback
  // nor page.
  const type = size ? asset.type : 'file';
  return {
    ...{ assetId, type, name: nameWithin(name), ...boxOf(type, size), locked: false },
    ...{ importSource: source, importHash: contentHash, importCopyKind: copyKind },
    ...(type === 'video' && { playback: { paused: true, muted: true, loop: false, time: 0, volume: 1 } }),
    ...(type === 'pdf' && { page: 1 }),
  };
}

/** Pictures keep their shape. */
function boxOf(type: Asset['type'], size: Size | undefined): Size {
  if (type === 'file' || !size) return { w: width, h: 160 };
  if (type === 'audio') return { w: width, h: 120 };
  // The tighter side decides: 1000 by 500 is scaled by 0.34 to 340 by 170. Small pictures grow
  // too, 100 by 100 becoming 300 by 300.
  const scale = Math.min(width / size.w, tallest / size.h);
  return { w: size.w * scale, h: size.h * scale };
}

/**
 * The same result has to give the same text each time, because placeImported finds an earlier
 * report by comparing texts.
 */
function reportOf({ failures, duplicates, skipped }: ImportResult): string | undefined {
  if (!failures.length && !duplicates.length && !skipped.length) return undefined;
  const parts = [
    failures.length ? 'Files needing attention' : 'Import report',
    ...failures.map(({ name, error, source = '' }) => [name, error, source].join('\n').trimEnd()),
  ];
  if (duplicates.length)
    parts.push(
      ['Repeated originals skipped after content verification:', ...duplicates.map(({ name }) => name)].join('\n'),
    );
  if (skipped.length)
    parts.push(['Skipped files:', ...skipped.map(({ name, reason }) => `${name} — ${reason}`)].join('\n'));
  return parts.join('\n\n');
}

const checklists = 'Deliverables Checklist';
const attention = 'Needs Attention';

/** By how a note begins. */
const sections: readonly (readonly [RegExp, string])[] = [
  [/^(crew|team|project contacts)/i, 'Crew & Contacts'],
  [/^(downloadable assets|asset links|key links|production assets)/i, assetLinks],
  [/^(your responsibilities|motion graphics brief)/i, 'Motion Graphics Brief'],
  [/^deliverables and formats/i, checklists],
  [/^(schedule and milestones|meetings and important links|meeting join links)/i, 'Schedule & Meetings'],
  [/^(dependencies and outstanding questions|files needing attention)/i, attention],
];

const isNote = ({ kind }: Action): boolean => kind === 'note' || kind === 'checklist';

/**
 * A bare string is the report; everything else is an action. Of a note only the first line is
 * looked at, and the first pattern that fits wins: "Team and roles" goes to "Crew & Contacts".
 */
function sectionOf(note: Action | string): string {
  if (typeof note === 'string') return attention;
  if (note.kind === 'checklist') return checklists;
  const [first = ''] = textOf(note).split('\n');
  return sections.find(([beginning]) => beginning.test(first))?.[1] ?? 'Project Overview';
}

/** Gives every note a place in a group for its subject, and adds the report. */
function placeNotes(scene: Scene, actions: readonly Action[], report: string | undefined, around: Around): Action[] {
  const { uid, origin } = around;
  // The report comes last, below notes of the plan on the same subject.
  const filed = groupedBy([...actions.filter(isNote), ...(report ? [report] : [])], sectionOf);

  // Keyed by the action object itself, so that the plan can be answered in its old order, with
  // actions other than notes unchanged.
  const placed = new Map<Action, Action>();
  // Each y moves down as groups are added. With notes 700 wide the second column ends at 1480,
  // short of the files at 1700.
  const columns = [
    { x: origin.x, y: origin.y },
    { x: origin.x + 780, y: origin.y },
  ];
  // Groups alternate between the columns: the third goes below the first, however long the second
  // is.
  for (const [at, [name, notes]] of [...filed].entries()) {
    const column = columns[at % columns.length]!;
    const group = emptyGroup(uid(), name, column);
    scene.groups.push(group);
    let y = column.y + 70;
    for (const note of notes) {
      const box = { x: column.x, y, w: 700, h: heightOf(textOf(note)), groupId: group.id };
      // The box is spread last, so the place worked out here wins over one that the plan gave.
      if (typeof note !== 'string') placed.set(note, { ...note, ...box });
      else {
        const item = { id: uid(), type: 'note' as const, name: 'Import report', text: note, locked: false };
        scene.items.push({ ...item, ...box, noteColor: reportColor });
      }
      y += box.h + 60;
    }
    column.y = y + 60;
  }
  return actions.map((action) => placed.get(action) ?? action);
}

const textOf = (note: Action | string): string =>
  typeof note === 'string'
    ? note
    : note.kind === 'checklist'
      ? (note['items'] as string[]).join('\n')
      : String(note['text']);

/** About as high as its text; what is longer can be scrolled. */
function heightOf(text: string): number {
  // Counts wrapped lines and line breaks together: 650 characters in 5 lines make 10 + 5 = 15,
  // which is 15 * 23 + 70 = 415 high.
  const lines = Math.ceil(text.length / 65) + text.split('\n').length;
  return Math.max(260, Math.min(850, lines * 23 + 70));
}
