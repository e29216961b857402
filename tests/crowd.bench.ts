// Many people at the same place of the online service at once: how long it keeps everybody else waiting. It runs in a
// process of its own, as for a team.

import { randomUUID } from 'node:crypto';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { chatRoutes } from '../src/chat/routes.ts';
import { ask } from '../src/cloud/core/ask.ts';
import { liveRoutes } from '../src/cloud/routes.ts';
import { createBoard } from '../src/cloud/service/boards.ts';
import { liveStore } from '../src/cloud/service/live-store.ts';
import { setRole } from '../src/cloud/service/members.ts';
import { limits } from '../src/model/scene.ts';
import { boardPlace } from '../src/service/streams.ts';
import { report } from './measure.ts';
import { notes } from './notes.ts';
import { startTestService } from './service.ts';
import { runService, type ServiceProcess } from './service-process.ts';

/**
 * Fills a folder with data through a test service in this process, stops it, then runs the service
 * as a process of its own on that folder and measures it from here. Three loads follow: a long
 * chat read by many after each message, one full board opened by many at once, and many full
 * boards opened under a small heap. The chat and the boards made during the preparation are what
 * all later requests ask for.
 */
const [readers, openers, messages] = [20, 50, 50_000];

const folder = mkdtempSync(join(tmpdir(), 'quillfen-'));
const prepared = await startTestService({ folder });
const people = Array.from({ length: openers }, (_, at) => prepared.member(`Member ${at}`));
const owner = people[0]!.id;

function teamBoard(): string {
  const id = createBoard(prepared.service, owner, 'Chairs', 'private');
  // The owner is the first of the people, so only the rest need a role. After this all fifty can
  // open the board.
  for (const { id: each } of people.slice(1)) setRole(prepared.service, { id, owner } as never, each, 'editor');
  return id;
}

const chat = teamBoard();
const { store } = prepared.service;
store.write(() => {
  // The authors take turns among the first 20 people. Every tenth message answers the one three
  // before it: m10 has m7 as its parent.
  for (let at = 1; at <= messages; at++)
    store.run(
      'INSERT INTO messages (place, seq, id, account, text, created_at, parent) VALUES (?, ?, ?, ?, ?, ?, ?)',
      ...[boardPlace(chat), at, `m${at}`, people[at % readers]!.id, `What we said about chair ${at}`, at],
      at % 10 ? null : `m${at - 3}`,
    );
});
const full = Array.from({ length: 20 }, () => {
  const id = teamBoard();
  liveStore(prepared.service).begin(id, notes(limits.items, limits.annotations - 1000, 11));
  return id;
});
// The folder passes to the service process below, so this one has to let go of it first.
await prepared.stop();

const open = async (service: ServiceProcess, nth: number, board: string): Promise<number> => {
  // Taken as it comes: making objects of it is the work of the one who opens it.
  const answer = await service.api(people[nth]!)(liveRoutes.live.path.replace(':board', board));
  return (await answer.arrayBuffer()).byteLength;
};

const service = await runService(folder);

const read = (nth: number) =>
  ask(service.api(people[nth]!), chatRoutes.messages, { kind: 'boards', place: chat, query: {} });
const readAll = () => Promise.all(people.slice(0, readers).map((_, nth) => read(nth)));
// One reading before the count begins, so that work done only the first time stays out of the
// result.
await readAll();
const rounds = 20;
const before = await service.state();
for (let round = 0; round < rounds; round++) {
  const body = { id: randomUUID(), text: `Round ${round}`, parentId: null, files: [], gif: null, mentions: [] };
  await ask(service.api(people[0]!), chatRoutes.send, { kind: 'boards', place: chat, body });
  await readAll();
}
// Whoever comes last waits for all of it.
const reading = ((await service.state()).cpu - before.cpu) / rounds;
report(`Processor time for a message that ${readers} read, in a chat of ${messages}`, reading * 1000, 50, ' ms');

const openAll = () => Promise.all(people.slice(0, readers).map((_, nth) => open(service, nth, full[0]!)));
// Again one opening goes first, and the processor time is noted only after it.
await open(service, 0, full[0]!);
await service.state();
await wait(200);
const { cpu } = await service.state();
await openAll();
const opened = await service.state();
report(`The longest wait of others while ${readers} open a full board`, opened.longestWait, 100, ' ms');
report('Processor time for each of them', ((opened.cpu - cpu) / readers) * 1000, 100, ' ms');
await service.stop();

const small = await runService(folder, '--max-old-space-size=512');
/**
 * Boards are shared out by remainder: persons 0, 20 and 40 open the same one. Waiting for all to
 * settle lets a refusal be counted instead of ending the run.
 */
const results = await Promise.allSettled(people.map((_, nth) => open(small, nth, full[nth % full.length]!)));
const refused = results.filter(({ status }) => status === 'rejected').length;
report('Of 50 people who open 20 full boards, with 512 MB of heap, so many can’t', refused, 0);
await small.stop();
rmSync(folder, { recursive: true, force: true });
process.exit();
