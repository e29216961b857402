/*
 * Plays several people who edit the same plan through one `PlayedService`, and checks that they
 * end with equal tables, can go on working, and lose no text without being told. A `Member` wraps
 * one person's workspace, and its `shown` collects the conflicts and unfit changes reported to
 * him. Some tests pair up acts made from the same old table, others let fast-check draw sessions
 * in which requests are lost or delivered twice. `settle` brings a member to rest before results
 * are compared. Texts are then looked for in the stored table and in `shown`.
 */
import fc from 'fast-check';
import { expect, test } from 'vitest';
import { type Fate, type Network, PlayedService, TestComputer } from '../../../../tests/played-service.ts';
import { acted, actNames, planAndCrew } from '../../../../tests/table-acts.ts';
import { canonicalTable } from '../../changes/canonical-table.ts';
import type { StoredTable } from '../../changes/requests.ts';
import type { TableWorkspace } from './workspace.ts';

/**
 * `setImmediate` comes after the promise callbacks already queued, so what is waiting gets its
 * turn.
 */
const pause = () => new Promise<void>((resolve) => setImmediate(resolve));

/** Somebody who works on the plan, with all that he was ever shown of what he could not store. */
class Member {
  readonly shown = new Set<string>();
  /**
   * The requests on their way, as functions that take a fate. A restart keeps the list, so those
   * of the old page can still be answered.
   */
  readonly network: Network = [];
  readonly name: string;
  /**
   * Bound to one `TestComputer`, so a restart begins again on the same computer and not on a new
   * one.
   */
  readonly #start: () => { workspace: TableWorkspace; kill(): void };
  #app: { workspace: TableWorkspace; kill(): void };
  constructor(name: string, service: PlayedService) {
    this.name = name;
    const computer = new TestComputer();
    this.#start = () => computer.start(service.asks(name, this.network));
    this.#app = this.#start();
  }
  get workspace(): TableWorkspace {
    return this.#app.workspace;
  }
  restart(): void {
    this.#app.kill();
    this.#app = this.#start();
  }
  async look(): Promise<StoredTable> {
    return (await this.workspace.current(true)).table!;
  }
  /**
   * `seen` may be older than what is stored by now; acting on it is what can bring about
   * conflicts.
   */
  async does(act: string, text: string, seen: StoredTable): Promise<void> {
    await (await this.workspace.replace(acted(act, seen, text, this.name))).completion;
    await this.settle();
  }
  /**
   * Every round waits for the saving to end, then stops if nothing is pending and no error stands.
   * Otherwise it tries again, and in a conflict insists on his own change. Rounds 0 to 5 may
   * retry; the seventh look at an unsettled state throws.
   */
  async settle(): Promise<void> {
    for (let round = 0; ; round++) {
      while (this.workspace.status.saving) await pause();
      const { conflicts, error, pending } = this.workspace.status;
      if (!pending && !error) break;
      this.shown.add(JSON.stringify(conflicts));
      if (round > 5) throw new Error(`${this.name} is stuck: ${error}`);
      await this.workspace.retry(conflicts.length ? 'mine' : undefined);
    }
    this.shown.add(JSON.stringify(this.workspace.status.unfit));
  }
}

async function together(one: string, other: string): Promise<string> {
  const service = new PlayedService(...planAndCrew());
  for (const name of ['ana', 'ben', 'cem']) service.access.set(name, 'editor');
  const [ana, ben] = [new Member('ana', service), new Member('ben', service)];
  // Both look before either acts, so the change of `ben` is built on a table without that of
  // `ana`.
  const [hers, his] = [await ana.look(), await ben.look()];
  await ana.does(one, 'anaswords', hers);
  await ben.does(other, 'benswords', his);
  const stored = service.table('plan')!;
  for (const member of [ana, ben])
    if (canonicalTable(await member.look()) !== canonicalTable(stored)) return `${member.name} sees something else`;
  const everything = [JSON.stringify(stored), ...ana.shown, ...ben.shown].join();
  const [alone] = planAndCrew();
  for (const [member, act, words] of [
    [ana, one, 'anaswords'],
    [ben, other, 'benswords'],
  ] as const) {
    // The act is played on a fresh plan to learn whether it writes the words at all; if it
    // doesn't, they need not be found.
    const isWritten = JSON.stringify(acted(act, alone, words, member.name)).includes(words);
    if (isWritten && !everything.includes(words)) return `${words} are gone`;
  }
  for (const member of [ana, ben]) {
    const table = await member.look();
    table.rows.at(-1)!.values['Notes'] = member.name;
    if (!(await (await member.workspace.replace(table)).completion)) return `${member.name} can’t go on`;
  }
  return '';
}

