// The online service as a process of its own, killed while its members save.

import { type ChildProcess, spawn } from 'node:child_process';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { afterAll, expect, test } from 'vitest';
import { ask, askBytes } from '../src/cloud/core/ask.ts';
import { boardRoutes, uploadRoutes } from '../src/cloud/routes.ts';
import { until } from './app.ts';
import { builtApp } from './build.ts';
import { startTestService, type TestMember } from './service.ts';

/**
 * Every start below uses this one folder; it is what carries accounts, boards and saves from a
 * killed process to the next.
 */
const folder = mkdtempSync(join(tmpdir(), 'quillfen-service-'));
afterAll(() => rmSync(folder, { recursive: true, force: true }));

async function start(): Promise<{ service: ChildProcess; origin: string }> {
  const program = join(await builtApp(), 'service/main.js');
  const service = spawn(process.execPath, [program, '--folder', folder], { stdio: ['ignore', 'pipe', 'inherit'] });
  for await (const line of service.stdout!) {
    const [origin] = /http:\/\/[\d.:]+/.exec(String(line)) ?? [];
    if (origin) return { service, origin };
  }
  // Reached when the output ends without an address, as when the process exits early.
  throw new Error('The service has not started.');
}

test('nothing that was acknowledged is lost when the service is killed', async () => {
  // The account and its session are made by a service within the test and stay in the folder, so
  // the token also holds for the processes started later.
  const first = await startTestService({ folder });
  const { token } = first.member('Mara');
  await first.stop();

  // Set anew for each process. The calls below read it when they are made, so the same member
  // follows the service to its new address.
  let origin = '';
  // Each call is a single fetch without another try, so the kill makes it reject and thereby ends
  // the endless loop in "save".
  const mara = (async (route: string, options: RequestInit = {}) => {
    const headers = { ...options.headers, Authorization: `Bearer ${token}` };
    const answer = await fetch(origin + route, { ...options, headers });
    if (!answer.ok) throw new Error(await answer.text());
    return answer;
  }) as TestMember;

  /** What the service has said that it keeps. */
  const kept = new Map<string, { revision: number; text: string }>();
  async function save(name: string): Promise<void> {
    const { board } = await ask(mara, boardRoutes.createBoard, { body: { name, visibility: 'private' } });
    kept.set(board.id, { revision: 0, text: '' });
    for (let revision = 0, round = 0; ; round++) {
      const text = `${name} ${round}`;
      // The size is announced in characters but sent in bytes. Both agree as long as the names are
      // plain ASCII, as "a0 12" is with 5.
      const body = { kind: 'scene', target: board.id, size: text.length, revision };
      const { id: upload } = await ask(mara, uploadRoutes.startUpload, { body });
      await ask(mara, uploadRoutes.uploadPart, { upload, part: 1, body: Buffer.from(text) });
      revision = Number((await ask(mara, uploadRoutes.completeUpload, { upload }))['revision']);
      // Noted only once the answer is here, so the map never claims more than the service has
      // acknowledged.
      kept.set(board.id, { revision, text });
    }
  }

  for (let round = 0; round < 4; round++) {
    const running = await start();
    origin = running.origin;
    // Checked before new saves begin. The first round finds the map empty; later ones go through
    // the boards of all rounds before.
    for (const [board, { revision, text }] of kept) {
      const archive = await askBytes(mara, boardRoutes.scene, { board });
      const found = Number(archive.headers.get('x-scene-revision'));
      expect(found).toBeGreaterThanOrEqual(revision);
      // The last save may have been finished without anybody hearing of it.
      if (found === revision) expect(await archive.text()).toBe(text);
    }
    // These end by failing when the service dies, which is expected here and therefore swallowed.
    const work = ['a', 'b', 'c'].map((name) => save(`${name}${round}`).catch(() => {}));
    await until(() => [...kept.values()].some(({ revision }) => revision > 0));
    // A random delay lets the kill hit a different step of a save each time.
    await wait(Math.random() * 1000);
    // This signal cannot be caught, so the service gets no chance to finish or tidy up anything.
    running.service.kill('SIGKILL');
    // A saver still running would otherwise carry on against the next process, while its boards
    // are being checked.
    await Promise.all(work);
  }
});
