/*
 * Plays random histories of members who edit one table at once, and checks what is left when
 * everything is saved. A `Member` has a computer, a network queue and the table he sees, while one
 * `PlayedService` for each run holds the stored table that they share. He has to `look` before he
 * edits, then hands his table to `replace`, and `saveAll` retries until his workspace has nothing
 * pending. With `isSlow` set, as in the first test, messages wait in the queue until a step
 * decides their fate.
 */
import fc from 'fast-check';
import { expect, test } from 'vitest';
import { outcome, tableOf } from '../../../../tests/example-table.ts';
import { type Fate, type Network, PlayedService, TestComputer } from '../../../../tests/played-service.ts';
import { canonicalTable } from '../../changes/canonical-table.ts';
import type { StoredTable } from '../../changes/requests.ts';
import { moveSection } from '../../records/sections.ts';
import type { TableWorkspace } from './workspace.ts';

const names = ['ana', 'ben', 'cem'];

/** Lets everything happen that waits for nothing from outside. */
const settled = () => new Promise<void>((resolve) => setImmediate(resolve));

/** A field for each member, and records for all of them. */
const plan = () =>
  tableOf('plan', { Name: 'text', ana: 'text', ben: 'text', cem: 'text' }, ['A'], ['B'], ['C']) as StoredTable;

/** Goes on until nothing is left to save, as a user does who presses Retry. */
async function saveAll(workspace: TableWorkspace, decide?: 'mine' | 'theirs'): Promise<void> {
  for (let round = 0; round < 20; round++) {
    await settled();
    const { pending, error, saving, conflicts } = workspace.status;
    if (pending === 0 && !error && !saving) return;
    // The decision goes along only if there are conflicts to decide; any other error gets a plain
    // retry.
    if (error) await workspace.retry(conflicts.length ? decide : undefined);
  }
  throw new Error(`Still ${workspace.status.pending} to save: ${workspace.status.error}`);
}

/**
 * The computer, the queue and `wanted` outlive a restart, but `app` is replaced by it. Code that
 * has waited must read `app` again.
 */
class Member {
  readonly network: Network = [];
  readonly computer = new TestComputer();
  /** What the user typed, by record, in the field that is his. */
  readonly wanted = new Map<string, string>();
  readonly name: string;
  readonly service: PlayedService;
  app: ReturnType<TestComputer['start']>;
  /** What he sees, and types into. */
  table = plan();

  constructor(name: string, service: PlayedService) {
    this.name = name;
    this.service = service;
    this.app = this.computer.start(service.asks(name, this.network));
  }

  /**
   * The workspace is noted before the wait. If a restart replaces the app meanwhile, the late
   * answer belongs to the old one and is dropped, so it can't overwrite what the new app has
   * shown.
   */
  async look(): Promise<void> {
    const { workspace } = this.app;
    const { table } = await workspace.current(true);
    if (table && workspace === this.app.workspace) this.table = table;
  }

  /**
   * Counts the text as wanted only once `replace` has resolved. The `completion` that other tests
   * wait for isn't awaited here, as on a slow network it might need a delivery that comes in a
   * later step.
   */
  async type(rowId: string, text: string): Promise<void> {
    this.table.rows.find(({ id }) => id === rowId)!.values[this.name] = text;
    const saving = this.app.workspace.replace(this.table);
    await settled();
    // Safe in the journal by now, whatever becomes of the network.
    await saving;
    this.wanted.set(rowId, text);
  }

  /**
   * The new app gets the same queue, so messages of the old one can still be delivered. The
   * service answers at once during the first look: held back, that answer would need a later step,
   * and the steps wait for this one.
   */
  async restart(): Promise<void> {
    this.app.kill();
    this.app = this.computer.start(this.service.asks(this.name, this.network));
    const { isSlow } = this.service;
    this.service.isSlow = false;
    await this.look();
    this.service.isSlow = isSlow;
  }
}

/**
 * The weights add up to ten: three steps in ten write, six settle a message, one does something
 * else. Three of the six fates are plain delivery, so about half of the messages picked arrive
 * normally. `which` reaches the fourth message in the queue, so they can overtake each other.
 */
const anyStep = fc.oneof(
  { weight: 3, arbitrary: fc.record({ act: fc.constantFrom('type', 'add'), who: fc.nat(2), which: fc.nat(2) }) },
  {
    weight: 6,
    arbitrary: fc.record({
      act: fc.constantFrom<Fate>('deliver', 'deliver', 'deliver', 'lose request', 'lose answer', 'deliver twice'),
      who: fc.nat(2),
      which: fc.nat(3),
    }),
  },
  {
    weight: 1,
    arbitrary: fc.record({ act: fc.constantFrom('retry', 'look', 'restart'), who: fc.nat(2), which: fc.nat(2) }),
  },
);

