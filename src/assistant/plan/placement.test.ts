/*
 * Checks that imported files and notes are laid out without overlapping, and that repeating an
 * import adds nothing. Both tests go through `place`, which builds a plan and an import result,
 * has them placed and validates the resulting scene before the test sees it. Ids come from one
 * counter shared by the whole file, so they stay distinct when the second test feeds the scene of
 * its first import into the next.
 */
import { expect, test } from 'vitest';
import { bounds, groupBounds, itemBounds } from '../../model/layout.ts';
import type { Asset, Scene } from '../../model/scene.ts';
import { validateScene } from '../../model/scene-validation.ts';
import type { ImportedFile, ImportResult } from '../imported.ts';
import { placeImported } from './placement.ts';

/**
 * Several calls start from this one object, which works only as long as placeImported leaves the
 * scene it is given alone.
 */
const empty: Scene = {
  ...{ colorLibraryId: 'x', version: 1, camera: { x: 0, y: 0, z: 1 } },
  ...{ items: [], annotations: [], groups: [], layers: [] },
};
let count = 0;
/**
 * The name doubles as content hash, so the same name means the same content. All files with
 * folders share one import id, which lets "Day 1" and the files of "Edits" meet under the same
 * group.
 */
const file = (name: string, folders: string[] = [], type: Asset['type'] = 'image'): ImportedFile => ({
  ...{ importId: folders.length ? 'folder' : name, source: 'https://files.example/', copyKind: 'original' },
  ...{ asset: { id: name, name, type, url: '' }, relativePath: folders, contentHash: name },
});
const place = (
  files: ImportedFile[],
  { scene = empty, notes = [] as string[], ...more }: Partial<ImportResult> & { scene?: Scene; notes?: string[] } = {},
) => {
  const result = { files, failures: [], duplicates: [], skipped: [], references: [], ...more };
  // The import action names no ids, so no category is found in the plan and files without folders
  // are sorted by type and name.
  const actions = [{ kind: 'import-media', importIds: [] }, ...notes.map((text) => ({ kind: 'note', text }))];
  // With 1000 by 2000, boxOf scales by 300 / 2000 = 0.15 to 150 by 300, hence the ratio of 0.5
  // expected below.
  const sizes = new Map(files.map(({ asset }) => [asset.id, { w: 1000, h: 2000 }]));
  const placed = placeImported(scene, actions, result, { uid: () => `${count++}`, origin: { x: 0, y: 0 }, sizes });
  validateScene(placed.scene);
  return placed;
};

test('files lie in groups named like their folders, and nothing lies on anything else', () => {
  // 7 + 4 + 4 + 2 files make the 17 in the outcome. The folder with 5000 letters gets through
  // validation only if its name is shortened.
  const files = [
    ...Array.from({ length: 7 }, (_, at) => file(`day-${at}`, ['Edits', 'Day 1'])),
    ...Array.from({ length: 4 }, (_, at) => file(`edit-${at}`, ['Edits'])),
    ...['Sound', 'Fonts', 'Maps', 'x'.repeat(5000)].map((folder) => file(folder, [folder])),
    file('loose'),
    file('schedule-june.pdf', [], 'pdf'),
  ];
  const failures = [{ name: 'gone.png', error: 'Nothing is there.', source: 'https://files.example/gone.png' }];
  const { scene, outcome } = place(files, { failures, notes: ['Team and roles\nAna'] });
  const { items, groups } = scene;
  const named = (name: string) => groups.find((group) => group.name === name)!;
  expect(named('Day 1').parentId).toBe(named('Edits').id);
  expect(groups.map(({ name }) => name)).toEqual(expect.arrayContaining(['Artwork', 'Schedules', 'Needs Attention']));
  expect(outcome).toMatch(/^Imported 17 file\(s\); 0 already on this board; 1 need attention\.\nday-0\n/);
  // The report is the last item because notes are placed after files. The note of the plan isn't
  // among the items: it comes back as an action.
  expect(items.at(-1)!.text).toBe(
    'Files needing attention\n\ngone.png\nNothing is there.\nhttps://files.example/gone.png',
  );
  // Pictures keep their shape.
  expect(items[0]!.w / items[0]!.h).toBe(0.5);

  const boxes = items.map(itemBounds);
  for (const [at, box] of boxes.entries())
    for (const other of boxes.slice(at + 1)) {
      // Two boxes are apart if, along one axis, what spans both is at least as long as the two
      // together. Widths of 340 at x 0 and 380 span 720, enough for 680; at x 200 they would span
      // 540.
      const { w, h } = bounds([box, other]);
      expect(w >= box.w + other.w || h >= box.h + other.h).toBe(true);
    }
  // Nested groups are left out, since they lie within their parents.
  const tops = groups.filter(({ parentId }) => !parentId).map((group) => groupBounds(scene, group));
  for (const [at, box] of tops.entries())
    for (const other of tops.slice(at + 1)) {
      const { w, h } = bounds([box, other]);
      expect(w >= box.w + other.w || h >= box.h + other.h).toBe(true);
    }
});

test('a second import brings nothing twice', () => {
  const references = Array.from({ length: 45 }, (_, at) => ({
    ...{ name: `${at}`, url: 'https://files.example/', description: 'font asset', relativePath: ['Fonts'] },
  }));
  const first = place([file('a')], { references, skipped: [{ name: 'b', reason: 'Skipped at file review.' }] });
  expect(first.actions).toHaveLength(3);
  // Link notes come back as actions, so the test writes them onto the board itself. Item 1 is the
  // report, which serves as a pattern for a valid note.
  const written = first.actions.map((action) => ({
    ...first.scene.items[1]!,
    id: `${count++}`,
    text: String(action['text']),
  }));
  const scene = { ...first.scene, items: [...first.scene.items, ...written] };
  const again = place([file('a')], { references, skipped: [{ name: 'b', reason: 'Skipped at file review.' }], scene });
  expect([again.scene.items.length, again.scene.groups.length, again.actions]).toEqual([
    ...[scene.items.length, scene.groups.length, []],
  ]);
  expect(again.outcome).toBe('Imported 0 file(s); 1 already on this board; 0 need attention. 1 file(s) skipped.');
});
