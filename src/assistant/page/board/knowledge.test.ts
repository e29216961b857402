/*
 * Plays random sequences of acts against the knowledge kept for one conversation, next to a simple
 * model of the same rule. Changes by others are noted by act number in a map, as are the times
 * when the model was told of an item and when the user asked. For an update, a delete or an align,
 * the test works out from these whether the action would spoil unseen news, and expects
 * requireKnown to throw or pass accordingly. The board is always advanced first, so that remember,
 * learn and requireKnown all get the newest state.
 */
import fc from 'fast-check';
import { expect, test } from 'vitest';
import { board, group, item } from '../../../../tests/small-scene.ts';
import type { Scene } from '../../../model/scene.ts';
import { shared } from '../../../model/shared.ts';
import { learn, remember, requireKnown } from './knowledge.ts';

const ids = ['a', 'b', 'c'];
const fieldsOf = ['x', 'name'] as const;

/**
 * Two names stand twice so that changes by others and updates come up twice as often as the rest.
 */
const act = fc.record({
  does: fc.constantFrom('others', 'others', 'model', 'tell', 'ask', 'update', 'update', 'delete', 'align'),
  id: fc.constantFrom(...ids),
  field: fc.constantFrom(...fieldsOf),
});

test('a model is refused exactly what would spoil a change of others that it was not told of', () => {
  let talks = 0;
  const law = fc.property(fc.array(act, { minLength: 5, maxLength: 40 }), (acts) => {
    // The conversations outlive a run, so each run takes a name of its own; else it would start
    // with the changes noted in the one before.
    const conversation = `talk${++talks}`;
    const items = ids.map((id) => item(id, { ...(id !== 'a' && { groupId: 'g' }) }));
    const scene: Scene = board({ items, groups: [group('g')] });
    let now = shared(scene);
    let time = 0;
    /** When others last changed a field, when the model was last told of a thing, and when the user has asked. */
    const changed = new Map<string, number>();
    const told = new Map<string, number>();
    let asked = 0;
    const look = () => remember(conversation, { board: now, table: undefined as never });
    let first = look();
    const looks: Record<string, number> = {};

    for (const { does, id, field } of acts) {
      time++;
      const change = () => {
        // The act's number is the new value. It rises with each act, so a change never leaves a
        // field as it was.
        Object.assign(scene.items.find((each) => each.id === id)!, { [field]: field === 'x' ? time : `${time}` });
        return shared(scene, now);
      };
      if (does === 'others') {
        now = change();
        changed.set(id + field, time);
      } else if (does === 'model') {
        const before = now;
        now = change();
        learn(conversation, before, now);
      } else if (does === 'tell') {
        looks[id] = look();
        told.set(id, time);
      } else if (does === 'ask') {
        first = look();
        asked = time;
      } else {
        const isNews = (id: string, field: string, since: number) => (changed.get(id + field) ?? 0) > since;
        const since = told.get(id) ?? asked;
        // Told at 3, asked at 7, and others changed the item at 5: an update of x is refused, as 5
        // is after 3, but one of the name passes, as 5 is before 7.
        const latest = Math.max(since, asked);
        const collection = id === 'b' && does === 'delete' ? 'groups' : 'items';
        const [action, isSpoiled] = {
          update: [
            { kind: 'update', collection, ids: [id], patch: { [field]: 0 } },
            isNews(id, field, field === 'x' ? since : latest),
          ],
          // With a group goes what is in it. The plan names the group alone, of which the model was never told.
          delete: [
            { kind: 'delete', collection, ids: [collection === 'groups' ? 'g' : id] },
            collection === 'groups'
              ? ['b', 'c'].some((each) => fieldsOf.some((field) => isNews(each, field, asked)))
              : fieldsOf.some((field) => isNews(id, field, since)),
          ],
          align: [{ kind: 'align', itemIds: [id], alignment: 'left' }, isNews(id, 'x', latest)],
        }[does] as [{ kind: string }, boolean];
        // For the group no looks are handed over, so its members are judged by the first look of
        // the request.
        const attempt = () =>
          requireKnown([action], { conversation, looks: collection === 'groups' ? {} : looks, first }, now);
        if (isSpoiled) expect(attempt).toThrow(expect.objectContaining({ code: 'STALE_TARGET' }));
        else expect(attempt).not.toThrow();
      }
    }
  });
  fc.assert(law, { numRuns: 500 });
});
