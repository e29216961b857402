/*
 * Drives the edit functions together with undo, redo, access and selection on the one scene they
 * share, and checks the board, the steps and the saved state afterwards. That state lives in
 * modules and outlasts a test, so each test loads a board of its own first. Changes are written
 * straight into the scene's records inside an edit, while those of other people are worked out on
 * a copy and come in through `receive`.
 */
import fc from 'fast-check';
import { beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { makeEdits, randomEdits, randomScene } from '../../../../tests/random-scene.ts';
import { board, drawing, group, item } from '../../../../tests/small-scene.ts';
import { accepted } from '../../../model/accepted.ts';
import { diff, shared } from '../../../model/changes.ts';
import type { Scene } from '../../../model/scene.ts';
import { validateScene } from '../../../model/scene-validation.ts';
import { loadRest } from '../../../page/later.ts';
import { setAccess, setOpening } from './access.ts';
import { busy } from './busy.ts';
import * as edits from './edits.ts';
import { redo, undo } from './history.ts';
import { replaceScene, scene } from './scene.ts';
import { selected, setSelection } from './selection.ts';
import { future, past } from './steps.ts';

/**
 * `vi.mock` is moved above the imports, so the function it hands out has to be hoisted too.
 */
const { toast } = vi.hoisted(() => ({ toast: vi.fn() }));
vi.mock('../../../page/toast.ts', () => ({ toast }));

const open = (records: Partial<Scene>): void => replaceScene(board(records), 'Board');
/** What undo covers, without the order in which fields were written. */
const shown = () => JSON.parse(JSON.stringify(edits.now()));
/** The record of an item, to write in. */
const at = (id: string) => scene.items.find((record) => record.id === id)!;

/**
 * The change is made on a clone, because `before` is what the next comparison starts from and must
 * not be written in. It throws while an edit is open, as `receive` does.
 */
function others(change: (theirs: Scene) => unknown): void {
  const before = edits.now();
  const theirs = structuredClone({ ...before }) as unknown as Scene;
  change(theirs);
  edits.receive(accepted(before, diff(before, shared(theirs))).board);
}

// Undo needs what `loadRest` brings, so the tests wait for it.
beforeAll(loadRest);
// A role or an opening board left over from one test would make `beginEdit` refuse in the next.
beforeEach(() => {
  setAccess(undefined);
  setOpening(false);
  toast.mockClear();
});

test('undo returns the board to what it was before each edit, and redo repeats them, on every board', () => {
  fc.assert(
    fc.property(randomScene, fc.array(randomEdits, { maxLength: 4 }), (start, list) => {
      // Edits write in the scene in place; the clone leaves the generated board as it was for when
      // fast-check runs it again to shrink a failure.
      replaceScene(structuredClone(start), 'Board');
      const moments = [shown()];
      for (const [i, changes] of list.entries()) {
        edits.edit(() => makeEdits(scene, changes, `e${i}`));
        // Random changes may cancel out and leave no step. `moments` holds the start as well, so
        // it is one longer than `past` until a step is added: after the first, both are 1 and the
        // new state is kept.
        if (past.length === moments.length) moments.push(shown());
      }
      validateScene(scene);
      // The last moment is left out, because the board already stands there.
      for (const moment of moments.slice(0, -1).reverse()) {
        undo();
        expect(shown()).toEqual(moment);
      }
      for (const moment of moments.slice(1)) {
        redo();
        expect(shown()).toEqual(moment);
      }
    }),
  );
});

test('a board that was worked out on a copy is one step, and every record stays the one that its element writes in', () => {
  open({ items: [item('a'), item('b', { name: 'Bowl' }), item('c')], groups: [group('g')] });
  const bowl = at('b');
  const copy = structuredClone(scene);
  // A thumbnail with a `data:` address isn't synced, so it only reaches the new record by way of
  // `gone`.
  copy.items.splice(2, 1, item('d', { thumbnail: 'data:image/png,' }));
  Object.assign(copy.items[1]!, { name: 'Vase', groupId: 'g' });
  edits.editTo(copy);
  expect([scene.items.map(({ id }) => id), past.length]).toEqual([['a', 'b', 'd'], 1]);
  expect([at('b') === bowl, bowl.name, at('d').thumbnail]).toEqual([true, 'Vase', 'data:image/png,']);
  // Writes through the reference taken before `editTo`; had the record been replaced, the board
  // wouldn't show this.
  edits.edit(() => (bowl.name = 'Jug'));
  expect(shown().items[1].name).toBe('Jug');
  undo();
  undo();
  expect(scene.items.map(({ id, name }) => `${id} ${name}`)).toEqual(['a a', 'b Bowl', 'c c']);
});

test('drawings of old boards that share an id are told apart', () => {
  // Loading gives repeated ids a new one. Otherwise the undo couldn't tell which of the two had
  // been removed.
  open({ annotations: [drawing('s', { width: 1 }), drawing('s', { width: 2 })] });
  edits.edit(() => scene.annotations.shift());
  expect(scene.annotations).toMatchObject([{ width: 2 }]);
  undo();
  expect(scene.annotations).toMatchObject([{ id: 's', width: 1 }, { width: 2 }]);
});

test('an edit that changes nothing leaves the board clean and the redo stack as it is', () => {
  open({ items: [item('a')] });
  edits.edit(() => (at('a').x = 5));
  undo();
  edits.markSaved();
  // x is already 0 after the undo, so the comparison finds no difference and the redo stack isn't
  // dropped.
  edits.edit(() => (at('a').x = 0));
  expect([edits.dirty, past.length, future.length]).toEqual([false, 0, 1]);
});

test('what only this computer keeps is saved but not undone, and survives an undo', () => {
  open({ items: [item('a', { type: 'pdf', page: 1 })] });
  edits.edit(() => (at('a').x = 5));
  // A page is kept by this computer alone: it marks the board unsaved but adds no step, so `past`
  // stays at 1.
  edits.edit(() => (at('a').page = 7));
  expect([edits.dirty, past.length]).toEqual([true, 1]);
  undo();
  expect(at('a')).toMatchObject({ x: 0, page: 7 });
  // As the item goes, its page is put into `gone`, from where the undo gives it back.
  edits.edit(() => (scene.items = []));
  undo();
  expect(at('a').page).toBe(7);
});

test('a record lives as long as its item is on the board', () => {
  open({ items: [item('a'), item('b')] });
  const a = at('a');
  edits.edit(() => scene.items.reverse());
  edits.edit(() => (a.x = 5));
  undo();
  undo();
  expect(at('a')).toBe(a);
});

test('a late poster needs no step, and leaves and returns with its video when the import is undone', () => {
  open({});
  edits.edit(() => scene.items.push(item('v', { type: 'video' })));
  // The two fields return by different ways: the version is written into the existing steps, the
  // `data:` picture waits in `gone`.
  edits.amend(at('v'), { thumbnail: 'data:image/jpeg;base64,AA==', thumbnailVersion: 2 });
  undo();
  expect(scene.items).toEqual([]);
  redo();
  expect(at('v')).toMatchObject({ thumbnail: 'data:image/jpeg;base64,AA==', thumbnailVersion: 2 });
});

test('a poster is forgotten once no undo can bring its video back', () => {
  const posterAfter = (count: number): unknown => {
    open({ items: [item('a'), item('v', { type: 'video', thumbnail: 'data:image/png,' })] });
    edits.edit(() => scene.items.pop());
    for (let round = 0; round < count; round++) edits.edit(() => (at('a').x += 1));
    others((theirs) => theirs.items.push(item('v', { type: 'video' })));
    return at('v').thumbnail;
  };
  // The removal is the first step. With 99 more there are 100 and it is still kept; one more
  // pushes it out, and the poster is dropped from `gone` with it.
  expect([posterAfter(99), posterAfter(100)]).toEqual(['data:image/png,', undefined]);
});

test('what an undo takes away is no longer selected', () => {
  open({ items: [item('a')] });
  edits.edit(() => scene.items.push(item('b')));
  setSelection(['a', 'b']);
  undo();
  expect([...selected]).toEqual(['a']);
});

test('an undo leaves alone what others have changed since, and says so when nothing is left to do', () => {
  open({ items: [item('a')], groups: [group('g')] });
  edits.edit(() => (at('a').groupId = 'g'));
  edits.edit(() => (at('a').groupId = null));
  others((theirs) => (theirs.groups = []));
  // Would put the item back into group g, which the others have removed, so nothing of this step
  // can be done.
  undo();
  expect(toast).toHaveBeenCalledWith('That edit has since changed. Earlier history is still available.');
  expect(validateScene(scene)).toBe(scene);
});

test('what others did waits until every edit has ended, and is no step of its own', () => {
  open({ items: [item('a'), item('b')] });
  const move = (): void => others((theirs) => (theirs.items[1]!.x = 7));
  const mine = edits.beginEdit();
  at('a').x = 5;
  expect(busy()).toBe(true);
  expect(move).toThrow('Wait until the edit has ended.');
  mine.commit();
  // Copies the number; `edits.revision` itself goes on changing.
  const { revision } = edits;
  move();
  expect([busy(), at('b').x, past.length, edits.revision > revision]).toEqual([false, 7, 1, true]);
  undo();
  expect([at('a').x, at('b').x]).toEqual([0, 7]);
});

test('each of two edits under way at once has its own changes in its step, and a late poster is in neither', () => {
  open({ items: [item('a'), item('b', { type: 'video' })] });
  const long = edits.beginEdit();
  at('a').x = 5;
  // Begins with x already 5, so its step holds y alone. Its commit also writes y into the `before`
  // of the long edit, which ends with only x and w.
  edits.edit(() => (at('a').y = 6));
  edits.amend(at('b'), { thumbnailVersion: 2 });
  at('a').w = 7;
  long.commit();
  undo();
  expect(at('a')).toMatchObject({ x: 0, y: 6, w: 100 });
  undo();
  expect([at('a').y, at('b').thumbnailVersion]).toEqual([0, 2]);
});

test('a cancelled edit leaves nothing behind, and can not end twice', () => {
  open({ items: [item('a')] });
  const mine = edits.beginEdit();
  at('a').x = 5;
  mine.cancel();
  at('a').x = 6;
  // `cancel` has already taken the edit out of `open`, so this does nothing, and x = 6 gets no
  // step.
  mine.commit();
  expect([past.length, busy()]).toEqual([0, false]);
});

test('an edit that fails halfway leaves nothing behind', () => {
  open({ items: [item('a')] });
  const before = shown();
  expect(() =>
    edits.edit(() => {
      at('a').x = 5;
      throw new Error('No.');
    }),
  ).toThrow('No.');
  expect([shown(), past.length]).toEqual([before, 0]);
});

test('what a board of this computer knows of its links is saved, and a team board has nothing to save for it', () => {
  const saves = ([undefined, 'editor'] as const).map((access) => {
    open({ items: [item('a')] });
    setAccess(access);
    edits.markSaved();
    // Review threads aren't among what is shared, so the comparison finds the same board. Only the
    // local part differs, and with a role on a team board `takeIn` returns before marking
    // anything.
    edits.takeIn(() => (scene.reviewThreads = {}));
    return edits.dirty;
  });
  expect(saves).toEqual([true, false]);
});

test('nobody edits a board that is view only, or that is about to be replaced', () => {
  open({ items: [item('a')] });
  setAccess('viewer');
  expect(edits.beginEdit).toThrow('This board is view only.');
  setAccess(undefined);
  setOpening(true);
  expect(edits.beginEdit).toThrow();
});

test('at most 100 steps are kept', () => {
  open({ items: [item('a')] });
  // The 101 steps lead from 0 to 101, and the first, from 0 to 1, is dropped. A hundred undos
  // therefore end at 1, and the two beyond that change nothing.
  for (let x = 1; x <= 101; x++) edits.edit(() => (at('a').x = x));
  for (let i = 0; i < 102; i++) undo();
  expect(at('a').x).toBe(1);
});
