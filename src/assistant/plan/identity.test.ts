/*
 * Checks when a plan made for an earlier state of a board may still be carried out. Each case
 * captures the state, changes the same scene in place and refreshes under a higher revision. What
 * counts is whether the records that the action names, or those tied to them, differ from the
 * snapshot.
 */
import { expect, test } from 'vitest';
import { scene as read } from '../../../tests/notation.ts';
import type { Scene } from '../../model/scene.ts';
import { captureAssistantState, refreshAssistantState } from './identity.ts';
import type { Action } from './plan.ts';

const changed = 'The board changed while this action was being prepared. Retry to read its current state.';
const targets =
  'The requested objects or their group contents changed. Nothing was changed by this action. Check the targets and retry.';

const edit = (kind: string, collection: string, ...ids: string[]): Action => ({ kind, collection, ids });
const update = edit('update', 'items', 'a');

test('a plan is carried over to a board that changed elsewhere', () => {
  // Name, action, change and refusal; a case without a refusal must be carried over. Deleting g
  // looks at what lies within it, so an item that joins the inner group h matters; updating g
  // looks only at g and what is around it.
  const cases: [string, Action, (scene: Scene) => unknown, string?][] = [
    ['another item moved', update, ({ items }) => (items[1]!.x = 9)],
    ['the video played on', update, ({ items }) => (items[0]!.playback = { time: 5 } as never)],
    ['a still was made', update, ({ items }) => (items[0]!.thumbnail = 'vqasset://still')],
    ['the target moved', update, ({ items }) => (items[0]!.x = 9), targets],
    ['the target to move was deleted', { kind: 'move', id: 'a' }, ({ items }) => items.shift(), targets],
    ['the group around was renamed', update, ({ groups }) => (groups[1]!.name = 'New'), targets],
    ['the outer group was locked', update, ({ groups }) => (groups[0]!.locked = true), targets],
    [
      'the picture below a drawing moved',
      edit('delete', 'annotations', 's'),
      ({ items }) => (items[1]!.x = 9),
      targets,
    ],
    ['a group within got an item', edit('delete', 'groups', 'g'), ({ items }) => (items[1]!.groupId = 'h'), targets],
    ['the same, but it only moves', edit('update', 'groups', 'g'), ({ items }) => (items[1]!.groupId = 'h')],
    ['new things can not be carried over', { kind: 'note', text: '' }, ({ items }) => (items[1]!.x = 9), changed],
  ];
  for (const [name, action, change, refusal] of cases) {
    const scene = read('#g #h@g a0@h b0 ~s0');
    // The drawing now lies on b, so moving b changes what surrounds the drawing.
    scene.annotations[0]!.parent = 'b';
    const identity = captureAssistantState(scene, 1, 'board');
    // The scene object stays the same one, so only revision 2 keeps the refresh from returning the
    // old identity at once.
    change(scene);
    const refresh = () => refreshAssistantState({ summary: '', actions: [action] }, identity, scene, 2, 'board');
    if (refusal)
      expect(refresh, name).toThrow(expect.objectContaining({ message: refusal, status: 409, code: 'STALE_TARGET' }));
    else expect(refresh(), name).toEqual(captureAssistantState(scene, 2, 'board'));
  }
});

test('on an unchanged board every plan goes ahead, on another board none', () => {
  const scene = read('a0');
  const identity = captureAssistantState(scene, 1, 'board');
  const plan = { summary: '', actions: [{ kind: 'note', text: '' }] };
  // Same scene and revision return the very identity before kinds are looked at, so even a note
  // passes.
  expect(refreshAssistantState(plan, identity, scene, 1, 'board')).toBe(identity);
  expect(() => refreshAssistantState(plan, identity, scene, 1, 'other')).toThrow(
    'You switched boards. Return to the original board or ask on this board.',
  );
});