test.each(actNames)(
  'whoever does something while others %s, both can go on, see the same, and find their words',
  async (one) => {
    // Gathered instead of thrown at the first, so a failure lists all the pairs that go wrong with
    // this act.
    const faults: string[] = [];
    for (const other of actNames) {
      const fault = await together(one, other).catch((error: Error) => `throws ${error.message}`);
      if (fault) faults.push(`${one} + ${other}: ${fault}`);
    }
    expect(faults).toEqual([]);
  },
);

test('whoever comes too late for the last place, or for somebody who has left, goes on without it', async () => {
  const [plan, crew] = planAndCrew();
  const view = (at: number, ownerId: string) =>
    ({ id: `v${at}`, name: `V${at}`, description: '', scope: 'personal', ownerId, locked: false, config: {} }) as const;
  // Each case holds its name, the tables, what happens after `ben` has looked, and what he does
  // then.
  const cases: [string, StoredTable[], (service: PlayedService, ana: Member) => Promise<void>, Act][] = [
    [
      'the last table',
      [plan, ...Array.from({ length: 30 }, (_, at) => ({ ...crew, id: `t${at}`, name: `T${at}` }))],
      async (_, ana) => void (await ana.workspace.create('Hers')),
      async (ben) => void (await ben.workspace.create('Benswords')),
    ],
    [
      'the last view, among those that he can’t see',
      [{ ...plan, savedViews: Array.from({ length: 50 }, (_, at) => view(at, 'ana')) }, crew],
      async () => {},
      (ben, seen) => ben.does('save a view', 'Benswords', seen),
    ],
    [
      'somebody who leaves',
      [plan, crew],
      async (service) => void service.access.delete('cem'),
      (ben, seen) => ben.does('assign somebody', '', seen),
    ],
  ];
  for (const [name, tables, meanwhile, act] of cases) {
    const service = new PlayedService(...tables);
    for (const name of ['ana', 'ben', 'cem']) service.access.set(name, 'editor');
    const [ana, ben] = [new Member('ana', service), new Member('ben', service)];
    await ana.look();
    const seen = await ben.look();
    await meanwhile(service, ana);
    await act(ben, seen);
    await ben.settle();
    const { unfit } = ben.workspace.status;
    // Exactly one change is set aside, and its words tell him which. In the last case they name
    // the member who left, as that act is given no text.
    expect([unfit.length, unfit[0]?.words], name).toEqual([1, name === 'somebody who leaves' ? 'cem' : 'Benswords']);
    await ben.workspace.select('plan');
    await ben.does('type a report', 'Fine', await ben.look());
    expect(service.table('plan')!.rows[0]!.values['Notes'], name).toBe('Fine');
  }
});

test('undo brings a record back with the option that it had, whatever that is called now', async () => {
  const service = new PlayedService(...planAndCrew());
  for (const name of ['ana', 'ben', 'cem']) service.access.set(name, 'editor');
  const [ana, ben] = [new Member('ana', service), new Member('ben', service)];
  await ana.does('type a name', 'Hers', await ana.look());
  await ana.does('add a record', 'late', await ana.look());
  const table = await ana.look();
  table.rows.pop();
  expect(await (await ana.workspace.replace(table)).completion).toBe(true);
  await ben.does('rename an option', 'Overdue', await ben.look());
  expect(await ana.workspace.undo()).toBe(true);
  expect(service.table('plan')!.rows.at(-1)!.values).toEqual({ Name: 'late', State: 'Overdue' });
  // `ana` made three changes. The first undo brought the record back; these two take away its
  // adding and the name typed before, which leaves the names as they began.
  expect([await ana.workspace.undo(), await ana.workspace.undo()]).toEqual([true, true]);
  expect(service.table('plan')!.rows.map(({ values }) => values['Name'])).toEqual(['A', 'B', 'C']);
});

type Act = (ben: Member, seen: StoredTable) => Promise<void>;

/**
 * A step picks one of three people and, five times in seven, an act from `names`. `deliver` is
 * listed twice, so two fates in five are plain deliveries. `size` lets sessions come near 25
 * steps, which the default seldom does.
 */
