/*
 * Tests the journal against a store in memory that can run out of room. Drafts are built from
 * chained versions of a table, written, and read back by a fresh `Journal`, so that nothing can
 * come from the memory of the first. Besides equal content, the tests look at which versions are
 * one object, how much each write costs, and what is given up when room is short.
 */
import fc from 'fast-check';
import { expect, test, vi } from 'vitest';
import { exampleTable } from '../../../../tests/example-table.ts';
import type { StoredTable } from '../../changes/requests.ts';
import { copyTable } from '../../table.ts';
import type { Drafts, Job } from './drafts.ts';
import { type DraftStorage, Journal } from './journal.ts';

/** Keeps texts as a disk would, and counts what is written. */
function storage() {
  const texts = new Map<string, string>();
  const disk = { texts, written: 0, room: Infinity };
  const write: DraftStorage['write'] = async (changes) => {
    // Changes are tried on a copy, so a refusal leaves `texts` as it was, as `DraftStorage`
    // demands.
    const next = new Map(texts);
    for (const [key, text] of changes) text === null ? next.delete(key) : next.set(key, text);
    const size = (texts: ReadonlyMap<string, string | null>) => [...texts.values()].join('').length;
    if (size(next) > disk.room) throw Object.assign(new Error('Full.'), { name: 'QuotaExceededError' });
    // Only the latest write is counted. A removal costs nothing, because `join` turns null into an
    // empty text.
    disk.written = size(changes);
    texts.clear();
    for (const [key, text] of next) texts.set(key, text);
  };
  // The spread copies `written` and `room` as they are now; later values are seen and set only
  // through `disk`. `texts` is the same map in both.
  return { ...disk, disk, read: async () => new Map(texts), write };
}

const owner = { boardId: 'b', accountId: 'ana' };

const job = (id: string, before: StoredTable | null, after: StoredTable | null): Job => {
  const tableId = (before ?? after)!.id;
  return {
    id,
    before: new Map([[tableId, before]]),
    changes: new Map([[tableId, after]]),
    beforeOrder: [tableId],
    record: true,
  };
};
const step = ({ before, changes }: Job) => ({ before, after: changes, beforeOrder: [], afterOrder: [] });
const noDrafts = (): Drafts => ({ activeId: 't', pending: [], history: [], future: [] });
/**
 * Works on a copy because versions are never changed: the journal tells them apart by object.
 */
const edited = (table: StoredTable, row: number, text: string): StoredTable => {
  const copy = copyTable(table) as StoredTable;
  copy.rows[row]!.values['name'] = text;
  return copy;
};

test('drafts read back as they were, whatever was done before', async () => {
  const small = exampleTable(3, 4) as StoredTable;
  const change = fc.record({
    row: fc.nat(2),
    text: fc.string(),
    end: fc.constantFrom('queue', 'store', 'undo', 'drop'),
  });
  await fc.assert(
    fc.asyncProperty(fc.array(change, { maxLength: 70 }), async (changes) => {
      const kept = storage();
      const revisions = new WeakMap([[small, 7]]);
      const journal = new Journal(kept, revisions, owner);
      const drafts = noDrafts();
      let version = small;
      for (const { row, text, end } of changes) {
        // Arguments are evaluated from left to right, so the job gets the old version first and
        // then the new one, which the next round starts from.
        const next = job('j', version, (version = edited(version, row, text)));
        if (end === 'queue') drafts.pending.push(next);
        if (end === 'store') drafts.history.push(step(next));
        // The last step moves over and replaces what was in `future`; with an empty history both
        // end up empty.
        if (end === 'undo') drafts.future = drafts.history.splice(-1);
        if (end === 'drop') drafts.pending.shift();
        await journal.write(drafts);
      }
      const again = new WeakMap<StoredTable, number>();
      const read = (await new Journal(kept, again, owner).read()) as Drafts | undefined;
      expect(read).toEqual(changes.length > 0 ? drafts : undefined);
      const [first, second] = read?.pending ?? [];
      const wasFirst = first?.before.get('shots');
      if (wasFirst && drafts.pending[0]!.before.get('shots') === small) expect(again.get(wasFirst)).toBe(7);
      // `toEqual` doesn't notice whether two jobs share one object. They do after queue, queue,
      // but not after queue, store, queue, where a stored version lies between.
      const isNext = drafts.pending[1]?.before.get('shots') === drafts.pending[0]?.changes.get('shots');
      if (second) expect(second.before.get('shots') === first!.changes.get('shots')).toBe(isNext);
    }),
  );
});

test('an edit of a large table writes little', async () => {
  const kept = storage();
  const journal = new Journal(kept, new WeakMap(), owner);
  const large = exampleTable(1000) as StoredTable;
  const size = JSON.stringify(large).length;
  const drafts = noDrafts();
  const written: number[] = [];
  let version = large;
  for (let edit = 0; edit < 100; edit++) {
    const next = job('j', version, (version = edited(version, edit, 'new')));
    drafts.history = [...drafts.history, step(next)].slice(-30);
    await journal.write(drafts);
    written.push(kept.disk.written);
  }
  // At most five of the 100 writes may be long, so the table can't be written whole for every
  // edit.
  expect(written.filter((length) => length > 20_000).length).toBeLessThan(6);
  expect(Math.max(...written)).toBeLessThan(size * 1.1);
  // The 30 steps name 31 versions, yet all texts together must stay below three tables.
  expect([...kept.texts.values()].join('').length).toBeLessThan(size * 3);
});

test('where there is no more room, the oldest steps go before what is not stored', async () => {
  const kept = storage();
  const journal = new Journal(kept, new WeakMap(), owner);
  const drafts = noDrafts();
  for (let edit = 0; edit < 8; edit++)
    drafts.history.push(step(job('j', null, { ...exampleTable(20), id: `t${edit}` })));
  drafts.pending.push(job('p', null, exampleTable(20) as StoredTable));
  // Eight steps and the pending job hold nine tables. Halving the history leaves four steps, still
  // too many, then two, which fit beside the job.
  kept.disk.room = JSON.stringify(exampleTable(20)).length * 4;
  await journal.write(drafts);
  expect([drafts.history.length, drafts.pending.length]).toEqual([2, 1]);
  // Now even an empty history doesn't help: both steps go, and then the error is passed on.
  kept.disk.room = 10;
  await expect(journal.write(drafts)).rejects.toThrow('Full.');
});

test('what cannot be read is set aside, never overwritten', async () => {
  const kept = storage();
  await kept.write(new Map([['drafts', '[{"activeId":"t"']]));
  vi.spyOn(console, 'error').mockImplementationOnce(() => {});
  const journal = new Journal(kept, new WeakMap(), owner);
  expect(await journal.read()).toBe('unreadable');
  await journal.write(noDrafts());
  // The text has moved to a key that `isOwn` doesn't accept, so later writes leave it alone and
  // later reads pass over it.
  expect([...kept.texts.values()]).toContain('[{"activeId":"t"');
  expect(await new Journal(kept, new WeakMap(), owner).read()).toEqual(noDrafts());
});
