/*
 * Checks what `duplicate` adds to a scene and what it answers. Most scenes are written as short
 * lines, which `copiesOf` reads, copies within and validates; since the scene is changed in place,
 * it hands back both the scene and the answer. Attached drawings and the full board are tested on
 * scenes built by hand instead.
 */
import assert from 'node:assert/strict';
import { test } from 'vitest';
import { scene, text } from '../../tests/notation.ts';
import { board, drawing, item } from '../../tests/small-scene.ts';
import { normalizeLayers } from '../model/layers.ts';
import { validateScene } from '../model/scene-validation.ts';
import { duplicate } from './copying.ts';

/** Selects by a list such as 'a b #g ~s', and numbers the copies from 0 on, written as A, B and so on. */
function copiesOf(line: string, selected: string) {
  const copied = normalizeLayers(scene(line));
  // With the empty kind every part fits, so the items also get '#g' and '~s' as they stand; these
  // match no item.
  const ids = (kind: string) =>
    new Set(selected.split(' ').flatMap((part) => (part.startsWith(kind) ? part.slice(kind.length) : [])));
  // The letters follow the order in which ids are asked for: groups, items, free drawings, then
  // attached ones. There are seven, so a case can't make more copies than that.
  let next = 0;
  const answer = duplicate(
    copied,
    { items: ids(''), groups: ids('#'), annotations: ids('~') },
    () => 'ABCDEFG'[next++]!,
  );
  validateScene(normalizeLayers(copied));
  return { copied, answer };
}

test('copies lie beside their originals, with all that belongs to them', () => {
  const cases = [
    ['an item, unlocked and within the same group', '!a0@g b5 #g', 'a', '!a0@g b5 A40,40@g #g'],
    ['a board drawing', 'a0 ~s10 ~t5', '~s', 'a0 ~s10 ~t5 ~A50,40'],
    [
      'a group with its inner group, items and drawings',
      'a0@h ~s10@h !#g #h@g',
      'a #g',
      'a0@h C40,40@B ~s10@h ~D50,40@B !#g #h@g !#A40,40 #B40,40@A',
    ],
    ['an inner group beside its original', 'a0@h #g #h@g', 'a #h', 'a0@h B40,40@A #g #h@g #A40,40@g'],
  ] as const;
  for (const [name, before, selected, after] of cases)
    assert.equal(text(copiesOf(before, selected).copied), after, name);
});

test('a drawing on an item is copied with the item and stays where it is on it', () => {
  const copied = board({ items: [item('a')], annotations: [drawing('s', { parent: 'a' })] });
  const ids = ['A', 'S'];
  // A string given to `Set` falls into its letters, which works as these ids have just one. The
  // drawing is selected too, yet copied only once: having a parent, it does not count as free.
  duplicate(copied, { items: new Set('a'), groups: new Set(), annotations: new Set('s') }, () => ids.shift()!);
  assert.deepEqual(copied.annotations, [drawing('s', { parent: 'a' }), drawing('S', { parent: 'A' })]);
});

test('the copies are selected, and listed with their originals', () => {
  const { answer, copied } = copiesOf('a0@h ~s10 #g #h@g', 'a #g ~s');
  // B, the copy of the inner group, is missing here, as only the outermost is selected. For the
  // same reason only 'g' gets a new name below.
  assert.deepEqual(answer.selected, { items: new Set('C'), groups: new Set('A'), annotations: new Set('D') });
  assert.deepEqual(
    answer.copied.map(({ from, to, kind }) => `${kind} ${from}${to}`),
    ['group gA', 'group hB', 'item aC', 'annotation sD'],
  );
  assert.deepEqual(
    copied.groups.map(({ name }) => name),
    ['g', 'h', 'g copy', 'h'],
  );
});

test('a board that is full takes no copies and stays as it is', () => {
  // With two more there would be 5001. Room is asked for before the first copy is added, so the
  // refusal leaves nothing half done.
  const full = board({ items: Array.from({ length: 4999 }, (_, at) => item(`${at}`)) });
  const selected = { items: new Set(['1', '2']), groups: new Set<string>(), annotations: new Set<string>() };
  assert.throws(() => duplicate(full, selected, () => 'new'), { message: 'A board holds at most 5000 items.' });
  assert.equal(full.items.length, 4999);
});
