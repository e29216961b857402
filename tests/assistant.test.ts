import { afterEach, expect, test } from 'vitest';
import { type App, startApp } from './app.ts';
import { call, type ScriptedModel, startModel } from './model.ts';
import { startTestService, type TestService, visit } from './service.ts';

let service: TestService;
let model: ScriptedModel;
let app: App | undefined;
afterEach(() => Promise.all([app?.stop(), service.stop(), model.stop()]));

test('a request changes the board by the model of the service, and the answer comes back', async () => {
  [model, service] = await Promise.all([startModel({ play: () => ['Yes.'] }), startTestService()]);
  const mara = service.member('Mara');
  await visit(mara, '/assistant', { address: model.address, model: 'large', key: 'sk-secret-key-of-mara' });
  app = await startApp({ member: mara });
  const { page } = app;
  await expect.poll(() => page.getAttribute('html', 'data-kestle-access')).toBe('true');
  const opened = await page.evaluate(() => board.ai('workbench-open'));
  const { origin, hash } = new URL((opened as { value: { url: string } }).value.url);
  const ask = async (route: string, body: object) => {
    const headers = { Authorization: `Bearer ${hash.slice(1)}` };
    const answer = await fetch(`${origin}/api/${route}`, { method: 'POST', headers, body: JSON.stringify(body) });
    return answer.json();
  };
  const { id } = await ask('new', {});
  model.next(call('edit_board', { plan: { summary: 'Add a note', actions: [{ kind: 'note', text: 'Brass' }] } }));
  model.next('There it is.');
  await ask('send', { id, text: 'Add a note about brass' });
  await page.waitForSelector('text=Brass');
  await expect.poll(async () => (await ask('state', {})).sessions[0].messages.at(-1).text).toBe('There it is.');
});
