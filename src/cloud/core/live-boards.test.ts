import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import fc from 'fast-check';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { LiveMember } from '../../../tests/live-member.ts';
import { startTestService, type TestMember, type TestService } from '../../../tests/service.ts';
import { makeEdits, randomEdits } from '../../model/random-scene.ts';
import { validateScene } from '../../model/scene-validation.ts';
import { boardRoutes } from '../routes.ts';
import { liveStore } from '../service/live-store.ts';
import { setRole } from '../service/members.ts';
import { ask } from './ask.ts';

const folder = mkdtempSync(join(tmpdir(), 'quillfen-'));
let service: TestService;
let people: TestMember[];
beforeAll(async () => {
  service = await startTestService();
  people = ['Mara', 'Ilse', 'Tomas'].map((name) => service.member(name));
});
afterAll(async () => {
  await service.stop();
  rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
});

async function teamBoard(): Promise<string> {
  const [owner, ...others] = people;
  const { id } = (await ask(owner!, boardRoutes.createBoard, { body: { name: 'Chairs', visibility: 'private' } }))
    .board;
  for (const each of others) setRole(service.service, { id, owner: owner!.id } as never, each.id, 'editor');
  return id;
}

const effects = [{ hangUp: 'after' }, { hangUp: 'before' }, { status: 503 }, { delay: 20 }, 'cut', 'kill'] as const;
const round = fc.record({
  by: fc.nat(2),
  edits: randomEdits,
  isBusy: fc.boolean(),
  isUndone: fc.boolean(),
  effect: fc.option(fc.constantFrom(...effects)),
});

test('whatever the network and the applications do, everybody ends with the same board', {
  timeout: 120_000,
}, async () => {
  await fc.assert(
    fc.asyncProperty(fc.array(round, { minLength: 5, maxLength: 20 }), async (rounds) => {
      const id = await teamBoard();
      const members = await Promise.all(
        people.map((api, at) => new LiveMember(api, id, join(folder, `${id}-${at}`)).open()),
      );
      for (const [at, { by, edits, isBusy, isUndone, effect }] of rounds.entries()) {
        const member = members[by]!;
        const path = `/api/boards/${id}/canvas${at % 2 ? '/ops' : ''}`;
        if (effect === 'cut') await service.diagnose('streams', { place: `board:${id}` });
        else if (effect && effect !== 'kill')
          await service.diagnose('rules', { method: at % 2 ? 'POST' : 'GET', path, effect });
        member.isBusy = isBusy;
        member.edit((scene) => makeEdits(scene, edits, `${by}-${at}-`));
        if (isUndone) member.undo();
        if (effect !== 'kill') continue;
        member.kill();
        // Whoever can't reach the service tries again.
        for (let isOpen = false; !isOpen; )
          isOpen = await member.open().then(
            () => true,
            () => false,
          );
      }
      const revision = () => liveStore(service.service).find(id)!.revision;
      // The last one to finish may have told the others something.
      for (const member of [...members, ...members]) await member.finish(revision);
      const [first, ...others] = members.map(({ now }) => JSON.parse(JSON.stringify(now)));
      validateScene(first);
      for (const other of others) expect(other).toEqual(first);
      const lists = service.service.store.all<{ id: string }>(
        'SELECT id FROM live_lists WHERE board = ? AND id <> ?',
        id,
        '',
      );
      expect(lists.map((list) => list.id).sort()).toEqual(members.flatMap(({ sent }) => sent).sort());
      for (const member of members) member.kill();
    }),
    { numRuns: 6 },
  );
});
