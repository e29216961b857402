// Files that the assistant brings, through the real application: the sites are played by this computer, the model by the
// test.

import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import type { Page } from 'playwright-core';
import { afterAll, afterEach, beforeAll, expect, test } from 'vitest';
import { type App, closedBy, startApp } from './app.ts';
import { call, type ModelRequest, type ScriptedModel, startModel } from './model.ts';
import { pdf } from './pdf.ts';
import { startTestService, type TestMember, type TestService, visit } from './service.ts';
import { type SharedSites, startSharedSites } from './shared-sites.ts';

let service: TestService;
let mara: TestMember;
let model: ScriptedModel;
let sites: SharedSites;
beforeAll(async () => {
  [model, service, sites] = await Promise.all([startModel(), startTestService(), startSharedSites()]);
  mara = service.member('Mara');
  await visit(mara, '/assistant', { address: model.address, model: 'large', key: 'sk-key-of-mara' });
});
let app: App;
afterEach(() => app?.stop());
afterAll(() => Promise.all([service.stop(), model.stop(), sites.stop()]));

const folder = mkdtempSync(join(tmpdir(), 'quillfen-'));
afterAll(() => rmSync(folder, { recursive: true, force: true, maxRetries: 5 }));
const picture = readFileSync('docs/board.jpg');
const policy = {
  downloadTypes: ['image', 'document', 'video', 'archive'],
  videoQuality: 'medium',
  documentFormats: ['pdf'],
};

/** What the last call has answered. */
const outputOf = ({ input }: ModelRequest): string => {
  const { output } = input.at(-1)!;
  return typeof output === 'string' ? output : (output as { text?: string }[]).map(({ text }) => text).join('');
};

/** Starts the application, and answers how to have these links imported. It resolves with what the model was told. */
async function start() {
  app = await startApp({ member: mara, env: sites.env });
  const { page } = app;
  await expect.poll(() => page.getAttribute('html', 'data-kestle-access')).toBe('true');
  const opened = await page.evaluate(() => board.ai('workbench-open'));
  const { origin, hash } = new URL((opened as { value: { url: string } }).value.url);
  const ask = async (route: string, body: object) => {
    const headers = { Authorization: `Bearer ${hash.slice(1)}` };
    return (await fetch(`${origin}/api/${route}`, { method: 'POST', headers, body: JSON.stringify(body) })).json();
  };
  return async (...urls: string[]): Promise<string> => {
    let told = '';
    model.next(call('register_download_links', { urls }));
    model.next((request) => {
      const { links } = JSON.parse(outputOf(request));
      const importIds = links.map(({ importId }: { importId: string }) => importId);
      return [call('import_sources', { importIds, policy })];
    });
    model.next((request) => {
      told = outputOf(request);
      return ['Done.'];
    });
    const { id } = await ask('new', {});
    await ask('send', { id, text: 'Bring these files' });
    await expect.poll(() => told, { timeout: 60_000 }).not.toBe('');
    return told;
  };
}

const contents = () => app.page.locator('.reference').count();

test('files come into lanes and groups, are there after a restart, and come once', async () => {
  const film = readFileSync('tests/media/red-then-blue.mp4');
  const brief = pdf(['Everything for the lamp', 'See https://files.example/linked.jpg.']);
  sites.file('files.example/coast.jpg', { type: 'image/jpeg', body: picture });
  sites.file('files.example/film.mp4', { type: 'video/mp4', body: film });
  sites.file('files.example/brief.pdf', { type: 'application/pdf', body: brief });
  sites.file('files.example/linked.jpg', { type: 'image/jpeg', body: Buffer.concat([picture, Buffer.from('2')]) });
  const links = ['coast.jpg', 'film.mp4', 'brief.pdf', 'gone.jpg'].map((name) => `https://files.example/${name}`);
  const bring = await start();
  app.answerDialog([resolve('docs/board.jpg')]);
  await app.page.keyboard.press('Control+i');
  await expect.poll(contents).toBe(1);
  const told = JSON.parse(await bring(...links));
  expect(told.result).toBe(
    `Imported 4 file(s); 0 already on this board; 1 need attention.
coast.jpg
film.mp4
brief.pdf
linked.jpg
Needs attention:
https://files.example/gone.jpg: The link needs access or did not return a downloadable file.`,
  );
  await app.page.getByText('Imported 4 file(s) · 1 need attention.').waitFor();
  const copy = join(folder, 'Lamp.pelliton');
  app.answerDialog([copy]);
  await app.page.keyboard.press('Control+Shift+s');
  await app.page.getByText('Local copy saved.').waitFor();
  await app.stop();

  const again = await start();
  app.answerDialog([copy]);
  await app.page.keyboard.press('Control+o');
  await expect.poll(contents).toBe(6);
  const names = await app.page.locator('.group-label').allTextContents();
  expect(names.join()).toMatch(/Artwork.*Briefs/);
  expect(await again(...links)).toMatch(/Imported 0 file\(s\); 4 already on this board; 1 need/);
  expect(await contents()).toBe(6);
});

test('the user chooses among large files, skips them, or closes the question', async () => {
  const large = Buffer.alloc(101 * 1024 * 1024);
  const links = ['take.zip', 'other.zip'].map((name, at) => {
    large[0] = at;
    sites.file(`large.example/${name}`, { type: 'application/octet-stream', body: Buffer.from(large) });
    return `https://large.example/${name}`;
  });
  const bring = await start();
  const review = async (): Promise<Page> => {
    const page = await app.window('file-review');
    await page.getByText('take.zip').first().waitFor();
    return page;
  };
  const skipped = (count: number) => new RegExp(`"Imported 0 file.* ${count} file\\(s\\) skipped`);
  const told = bring(...links);
  const first = await review();
  expect(await first.locator('.review-file').allTextContents()).toEqual([
    `take.zip101 MB · Large original; a smaller review download was not identified.${links[0]}`,
    `other.zip101 MB · Large original; a smaller review download was not identified.${links[1]}`,
  ]);
  await closedBy(first, () => first.keyboard.press('Escape'));
  expect(await told).toMatch(skipped(2));

  const again = bring(...links);
  const second = await review();
  await closedBy(second, () => second.close());
  expect(await again).toMatch(skipped(2));

  const last = bring(...links);
  const third = await review();
  await third.getByRole('checkbox', { name: /take/ }).check();
  await closedBy(third, () => third.getByRole('button', { name: 'Include selected files' }).click());
  expect(await last).toMatch(/Imported 1 file.* 1 file\(s\) skipped\.\\ntake\.zip/);
});
