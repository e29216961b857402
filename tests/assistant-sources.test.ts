import { afterEach, expect, test } from 'vitest';
import { type App, startApp } from './app.ts';
import { playSites } from './linked-sites.ts';
import { type ScriptedModel, startModel } from './model.ts';
import { startTestService, type TestService, visit } from './service.ts';

let sites: ReturnType<typeof playSites>;
let service: TestService;
let model: ScriptedModel;
let app: App | undefined;
afterEach(async () => {
  await Promise.all([app?.stop(), service.stop(), model.stop()]);
  sites.stop();
});

/** Starts the application as Mara, whose service has a model and clients at Google and Dropbox. */
async function start() {
  sites = playSites();
  [model, service] = await Promise.all([startModel({ play: () => ['Yes.'] }), startTestService()]);
  const mara = service.member('Mara');
  await visit(mara, '/assistant', { address: model.address, model: 'large', key: 'sk-secret-key-of-mara' });
  await sites.setUp(mara);
  app = await startApp({ member: mara });
  await expect.poll(() => app!.page.getAttribute('html', 'data-kestle-access')).toBe('true');
  const opened = await app.page.evaluate(() => board.ai('workbench-open'));
  const { origin, hash } = new URL((opened as { value: { url: string } }).value.url);
  const headers = { Authorization: `Bearer ${hash.slice(1)}` };
  const ask = async (route: string, body: object = {}) =>
    (await fetch(`${origin}/api/${route}`, { method: 'POST', headers, body: JSON.stringify(body) })).json();

  /** The account as the user links it: in the browser that the application opens. */
  async function link(source: 'email' | 'dropbox'): Promise<void> {
    const news = (await fetch(`${origin}/events`, { headers })).body!.pipeThrough(new TextDecoderStream()).getReader();
    await ask(`${source}-link`);
    await expect.poll(() => app!.links.length).toBeGreaterThan(0);
    const { pathname, search } = sites.agree(app!.links.pop()!);
    expect((await visit(mara, pathname + search)).text).toContain('is linked');
    for (let text = ''; !text.includes('"account"'); ) text += (await news.read()).value;
    await news.cancel();
  }

  return { ask, link };
}

test('a link that is made in the browser is seen by the assistant at once', async () => {
  const { ask, link } = await start();
  expect(await ask('connection')).toMatchObject({ gmail: { linked: false }, dropbox: { linked: false } });
  await link('email');
  const gmail = { linked: true, email: 'mara@mail.example' };
  expect(await ask('connection')).toMatchObject({ gmail, dropbox: { linked: false } });
  await ask('email-unlink');
  expect(await ask('connection')).toMatchObject({ gmail: { linked: false } });
});
