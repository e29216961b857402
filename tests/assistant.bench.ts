// What the assistant costs on a full board and with a long history, and how soon it answers, in the running application.
// Work is counted in processor time, so that other programs don't count.

import { randomBytes } from 'node:crypto';
import { mkdirSync, mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import type { OwnerState, StoredConversation } from '../src/assistant/conversation/conversation.ts';
import { conversationWriter, StateFile } from '../src/assistant/conversation/core/state-file.ts';
import { sha256 } from '../src/assistant/core/fingerprint.ts';
import { saveArchive } from '../src/boards/core/save-archive.ts';
import { fileStore, userSecrets } from '../src/platform/secrets.ts';
import { startApp } from './app.ts';
import { boardL } from './board-l.ts';
import { effort, longestTask, middle, report } from './measure.ts';
import { call, startModel } from './model.ts';
import { startTestService, visit } from './service.ts';

declare const board: { ai(action: string): Promise<{ value: { url: string } }> };

const folder = mkdtempSync(join(tmpdir(), 'quillfen-'));
const [model, service] = await Promise.all([startModel({ play: () => ['Yes.'] }), startTestService()]);
const mara = service.member('Mara');

/** 5000 notes, and as many drawings, with as many points as the 2000 of board L. */
async function fullBoard(): Promise<string> {
  const scene = boardL();
  scene.items = scene.items.map(({ assetId, ...item }) => ({ ...item, type: 'note', text: item.text ?? item.name }));
  // Cuts each drawing into points 0 to 99, 100 to 199 and 200 to 299. The last character of its id
  // gives way to `x0`, `x1` or `x2`, so the three parts get different ids. From 2000 drawings come
  // 6000 parts, of which the first 5000 stay.
  const parts = scene.annotations.flatMap((drawing) =>
    [0, 1, 2].map((part) => ({
      ...{ ...drawing, id: `${drawing.id.slice(0, -1)}x${part}` },
      points: [...drawing.points].slice(part * 100, part * 100 + 100),
    })),
  );
  scene.annotations = parts.slice(0, 5000);
  const file = join(folder, 'board.pelliton');
  await saveArchive(file, scene, () => undefined);
  return file;
}

/** 200 conversations with a picture of a megabyte each. */
async function longHistory(profile: string): Promise<void> {
  const sessions = Array.from({ length: 200 }, (_, at): StoredConversation => {
    // Base64 turns 3 bytes into 4 characters, so 750,000 bytes become a million, and 200
    // conversations come to 200 MB.
    const url = `data:image/png;base64,${randomBytes(750_000).toString('base64')}`;
    const message = { id: `m${at}`, role: 'user' as const, text: 'Look', time: 0 };
    return {
      ...{ id: `s${at}`, title: `Lamps ${at}`, boardKey: 'b', created: 0, updated: at },
      messages: [{ ...message, attachments: [{ kind: 'image', name: 'lamp.png', url }] }],
    };
  });
  const rest: Omit<OwnerState, 'sessions'> = {
    preferences: { approvalMode: 'automatic', paused: false },
    legacyImported: true,
  };
  const state = join(profile, 'assistant-workbench');
  mkdirSync(state, { recursive: true });
  // The state is written with the key that the profile keeps in `key`. The application started
  // below gets the same profile and has to find both that key and the file named after Mara's id,
  // or it begins without the history.
  const key = await userSecrets(fileStore(join(profile, 'key'))).key();
  const write = conversationWriter('mark');
  await new StateFile(join(state, `${sha256(mara.id)}.enc`), key).write({
    ...{ mark: 'mark', rest, order: sessions.map(({ id }) => id) },
    changed: sessions.map((session) => ({ id: session.id, ...write(session) })),
  });
}

const profile = join(folder, 'profile');
const file = await fullBoard();
await longHistory(profile);
const app = await startApp({ member: mara, profile, env: { QUILLFEN_OPENAI: new URL(model.address).origin } });
const { page, core } = app;

/** How long the core's own thread has worked, in milliseconds. */
const coreWork = (): number =>
  Number(readFileSync(`/proc/${core.pid}/task/${core.pid}/schedstat`, 'utf8').split(' ')[0]) / 1e6;

try {
  // Set before the click, as the click opens the file dialog that this answers.
  app.answerDialog([file]);
  await page.evaluate(() => document.getElementById('open')!.click());
  await page.waitForFunction(() => document.title.startsWith('board'), undefined, { timeout: 60_000 });
  const frame = await page.waitForSelector('#ai-panel iframe', { state: 'attached', timeout: 60_000 });
  const assistant = (await frame.contentFrame())!;
  await page.click('.assistant-bar-open');
  await assistant.waitForSelector('#prompt:enabled', { timeout: 60_000 });
  // The address carries the token behind `#`. With it, the measurements ask the assistant's server
  // from here, without going through the script of the assistant's own page.
  const { origin, hash } = new URL((await page.evaluate(() => board.ai('workbench-open'))).value.url);
  const headers = { Authorization: `Bearer ${hash.slice(1)}` };
  const ask = async (route: string, body: object) => {
    const answer = await fetch(`${origin}/api/${route}`, { method: 'POST', headers, body: JSON.stringify(body) });
    return answer.json();
  };
  const { id } = await ask('new', {});
  /** Answers how long the request took on its way to the model. */
  const talk = async (): Promise<number> => {
    const before = model.requests.length;
    const start = performance.now();
    // Not awaited, as the moment the model is asked is what counts. The first loop looks about
    // every millisecond until then. The second waits for the conversation to be idle, which isn't
    // in the time but keeps the next request from meeting a busy one.
    void ask('send', { id, text: 'Go on' });
    while (model.requests.length === before) await wait(1);
    const arrived = performance.now();
    while ((await ask('state', {})).busy.length) await wait(20);
    return arrived - start;
  };
  const several = async (work: () => Promise<number>, rounds = 7): Promise<number> => {
    const all: number[] = [];
    for (let round = 0; round < rounds; round++) all.push(await work());
    return middle(all);
  };
  await wait(5000);

  report(
    'Core: a draft kept beside 200 conversations with 200 MB',
    await several(async () => {
      // `schedstat` begins with the nanoseconds that the thread has run, so 12,000,000 more of
      // them are 12 ms here. Time spent waiting isn't in it. It needs `/proc`, thus Linux.
      const before = coreWork();
      await ask('draft', { id: 's7', text: `Half written ${before}` });
      return coreWork() - before;
    }),
    50,
    ' ms',
  );

  /** What it takes to ask the board and the service for something small: on a busy computer, everything counts in it. */
  const plain = await several(async () => {
    const start = performance.now();
    await ask('connection', {});
    return performance.now() - start;
  });
  await ask('configure', { provider: 'openai', key: 'sk-of-mara-herself', model: 'scripted' });
  // A ratio, so that a slow computer slows both sides: 12 ms for sending against 4 ms for the
  // small request make 3, and the limit is 5.
  report('"Send" until the model is asked, by a key of one’s own', (await several(talk)) / plain, 5, '×');
  await visit(mara, '/assistant', { address: model.address, model: 'large', key: 'sk-secret' });
  report('"Send" until the model is asked, by the service', (await several(talk)) / plain, 5, '×');

  const calls = (name: string, args: () => object) => async () => {
    // `args` is called afresh for each run, so the assistant's notes get different numbers. `talk`
    // comes back when the tool call and the closing `Yes.` are through, so work measured around it
    // includes both.
    model.next(call(name, args()));
    model.next('Yes.');
    await talk();
  };
  const look = calls('inspect_board', () => ({}));
  report('Page: longest task while the assistant first looks at the board', await longestTask(page, look), 50, ' ms');

  let last = 0;
  const note = calls('edit_board', () => ({
    plan: { summary: '', actions: [{ kind: 'note', text: `Note ${++last}` }] },
  }));
  const byHand = async () => {
    await page.keyboard.press('n');
    // `last` is read for both coordinates and then raised: at 4, the click goes to 712, 212 and
    // leaves 5. `note` raises it as well, so no two notes by hand land on the same spot.
    await page.mouse.click(700 + last * 3, 200 + last++ * 3);
    await page.keyboard.press('Escape');
    await wait(200);
  };
  // Puts the focus on the board, since the letter `n` goes to whatever has it.
  await page.mouse.click(700, 200);
  const [placed, made]: [number[], number[]] = [[], []];
  // Taken in turn, so that both kinds of notes meet a board that is about equally full.
  for (let round = 0; round < 7; round++) {
    placed.push(await effort(page, byHand));
    made.push(await effort(page, note));
  }
  report('Page: a note of the assistant’s, beyond one by hand', middle(made) - middle(placed), 50, ' ms');
  report(
    'Page: longest task while the assistant looks again after a change',
    await longestTask(page, async () => {
      await note();
      await look();
    }),
    50,
    ' ms',
  );
} finally {
  await app.stop();
  await Promise.all([service.stop(), model.stop()]);
  rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
}
// Reached only without an error. It ends the process even if something such as a socket is still
// open.
process.exit(0);
