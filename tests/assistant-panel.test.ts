// The panel that stood before today's assistant. Nothing of the application opens it: the test does.

import { mkdtemp, readFile, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { type App, startApp } from './app.ts';
import { playSites } from './linked-sites.ts';
import { call, type ModelRequest, type ScriptedModel, startModel } from './model.ts';
import { startTestService, type TestMember, type TestService, visit } from './service.ts';

/**
 * Set anew for each test by beforeEach. `start` reads `profile`, `mara` and `model`, so these
 * three must have their values before it runs.
 */
let service: TestService;
let model: ScriptedModel;
let profile: string;
let app: App;
let mara: TestMember;

beforeEach(async () => {
  profile = await mkdtemp(join(tmpdir(), 'panel-'));
  // Neither needs the other, so both start side by side. The member and the application come
  // after, as they need the service and the model's address.
  [model, service] = await Promise.all([startModel(), startTestService()]);
  mara = service.member('Mara');
  await start();
});
afterEach(async () => {
  // The application is stopped before its profile is removed, so that it isn't still at work in a
  // folder that disappears.
  await Promise.all([app.stop(), service.stop(), model.stop()]);
  await rm(profile, { recursive: true });
});

/**
 * Also called in the middle of the first test, to start the application again. The profile and the
 * member stay the same then, so what was stored on disk is found again.
 */
async function start() {
  const { origin } = new URL(model.address);
  app = await startApp({ profile, member: mara, env: { QUILLFEN_OPENAI: origin, QUILLFEN_ANTHROPIC: origin } });
  // The page is driven only once this attribute is "true"; a panel opened sooner could meet a page
  // that isn't ready.
  await expect.poll(() => app.page.getAttribute('html', 'data-kestle-access')).toBe('true');
  await open();
}

/** Opens the panel, or closes it. A text, since the tests' own loader would answer the import. */
const open = () =>
  app.page.evaluate(`(async () => {
    window.__QUILLFEN_LEGACY_ASSISTANT__ = true;
    const { openAssistant } = await import('./parts/assistant-panel.js');
    await openAssistant();
  })()`);

/**
 * A function and not a constant, because `app` is replaced on a restart and a locator belongs to
 * the page it was made from.
 */
const panel = () => app.page.locator('#ai-panel.assistant-legacy');
const log = () => panel().locator('.assistant-log');

/**
 * Works whether the card is folded or not: the options are clicked only if the key field can't be
 * seen. It returns once that field is hidden again, so a question asked next doesn't overtake the
 * connecting.
 */
async function connect(name: 'ChatGPT' | 'Claude') {
  const card = panel().locator('.assistant-connection', { hasText: `Connect ${name}` });
  if (!(await card.getByLabel(`${name} API key`).isVisible())) await card.getByLabel(`${name} options`).click();
  await card.getByLabel(`${name} API key`).fill('sk-a-key-of-twenty-signs');
  await card.getByText('Advanced').click();
  await card.getByLabel(`${name} model ID`).fill('large');
  await card.getByRole('button', { name: `Connect ${name}` }).click();
  await card.getByLabel(`${name} API key`).waitFor({ state: 'hidden' });
}

/**
 * Returns as soon as Enter is pressed, not when the answer is there. Callers queue the model's
 * answers before it and wait for a text in the panel after it.
 */
async function ask(text: string) {
  await panel().getByLabel('Message assistant').fill(text);
  await panel().getByLabel('Message assistant').press('Enter');
}

test('a question is answered, and what was said is there again, here and once in the assistant of today', async () => {
  await connect('ChatGPT');
  model.next('**Oak** is from https://oak.example/a.');
  await ask('Where is the oak from?');
  // An exact match wants an element whose whole text is "Oak". The question has "oak" in a longer
  // sentence, so only the bold word of the answer fits, which shows that its Markdown was
  // rendered.
  await log().getByText('Oak', { exact: true }).waitFor();
  expect(model.requests[0]!.key).toBe('sk-a-key-of-twenty-signs');
  // `start` has opened the panel already, so this call closes it and the next one opens it again.
  // The wait between them keeps the second from meeting a panel that is still closing.
  await open();
  await panel().waitFor({ state: 'detached' });
  await open();
  await log().getByText('Where is the oak from?').waitFor();

  // As on a computer where only this panel was ever used.
  await app.stop();
  // Without `force` this fails if the folder isn't there, so a changed folder name would be
  // noticed here instead of leaving the test without meaning.
  await rm(join(profile, 'assistant-workbench'), { recursive: true });
  await start();
  const opened = await app.page.evaluate(() => board.ai('workbench-open'));
  // The address carries the key to the server behind its "#". `slice(1)` drops that sign, and the
  // rest goes into the Authorization header.
  const { origin, hash } = new URL((opened as { value: { url: string } }).value.url);
  const headers = { Authorization: `Bearer ${hash.slice(1)}` };
  const answer = await fetch(`${origin}/api/state`, { method: 'POST', headers, body: '{}' });
  const { sessions } = (await answer.json()) as { sessions: { messages: { text: string }[] }[] };
  // Compares the whole list: a conversation taken over twice would give two entries and fail. The
  // answer is expected as its Markdown source, not as rendered.
  expect(sessions.map(({ messages }) => messages.map(({ text }) => text))).toEqual([
    ['Where is the oak from?', '**Oak** is from https://oak.example/a.'],
  ]);
});

const note = { summary: 'Add a note', actions: [{ kind: 'note', text: 'Brass' }] };

test('Claude changes the board, looks what came of it, and the change can be undone', async () => {
  await connect('Claude');
  // Two answers are queued because the model is asked twice: first it calls the tool, then it sees
  // what came of the call and speaks.
  model.next(call('propose_canvas_actions', note));
  model.next('There it is.');
  await ask('Add a note about brass');
  await log().getByText('There it is.').waitFor();
  await log().getByText('Activity', { exact: true }).click();
  await log().getByText('Created or moved 1 objects.').waitFor();
  // Looks in `#world` only, since the request and the activity in the panel may name the same
  // word.
  expect(await app.page.locator('#world').getByText('Brass').count()).toBe(1);
  // Closes the panel, which has been open since `start`, before the board's own undo button is
  // clicked.
  await open();
  await app.page.locator('#undo').click();
  await expect.poll(() => app.page.locator('#world').getByText('Brass').count()).toBe(0);
});

test('a preview waits for the user, and a failure names the way out', async () => {
  await connect('ChatGPT');
  // The same call as in the test before, where it changed the board at once. Here the request
  // begins with "Preview", and the note has to wait for the button.
  model.next(call('propose_canvas_actions', note));
  await ask('Preview a note about brass');
  await panel().getByText('Add note: Brass').waitFor();
  expect(await app.page.locator('#world').getByText('Brass').count()).toBe(0);
  await panel().getByRole('button', { name: 'Apply proposal' }).click();
  await app.page.locator('#world').getByText('Brass').waitFor();

  model.fails(401, 'Incorrect API key provided');
  await ask('And now?');
  await panel().getByText('Your AI key was not accepted', { exact: true }).waitFor();
  // The question that failed stands in the field again, so the user needn't type it a second time
  // once the key is mended.
  expect(await panel().getByLabel('Message assistant').inputValue()).toBe('And now?');
  await panel().getByRole('button', { name: 'Open connection settings' }).click();
  await panel().getByLabel('ChatGPT API key').waitFor();

  // Sends the page's own event for a widget that wants mail. No mailbox is linked in this test, so
  // the panel has to ask for Gmail instead of running the prompt.
  await app.page.evaluate(() => {
    const detail = { prompt: 'What is new?', email: true };
    document.dispatchEvent(new CustomEvent('assistant-widget-request', { detail, cancelable: true }));
  });
  await panel().getByText('Connect Gmail to run this widget').waitFor();
});

/** What the last call of the model has answered. */
const outputIn = ({ input }: ModelRequest) => JSON.parse(String(input.at(-1)!['output']));

/** As the user does it in the browser. */
async function linkMail(sites: ReturnType<typeof playSites>) {
  await panel().getByLabel('Gmail options').click();
  await panel().getByRole('button', { name: 'Link email' }).click();
  await expect.poll(() => app.links.length).toBe(1);
  // `agree` plays the user's consent and gives the address that the browser would be sent back to.
  // Only its path and query are used, since `visit` goes to the member's service.
  const { pathname, search } = sites.agree(app.links[0]!);
  await visit(mara, pathname + search);
  await panel().getByRole('button', { name: 'Refresh connection' }).click();
  await panel().getByLabel('Use email for this request').check();
  await panel().getByLabel('Gmail options').click();
}

test('a project is pulled together from all its mails, with a decision for every source and a cited brief', async () => {
  const sites = playSites();
  try {
    await sites.setUp(mara);
    const pdf = await readFile('tests/media/three-pages.pdf');
    const from = 'Ilse <ilse@studio.example>';
    for (let at = 0; at < 150; at++) sites.mail.push({ id: `a${at}`, from, text: `Lamp, part ${at}` });
    // The mails count from 0, so this is a7, the only one with a file. The last, a149, holds the
    // two links: three sources among 150 mails.
    Object.assign(sites.mail[7]!, { files: [{ name: 'Brief.pdf', type: 'application/pdf', body: pdf }] });
    Object.assign(sites.mail[149]!, { text: 'Lamp: https://meet.google.com/abc https://studio.example/' });
    await connect('ChatGPT');
    await linkMail(sites);

    const nothing = { text: 'This was not specified in any of the mails.', sourceEmailIds: [] };
    const sections = ['scope', 'responsibilities', 'deliverables', 'schedule', 'meetings', 'questions'];
    // Queues the search and the proposal for one request. Queued answers are used up, so it is
    // called again before the second request.
    const pullAll = () => {
      model.next(call('search_email', { query: 'lamp', pageToken: null }));
      // A function, because the brief must cite a mail by an id that stands only in the search's
      // output. One call with no page token has to bring both pages, 150 mails in all.
      model.next((request) => {
        const { coverage, emails } = outputIn(request);
        expect(coverage).toMatchObject({ pages: 2, matched: 150, read: 150, complete: true });
        const { id } = emails.find(({ attachments }: { attachments: unknown[] }) => attachments.length);
        const overview = { text: 'Three lamps in brass for the lobby, by Ilse.', sourceEmailIds: [id] };
        // The model leaves `files` and `excluded` empty. The one download and the two exclusions
        // expected below must therefore come from the mails themselves.
        return [
          call('propose_project_imports', {
            ...{ summary: 'The lamps', files: [], excluded: [], references: [], review: [], notes: [], checklists: [] },
            acquisitionPolicy: { downloadTypes: ['document'], videoQuality: 'medium' },
            brief: { overview, ...Object.fromEntries(sections.map((name) => [name, nothing])) },
          }),
        ];
      });
    };
    pullAll();
    await ask('Preview the import of all files of my lamp emails, with a project brief');
    await log().getByText('1 download sources').waitFor({ timeout: 60_000 });
    await log().getByText('2 sources excluded from download').click();
    await log()
      .getByText(/Verified signature reference/)
      .waitFor();

    pullAll();
    model.next('Brief.pdf is on the board.');
    await ask('Import all files of my lamp emails, and create a project brief');
    await log().getByText('Brief.pdf is on the board.').waitFor({ timeout: 60_000 });
    // The preview took two requests, which `slice(2)` skips. The import takes three: the search,
    // which the application demands by name, then the proposal and the closing words, both left to
    // the model.
    expect(model.requests.slice(2).map(({ tool_choice: tool }) => tool)).toMatchObject([
      { name: 'search_email' },
      undefined,
      undefined,
    ]);
    // The preview may have left the same line in the log, and waiting on a locator that fits
    // several elements is an error, hence `last`.
    await log().getByText('Complete email scan: 150 / 150 emails read.').last().waitFor();
    const world = app.page.locator('#world');
    await world.getByText('Three lamps in brass for the lobby, by Ilse.').waitFor();
    await world.getByText(/Source emails:.*mail\.google\.com/s).waitFor();
    await world.getByText(/Meeting join links.*meet\.google\.com\/abc/s).waitFor();
  } finally {
    // `sites` belongs to this test alone and afterEach doesn't know it, so it is stopped here even
    // when an expectation fails.
    sites.stop();
  }
});
