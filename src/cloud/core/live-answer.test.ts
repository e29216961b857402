/*
 * Puts a false network between a live member and a real test service. The first answers to an edit
 * are made up and never reach the service; everything else goes through. The edit must be sent
 * again until the service's own store holds it.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { LiveMember } from '../../../tests/live-member.ts';
import { startTestService, type TestMember } from '../../../tests/service.ts';
import { board as emptyBoard, item } from '../../../tests/small-scene.ts';
import { boardRoutes, liveRoutes } from '../routes.ts';
import { liveStore } from '../service/live-store.ts';
import type { Api } from './api.ts';
import { ask } from './ask.ts';

test('an edit waits until the service itself has taken it, whoever else answers', async () => {
  const service = await startTestService();
  const profile = mkdtempSync(join(tmpdir(), 'quillfen-profile-'));
  try {
    const mara = service.member('Mara');
    const { id } = (await ask(mara, boardRoutes.createBoard, { body: { name: 'Chairs', visibility: 'private' } }))
      .board;
    await ask(mara, liveRoutes.goLive, { board: id, body: { scene: emptyBoard(), archiveRevision: 0 } });
    // Taken from the end, so the sign-in page comes first and `{}` last. The one with an access
    // and a revision looks most like a real answer. All of them arrive with status 200, so the
    // status can't give them away.
    const nonsense = ['{}', '[]', 'null', '"ok"', '{"access":"editor","revision":9}', '<html>Sign in to this network'];
    const call: Api = async (route, options) => {
      const isEdit = route.endsWith('/canvas/ops');
      return isEdit && nonsense.length ? new Response(nonsense.pop()) : mara(route, options);
    };
    // `call` is a bare function, so it gets the identity fields of the member it stands in for.
    const api = Object.assign(call, { id: mara.id, person: mara.person, token: mara.token, origin: mara.origin });
    const member = await new LiveMember(api as TestMember, id, profile).open();
    member.edit((scene) => scene.items.push(item('a')));
    const kept = () => liveStore(service.service).find(id)!;
    await member.finish(() => kept().revision);
    expect(kept().board.items).toHaveLength(1);
    // Shows that all six false answers were used up, so the item didn't simply arrive at the first
    // try.
    expect(nonsense).toEqual([]);
    member.stop();
  } finally {
    await service.stop();
    rmSync(profile, { recursive: true, force: true });
  }
});
