// Three people at random work on one board, with answers delayed, lost and refused, streams cut and applications killed:
// in the end all have the same valid board, and the service has everything that anybody did exactly once.

import assert from 'node:assert/strict';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import fc from 'fast-check';
import { createBoard } from '../src/cloud/service/boards.ts';
import { liveStore } from '../src/cloud/service/live-store.ts';
import { setRole } from '../src/cloud/service/members.ts';
import { validateScene } from '../src/model/scene-validation.ts';
import { LiveMember } from './live-member.ts';
import { makeEdits, randomEdits } from './random-scene.ts';
import { startTestService } from './service.ts';

const troubles = [
  { hangUp: 'after' },
  { hangUp: 'before' },
  { status: 503 },
  { delay: 20 },
  'cut',
  'kill',
  'leave',
] as const;
const round = fc.record({
  by: fc.nat(2),
  edits: randomEdits,
  isBusy: fc.boolean(),
  isUndone: fc.boolean(),
  trouble: fc.option(fc.constantFrom(...troubles)),
});

/** Fails with the shortest history that does, if one fails. */
export async function tortureLive(sessions: number): Promise<void> {
  const folder = mkdtempSync(join(tmpdir(), 'quillfen-'));
  const service = await startTestService();
  let begun = 0;

  const session = fc.asyncProperty(fc.array(round, { minLength: 5, maxLength: 20 }), async (rounds) => {
    // Nobody makes hundreds of boards in a row.
    begun++;
    const people = ['Mara', 'Ilse', 'Tomas'].map((name) => service.member(`${name}${begun}`));
    const [{ id: owner }, ...others] = people as [(typeof people)[0], ...typeof people];
    const id = createBoard(service.service, owner, 'Chairs', 'private');
    for (const each of others) setRole(service.service, { id, owner } as never, each.id, 'editor');
    const members = people.map((api, at) => new LiveMember(api, id, join(folder, `${id}-${at}`)));
    for (const member of members) await member.open();

    for (const [at, { by, edits, isBusy, isUndone, trouble }] of rounds.entries()) {
      const member = members[by]!;
      const [method, path] = at % 2 ? ['POST', '/ops'] : ['GET', ''];
      if (trouble === 'cut') await service.diagnose('streams', { place: `board:${id}` });
      else if (typeof trouble === 'object' && trouble)
        await service.diagnose('rules', { method, path: `/api/boards/${id}/canvas${path}`, effect: trouble });
      member.isBusy = isBusy;
      member.edit((scene) => makeEdits(scene, edits, `${by}-${at}-`));
      if (isUndone) member.undo();
      if (trouble === 'leave') member.leave();
      if (trouble === 'kill' || trouble === 'leave') await member.restart();
    }

    const { store } = service.service;
    const revision = () => liveStore(service.service).find(id)!.revision;
    // The last one to finish may have told the others something.
    for (const member of [...members, ...members]) await member.finish(revision);
    const [first, ...same] = members.map(({ now }) => JSON.parse(JSON.stringify(now)));
    validateScene(first);
    for (const each of same) assert.deepEqual(each, first);
    const lists = store.all<{ id: string }>("SELECT id FROM live_lists WHERE board = ? AND id <> ''", id);
    assert.deepEqual(lists.map((list) => list.id).sort(), members.flatMap(({ sent }) => sent).sort());
    for (const member of members) member.stop();
  });
  try {
    await fc.assert(session, { numRuns: sessions });
  } finally {
    await service.stop();
    // What was being written when the last ones left.
    await wait(200);
    rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
  }
}