test('members who edit different cells lose nothing, whatever the network does', async () => {
  await fc.assert(
    fc.asyncProperty(
      fc.integer({ min: 2, max: 3 }),
      fc.array(anyStep, { maxLength: 50, size: 'max' }),
      async (count, steps) => {
        const service = new PlayedService(plan());
        const members = names.slice(0, count).map((name) => new Member(name, service));
        for (const member of members) await member.look();
        service.isSlow = true;
        for (const [at, { act, who, which }] of steps.entries()) {
          const member = members[who % count]!;
          const { workspace } = member.app;
          // The step's number makes the ID unique, such as `ben-7`. Nobody deletes records in this
          // test, so `which` from 0 to 2 finds one below.
          if (act === 'add') member.table.rows.push({ id: `${member.name}-${at}`, values: {} });
          if (act === 'add') await member.type(`${member.name}-${at}`, `${at}`);
          else if (act === 'type') await member.type(member.table.rows[which]!.id, `${at}`);
          else if (act === 'look') void member.look().catch(() => {});
          else if (act === 'retry')
            void workspace
              .retry()
              .then(() => member.look())
              .catch(() => {});
          else if (act === 'restart') await member.restart();
          else member.network.splice(which, 1)[0]?.(act as Fate);
          // Looks and retries are started without waiting for them, since their answers may hang
          // on a later step. This lets them get as far as they can before it.
          await settled();
        }
        // Goes first, so that whatever the last deliveries set off is answered without a queue.
        service.isSlow = false;
        for (const { network } of members) for (const message of network.splice(0)) message('deliver');
        for (const { app } of members) await saveAll(app.workspace);
        const stored = service.table('plan')!;
        const ids = stored.rows.map(({ id }) => id);
        // A request that was delivered twice, or sent again after its answer was lost, must not
        // add its record twice.
        expect(new Set(ids).size).toBe(ids.length);
        for (const { name, wanted, app } of members) {
          const now = new Map(stored.rows.map(({ id, values }) => [id, values[name]]));
          expect([...wanted].map(([id]) => [id, now.get(id)])).toEqual([...wanted]);
          expect(canonicalTable((await app.workspace.current(true)).table!)).toBe(canonicalTable(stored));
        }
      },
    ),
    { numRuns: 100 },
  );
});

test('members who edit the same cells end with the same table, and undo takes back only their own', async () => {
  const edit = fc.record({
    who: fc.nat(1),
    row: fc.nat(2),
    field: fc.constantFrom('ana', 'ben'),
    isMine: fc.boolean(),
  });
  await fc.assert(
    fc.asyncProperty(fc.array(edit, { maxLength: 12, size: 'max' }), async (edits) => {
      const service = new PlayedService(plan());
      const members = names.slice(0, 2).map((name) => new Member(name, service));
      for (const member of members) await member.look();
      /** By cell: whoever wrote it last, and what stood there before he began. */
      const written = new Map<string, { who: number; before: unknown }>();
      let isAlone = true;
      for (const [at, { who, row, field, isMine }] of edits.entries()) {
        const { table, app } = members[who]!;
        const key = `${row} ${field}`;
        const last = written.get(key);
        // Read from the service, as the member's own copy may be older than what the other has
        // stored since.
        const before = service.table('plan')!.rows[row]!.values[field];
        table.rows[row]!.values[field] = `${who} ${at}`;
        await (await app.workspace.replace(table)).completion;
        await saveAll(app.workspace, isMine ? 'mine' : 'theirs');
        await members[who]!.look();
        const now = service.table('plan')!.rows[row]!.values[field];
        if (now !== `${who} ${at}`) expect(isMine).toBe(false);
        else {
          // A run of writes by one member keeps the `before` of its first. If he writes `0 0` into
          // an empty cell and `0 3` later, undoing both has to bring back the empty cell, not `0
          // 0`.
          written.set(key, last?.who === who ? last : { who, before });
          // While `isAlone` holds, the stored edits are all the first member's, so his undo has to
          // restore every cell he wrote.
          if (who === 1) isAlone = false;
        }
      }
      const { workspace } = members[0]!.app;
      const theirs = [...written].filter(([, { who }]) => who === 1);
      const cell = (key: string) => {
        const [row, field] = key.split(' ');
        return service.table('plan')!.rows[Number(row)]!.values[field!];
      };
      // The second member's cells as they stand before the first undoes his steps. The loop below
      // ends when no step is left or one is refused.
      const kept = theirs.map(([key]) => cell(key));
      // A step that overlaps newer edits stays where it is.
      while (workspace.canUndo && (await workspace.undo().catch(() => false)));
      expect(theirs.map(([key]) => cell(key))).toEqual(kept);
      if (isAlone) for (const [key, { before }] of written) expect(cell(key)).toEqual(before);
      for (const member of members) {
        await member.look();
        expect(canonicalTable(member.table)).toBe(canonicalTable(service.table('plan')!));
      }
    }),
    { numRuns: 100 },
  );
});

