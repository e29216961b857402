/*
 * Runs the check for usage alerts against a made-up service and an empty temporary profile. `said`
 * collects what the owner is told and `asked` the routes that are called, so that silence and
 * needless questions both show.
 */
import { mkdtempSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import type { Api } from './api.ts';
import { usageAlerts } from './usage-alerts.ts';

test('an owner hears of each alert once, also after a restart; nobody else does', async () => {
  const profile = mkdtempSync(join(tmpdir(), 'quillfen-'));
  let role = 'owner';
  let alerts = ['a', 'b'].map((id) => ({ id, message: `Alert ${id}.` }));
  const asked: string[] = [];
  const api: Api = async (route) => {
    asked.push(route);
    return Response.json(route === '/api/me' ? { user: { role } } : { alerts });
  };
  const said: string[] = [];
  const start = () => usageAlerts({ profile, api, tell: (message) => said.push(message) });
  const check = start();
  // Both calls share one running check; the later ones find `a` and `b` known.
  await Promise.all([check(), check()]);
  await check();
  await start()();
  expect(said).toEqual(['Alert a. Open Your boards > Usage & costs.']);

  alerts = Array.from({ length: 150 }, (_, at) => ({ id: `n${at}`, message: '' }));
  await check();
  const kept = JSON.parse(await readFile(join(profile, 'usage-alerts-seen.json'), 'utf8'));
  // By then 152 ids are known, and the last 100 are n50 to n149.
  expect([kept.length, kept.at(-1)]).toEqual([100, 'n149']);

  role = 'member';
  asked.length = 0;
  await check();
  expect(asked).toEqual(['/api/me']);
});