const session = (names: readonly string[]) =>
  fc.array(
    fc.record({
      who: fc.nat(2),
      act: fc.oneof(
        { weight: 5, arbitrary: fc.constantFrom(...names) },
        { weight: 2, arbitrary: fc.constantFrom('look', 'restart', 'lose his rights', 'get them back') },
      ),
      /** What becomes of the requests that are on their way afterwards. */
      fates: fc.array(fc.constantFrom<Fate>('deliver', 'deliver', 'lose request', 'lose answer', 'deliver twice'), {
        maxLength: 6,
      }),
    }),
    { maxLength: 25, size: 'max' },
  );

/** Three work at once. Answers what they have added, as soon as nothing is on its way any more. */
async function work(service: PlayedService, members: readonly Member[], steps: Steps): Promise<string[]> {
  // Takes a text when the workspace has accepted the change, not when the service has stored it.
  const added: string[] = [];
  for (const { name } of members) service.access.set(name, 'editor');
  const seen = new Map<Member, StoredTable>();
  for (const member of members) seen.set(member, await member.look());
  // From here on requests wait for a fate. The looks above are awaited, so they had to come first.
  service.isSlow = true;
  for (const [at, { who, act, fates }] of steps.entries()) {
    const member = members[who]!;
    const { workspace } = member;
    // The page that has asked may be gone by then.
    const see = (table: StoredTable): void => void (workspace === member.workspace && seen.set(member, table));
    if (act === 'look') void member.look().then(see, () => {});
    else if (act === 'undo' || act === 'redo') void workspace[act]().catch(() => {});
    else if (act === 'restart') {
      member.restart();
      // The new page's first look is awaited, and no fates are handed out meanwhile.
      service.isSlow = false;
      seen.set(member, await member.look());
      service.isSlow = true;
    } else if (act === 'lose his rights') service.access.set(member.name, 'viewer');
    else if (act === 'get them back') service.access.set(member.name, 'editor');
    else {
      // Step 1 gives `text-1-`. The closing hyphen keeps it from being found inside `text-12-`.
      const text = `text ${at}.`.replace(/\W/g, '-');
      try {
        const changed = acted(act, seen.get(member)!, text, member.name);
        void workspace.replace(changed).then(
          () => act.startsWith('add') && added.push(text),
          () => {},
        );
      } catch {
        // It can't be done with the table as it is.
      }
    }
    await pause();
    for (const fate of fates) {
      // A fate goes to the oldest request of whoever acted; with none waiting it goes unused.
      member.network.shift()?.(fate);
      await pause();
    }
  }
  service.isSlow = false;
  // Someone left as a viewer could not store what is still pending.
  for (const { name } of members) service.access.set(name, 'editor');
  for (let round = 0; round < 50; round++) {
    // `splice(0)` empties the list before the answers go out. Requests that these set off wait for
    // the next round.
    for (const { network } of members) for (const answer of network.splice(0)) answer('deliver');
    await pause();
  }
  for (const member of members) {
    await member.workspace.refresh();
    await member.settle();
  }
  return added;
}

type Steps = readonly { readonly who: number; readonly act: string; readonly fates: readonly Fate[] }[];

const three = (service: PlayedService) => ['ana', 'ben', 'cem'].map((name) => new Member(name, service));

test('whatever three do, late or lost, all end with the same valid tables and can go on', async () => {
  await fc.assert(
    fc.asyncProperty(session([...actNames, 'undo', 'undo', 'redo']), async (steps) => {
      const service = new PlayedService(...planAndCrew());
      const members = three(service);
      await work(service, members, steps);
      for (const member of members) {
        const table = await member.look();
        expect(canonicalTable(table)).toBe(canonicalTable(service.table('plan')!));
        // Going on means that one more record is stored, by one member after another.
        table.rows.push({ id: `last-${member.name}`, values: {} });
        expect(await (await member.workspace.replace(table)).completion).toBe(true);
        await member.settle();
      }
    }),
    { numRuns: 100 },
  );
}, 120_000);

test('what somebody adds is there in the end, or he is shown it', async () => {
  // Acts that may take away or replace somebody's text are left out, and so are undo and redo, as
  // a missing text would then prove nothing.
  const harmless = actNames.filter((name) => !/delete|remove|name|make|limit/.test(name));
  await fc.assert(
    fc.asyncProperty(session(harmless), async (steps) => {
      const service = new PlayedService(...planAndCrew());
      const members = three(service);
      const added = await work(service, members, steps);
      const found = [JSON.stringify(service.table('plan')), ...members.flatMap(({ shown }) => [...shown])].join();
      expect(added.filter((text) => !found.includes(text))).toEqual([]);
    }),
    { numRuns: 100 },
  );
}, 120_000);