test('an answer to a question about conflicts writes over nothing that came while it was read', async () => {
  const cell = fc.record({ row: fc.nat(2), field: fc.constantFrom('ana', 'ben') });
  const cells = fc.array(cell, { maxLength: 4 });
  await fc.assert(
    fc.asyncProperty(cells, cells, cells, fc.constantFrom('mine', 'theirs'), async (first, hers, later, decision) => {
      const service = new PlayedService(plan());
      const [ana, ben] = names.slice(0, 2).map((name) => new Member(name, service)) as [Member, Member];
      for (const member of [ana, ben]) await member.look();
      const write = async ({ table, app }: Member, all: typeof first, text: string): Promise<void> => {
        for (const [at, { row, field }] of all.entries()) {
          table.rows[row]!.values[field] = `${text} ${at}`;
          await (await app.workspace.replace(table)).completion;
        }
      };
      await write(ben, first, 'before');
      await write(ana, hers, 'hers');
      // Taken before Ben goes on, as her answer is about these conflicts and not about what he
      // writes next.
      const shown = ana.app.workspace.status.conflicts;
      await write(ben, later, 'while she reads');
      // The stored texts of Ben's second round, with repeats, sorted since their places don't
      // matter. One digit is enough because a round has at most four edits, numbered 0 to 3.
      const written = () =>
        JSON.stringify(service.table('plan')!.rows)
          .match(/while she reads \d/g)
          ?.sort();
      const before = written();
      await ana.app.workspace.retry(decision as 'mine', shown);
      expect(written()).toEqual(before);
    }),
    { numRuns: 100 },
  );
});

/** What a member can do to the structure of a table. `at` makes new ids, `which` chooses. */
const acts: Record<string, (table: StoredTable, which: number, at: number) => void> = {
  'add record': ({ rows, sections = [] }, which, at) => {
    const sectionId = sections[which]?.id;
    rows.push({ id: `r-${at}`, values: { Name: `${at}` }, ...(sectionId && { sectionId }) });
  },
  'delete record': ({ rows }, which) => void rows.splice(which, 1),
  type: ({ rows, columns }, which, at) => {
    const row = rows[which];
    // With four fields, step 6 writes into the third. `delete field` spares the first, so the
    // divisor isn't zero.
    if (row) row.values[columns[at % columns.length]!.id] = `${at}`;
  },
  'add field': ({ columns }, _, at) => void columns.push({ id: `f-${at}`, name: `F ${at}`, type: 'text' }),
  'delete field': (table, which) => {
    const [removed] = table.columns.splice(which + 1, 1);
    for (const { values } of table.rows) if (removed) delete values[removed.id];
  },
  'rename field': ({ columns }, which, at) => void (columns[which % columns.length]!.name = `N ${at}`),
  'add section': (table, _, at) => void (table.sections = [...(table.sections ?? []), { id: `s-${at}`, name: 'S' }]),
  'delete section': (table, which) => {
    const gone = table.sections?.splice(which, 1)[0]?.id;
    // Sections inside the deleted one lose their parent and its records stay without a section, so
    // that neither refers to an ID that is gone.
    for (const section of table.sections ?? []) if (gone && section.parentId === gone) delete section.parentId;
    for (const row of table.rows) if (gone && row.sectionId === gone) delete row.sectionId;
  },
  'move section': (table, which, at) => {
    const sections = table.sections ?? [];
    const [section, target] = [sections[which], sections[at % Math.max(1, sections.length)]];
    if (section && target) outcome(() => moveSection(table, section.id, target.id));
  },
};

test('whatever members make of a table at the same time, it can be saved', async () => {
  const step = fc.record({
    who: fc.nat(1),
    act: fc.constantFrom(...Object.keys(acts)),
    which: fc.nat(2),
    decide: fc.constantFrom('mine' as const, 'theirs' as const),
  });
  await fc.assert(
    fc.asyncProperty(fc.array(step, { maxLength: 15, size: 'max' }), async (steps) => {
      const service = new PlayedService(plan());
      const members = names.slice(0, 2).map((name) => new Member(name, service));
      for (const member of members) await member.look();
      for (const [at, { who, act, which, decide }] of steps.entries()) {
        const { table, app } = members[who]!;
        acts[act]!(table, which, at);
        await (await app.workspace.replace(table)).completion;
        // Throws if the change can't be saved within its rounds, which is what this test is about.
        // After steps 0, 3, 6 and so on the member doesn't look, so his next edit starts from an
        // older table.
        await saveAll(app.workspace, decide);
        // Now and then he works on with what he has seen.
        if (at % 3 > 0) await members[who]!.look();
      }
      for (const member of members) {
        await saveAll(member.app.workspace);
        await member.look();
        expect(canonicalTable(member.table)).toBe(canonicalTable(service.table('plan')!));
      }
    }),
    { numRuns: 100 },
  );
});
