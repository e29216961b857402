// 200 members on 50 boards of 500 items, each of whom edits once a second and hears the others: how long the online
// service takes for an answer, and what it keeps in memory. It runs in a process of its own, as for a team.

import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { ask } from '../src/cloud/core/ask.ts';
import { hear } from '../src/cloud/core/events.ts';
import { type LiveAnswer, liveRoutes } from '../src/cloud/routes.ts';
import { createBoard } from '../src/cloud/service/boards.ts';
import { liveStore } from '../src/cloud/service/live-store.ts';
import { setRole } from '../src/cloud/service/members.ts';
import { middle, report } from './measure.ts';
import { startTestService, type TestMember } from './service.ts';
import { runService } from './service-process.ts';
import { board, item } from './small-scene.ts';

const [boards, membersEach, items] = [50, 4, 500];
/** In seconds. */
const [warmUp, time] = [10, 30];

const folder = mkdtempSync(join(tmpdir(), 'quillfen-'));
const text = 'What we said about this one. '.repeat(5);
const scene = () =>
  board({
    items: Array.from({ length: items }, (_, at) =>
      item(`i${at}`, { type: 'note', name: 'Note', text, x: (at % 25) * 300, y: Math.floor(at / 25) * 300 }),
    ),
  });

/**
 * The revision is the newest one of the board that this member knows. It goes along as "since"
 * with edits and questions.
 */
type Member = { api: TestMember; board: string; revision: number };
const members: Member[] = [];
/**
 * The boards are prepared by a service within this process. As it is given the folder, stopping it
 * leaves the folder in place for the measured one.
 */
const prepared = await startTestService({ folder });
for (let at = 0; at < boards; at++) {
  const people = Array.from({ length: membersEach }, (_, nth) => prepared.member(`Member ${at}-${nth}`));
  const owner = people[0]!.id;
  const id = createBoard(prepared.service, owner, `Board ${at}`, 'private');
  // The owner is left out here, having the board from its creation. The cast lets a bare id and
  // owner stand for a whole board.
  for (const { id: each } of people.slice(1)) setRole(prepared.service, { id, owner } as never, each, 'editor');
  liveStore(prepared.service).begin(id, scene());
  for (const api of people) members.push({ api, board: id, revision: 0 });
}
// It has to be over before the other process opens the same folder.
await prepared.stop();

const service = await runService(folder);
/**
 * The function can be taken out of its object because it relies on its closure and not on "this".
 */
const { origin, state } = service;

const times: number[] = [];
/** Of a call that needs no work: what a busy computer adds to each. */
const plain: number[] = [];
const end = new AbortController();
/**
 * Answers and events overtake each other, so the larger revision wins and a late answer never sets
 * the member back.
 */
const take = (member: Member, answer: LiveAnswer) => {
  if ('revision' in answer) member.revision = Math.max(member.revision, answer.revision);
};

async function work(member: Member, nth: number): Promise<void> {
  const api = service.api(member.api);
  const { board } = member;
  take(member, await ask(api, liveRoutes.live, { board, query: {} }));
  // Not awaited, as it listens beside the edits until the signal ends it. The empty catch keeps a
  // broken stream from ending the whole measurement as an unhandled rejection.
  void hear(
    api,
    { board },
    async ({ type, revision, since }) => {
      if (type !== 'canvas' || Number(revision) <= member.revision) return;
      // A member at 7 who hears of 8 since 7 just moves on. Hearing of 10 since 9, it has missed
      // something and asks for what came after 7. News of 7 or less, such as its own edit already
      // answered, was dropped above.
      if (since === member.revision) return void (member.revision = Number(revision));
      take(member, await ask(api, liveRoutes.live, { board, query: { since: String(member.revision) } }));
    },
    end.signal,
  ).catch(() => {});
  // Spreads the members over the second; otherwise they would all edit at the same moment.
  await wait(Math.random() * 1000);
  for (let edit = 0; !end.signal.aborted; edit++) {
    const start = performance.now();
    // Member 3 in its edit 2 takes (111 + 22) % 500, item i133. Since 11 and 500 share no factor,
    // a member goes through all 500 items before it returns to one.
    const id = `i${(nth * 37 + edit * 11) % items}`;
    const changes = [{ collection: 'items', id, set: { x: edit * 10, y: nth } }] as const;
    const body = { id: `${nth}-${edit}`, changes, since: member.revision };
    take(member, await ask(api, liveRoutes.change, { board, body }));
    const spent = performance.now() - start;
    times.push(spent);
    const startPlain = performance.now();
    await (await fetch(`${origin}/api/service`)).text();
    plain.push(performance.now() - startPlain);
    // Only the edit's own time is taken off. After an edit of more than a second the delay is
    // negative, which the timer treats as the shortest one.
    await wait(1000 - spent);
  }
}

const working = Promise.all(members.map(work));
await wait(warmUp * 1000);
// Emptied in place, since the members go on adding to these same arrays.
times.length = plain.length = 0;
const before = await state();
await wait(time * 1000);
const after = await state();
end.abort();
// The signal is looked at between edits, so members finish the one they are at. Stopping the
// service earlier would make those calls fail.
await working;
await service.stop();
rmSync(folder, { recursive: true });

const sorted = times.toSorted((a, b) => a - b);
const edits = times.length / time;
console.log(`${edits.toFixed(0)} edits a second. What needs no work is answered after ${middle(plain).toFixed(1)} ms.`);
report('An edit’s answer, the middle one', middle(times), 5, ' ms');
// With 6000 times this is index 5940, which leaves 59 slower ones.
report('An edit’s answer, 99 of 100', sorted[Math.floor(sorted.length * 0.99)]!, 50, ' ms');
// Seconds become milliseconds: 12 seconds of processor time over 6000 edits are 2 ms each. The
// plain call after each edit is included.
report('Processor time for an edit that three others hear', ((after.cpu - before.cpu) / times.length) * 1000, 3, ' ms');
// Growth in megabytes per second, times 600 seconds: 2 MB within the 30 seconds measured would
// report 40 MB.
report('Memory that ten minutes would add', ((after.memory - before.memory) / time) * 600, 50, ' MB');
