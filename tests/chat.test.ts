// Two members of a team board who write to each other, each with an application of their own.

import { randomUUID } from 'node:crypto';
import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, afterEach, beforeAll, expect, onTestFinished, test, vi } from 'vitest';
import { chatRoutes, conversationRoutes } from '../src/chat/routes.ts';
import { ask } from '../src/cloud/core/ask.ts';
import { boardRoutes } from '../src/cloud/routes.ts';
import { setRole } from '../src/cloud/service/members.ts';
import { type App, startApp } from './app.ts';
import { type Line, lineTo } from './line.ts';
import { startTestService, type TestMember, type TestService } from './service.ts';
import { startSharedSites } from './shared-sites.ts';

vi.setConfig({ testTimeout: 180_000 });

let service: TestService;
let people: TestMember[];
// One service serves all tests of this file. They stay apart because each makes boards of its own.
beforeAll(async () => {
  service = await startTestService();
  people = ['Noor', 'Ilse'].map((name) => service.member(name));
});
const apps: App[] = [];
// Runs after a failed test, too. Taking the applications out of the list keeps the next test from
// stopping them again.
afterEach(async () => {
  for (const app of apps.splice(0)) await app.stop();
});
afterAll(() => service.stop());

/**
 * The board is private, and the second person becomes its editor directly in the service, without
 * an invitation to answer. Boards made here may share a name, so tests tell them apart by id.
 */
async function teamBoard(name = 'Salt & Clay'): Promise<string> {
  const [owner, other] = people;
  const body = { name, visibility: 'private' } as const;
  const { id } = (await ask(owner!, boardRoutes.createBoard, { body })).board;
  setRole(service.service, { id, owner: owner!.id } as never, other!.id, 'editor');
  return id;
}

/**
 * Takes a place in `people`, or a member whose requests go over a line. With a `profile` folder, a
 * second start finds what the first one kept. The application is noted before the board opens, so
 * that it is stopped even if opening fails.
 */
async function open(who: number | TestMember, id: string, profile?: string, env = {}): Promise<App> {
  const member = typeof who === 'number' ? people[who]! : who;
  const app = await startApp({ member, env, ...(profile && { profile }) });
  apps.push(app);
  await app.page.evaluate((id) => board.openLinkedBoard(id), id);
  await app.page.locator('#board-chat-open').click();
  await app.page.locator('.bc-rich-input').waitFor();
  return app;
}

type Page = App['page'];
/**
 * Reads what is there at this moment without waiting, so the tests poll it.
 */
const texts = (page: Page) => page.locator('.bc-text').allTextContents();
/**
 * Types with real keys at the caret and doesn't clear the field: what was half written stays in
 * front.
 */
async function write(page: Page, text: string): Promise<void> {
  await page.locator('.bc-rich-input').click();
  await page.keyboard.type(text);
}

test('two members write to each other, one of them in a window of its own', async () => {
  const id = await teamBoard();
  const [noor, ilse] = [await open(0, id), await open(1, id)];
  await write(noor.page, 'Bowl on the wheel');
  await noor.page.keyboard.press('Enter');
  await expect.poll(() => texts(ilse.page)).toEqual(['Bowl on the wheel']);

  // Ilse takes her half sentence along.
  await write(ilse.page, 'Thin');
  // From here the sentence is in two halves, "Thin" in the board's window and "ner rim?" in the
  // chat's own. "Thinner rim?" arrives only if the draft came along and the caret stands behind
  // it.
  await ilse.page.getByTitle('Pop chat into a window').click();
  const window = await ilse.window('chat-window');
  await expect.poll(() => texts(window)).toEqual(['Bowl on the wheel']);
  // The chat is in one place at a time: once it has its own window, it is gone from the board's.
  await expect.poll(() => ilse.page.locator('#board-chat').count()).toBe(0);
  // Keys go to whatever has the focus. Nothing is clicked here, as the chat has to take the focus
  // by itself.
  await window.waitForFunction(() => document.activeElement?.classList.contains('bc-rich-input'));
  await window.keyboard.type('ner rim?');
  await window.keyboard.press('Enter');
  await expect.poll(() => texts(noor.page)).toEqual(['Bowl on the wheel', 'Thinner rim?']);
  // What is still on its way would keep the chat where it is.
  await expect.poll(() => window.locator('.bc-message.sending').count()).toBe(0);

  // The same on the way back, with a space at the end of the draft that must not get lost: "And "
  // and "now".
  await write(window, 'And ');
  await window.getByTitle('Dock chat back into app').click();
  const input = ilse.page.locator('.bc-rich-input');
  await expect.poll(() => input.textContent()).toBe('And ');
  await ilse.page.waitForFunction(() => document.activeElement?.classList.contains('bc-rich-input'));
  await ilse.page.keyboard.type('now');
  await ilse.page.keyboard.press('Enter');
  await expect.poll(() => texts(noor.page)).toEqual(['Bowl on the wheel', 'Thinner rim?', 'And now']);
});

test('a sentence belongs to the board that was chosen before it, also while that is still opening', async () => {
  const [kiln, glaze] = [await teamBoard(), await teamBoard()];
  const app = await open(0, kiln);
  const { page } = app;
  // Types one half of a sentence while the board is still opening and the other half once it is
  // open. `chat` is the page the chat is in, which may be another one than the page that opens the
  // board.
  const slowly = async (id: string, chat: Page) => {
    // Holds back the requests that read this board for a second and a half, long enough to type in
    // between.
    await service.diagnose('rules', { method: 'GET', path: `/api/boards/${id}*`, effect: { delay: 1500 } });
    // Not awaited yet, because the first half has to be typed while this is under way.
    const isOpen = page.evaluate((next) => board.openLinkedBoard(next), id);
    // The board before left a draft in the field. Once it is empty, the chat has moved on to the
    // next board, though that one is still loading.
    await expect.poll(() => chat.locator('.bc-rich-input').textContent()).toBe('');
    await chat.keyboard.type('Thin');
    await isOpen;
    await chat.keyboard.type('ner rim?');
    await expect.poll(() => chat.locator('.bc-rich-input').textContent()).toBe('Thinner rim?');
  };
  // Asks the service itself, so a message that merely shows in the page doesn't count.
  const sent = async (id: string) =>
    (await ask(people[0]!, chatRoutes.messages, { kind: 'boards', place: id, query: {} })).messages.map(
      ({ text }) => text,
    );
  await page.getByTitle('Pin chat').click();
  // Never sent. It has to stay with the kiln's board when the next one opens, and must not turn up
  // in front of "Thinner rim?".
  await write(page, 'For the kiln');
  await slowly(glaze, page);
  await page.keyboard.press('Enter');
  await expect.poll(() => sent(glaze)).toEqual(['Thinner rim?']);

  await write(page, 'For the glaze');
  await page.getByTitle('Pop chat into a window').click();
  const chat = await app.window('chat-window');
  await chat.waitForFunction(() => document.activeElement?.classList.contains('bc-rich-input'));
  // A board without any draft or message, for the same steps with the chat in its own window.
  const other = await teamBoard();
  await slowly(other, chat);
  await chat.keyboard.press('Enter');
  await expect.poll(() => sent(other)).toEqual(['Thinner rim?']);
  // Neither of the two unsent drafts went out: the kiln's board has no message, the glaze's just
  // the one from before.
  expect([await sent(kiln), await sent(glaze)]).toEqual([[], ['Thinner rim?']]);
});

test('on a slow line that breaks and falls silent, each word is where its writer saw it', async () => {
  // Names lead to ids. "person" is not among them, and by that the walk below tells the
  // conversation from the boards.
  const boards = new Map([
    ['Kiln', await teamBoard('Kiln')],
    ['Glaze', await teamBoard('Glaze')],
  ]);
  const [noor, ilse] = people as [TestMember, TestMember];
  const { conversation } = await ask(noor, conversationRoutes.create, { body: { users: [ilse.id], name: '' } });

  /** Each writer goes from place to place in mid-sentence. Answers what he has sent, by place. */
  const talk = async ({ page }: App, line: Line, name: string): Promise<Map<string, string[]>> => {
    const input = page.locator('.bc-rich-input');
    const title = page.locator('.bc-title strong');
    const isBoard = async () => boards.has((await title.textContent()) ?? '');
    /** By place, as its title names it: the words that stand there, and the messages that were made of them. */
    const [begun, sent] = [new Map<string, string[]>(), new Map<string, string[]>()];
    const write = async (place: string, word: string): Promise<void> => {
      await page.keyboard.type(`${word} `);
      begun.set(place, [...(begun.get(place) ?? []), word]);
    };
    let count = 0;
    // Glaze gets the words 1 and 2, the person 3 and 4, Kiln 5 and 6, the person 7 and 8, Glaze 9
    // and 10, Kiln 11 and 12. As 3 to 6 are left standing, Noor's message to Ilse is "Noor-3
    // Noor-4 Noor-7 Noor-8".
    for (const place of ['Glaze', 'person', 'Kiln', 'person', 'Glaze', 'Kiln']) {
      const id = boards.get(place);
      await page
        .locator('#board-chat')
        .getByRole('tab', { name: id ? 'Board' : 'DMs' })
        .click();
      await expect.poll(isBoard).toBe(!!id);
      const before = await title.textContent();
      // Runs on while the first word is typed. For the person there is no board to open, and this
      // stays undefined.
      const isOpen = id && page.evaluate((next) => board.openLinkedBoard(next), id);
      // Waits until the title has left the board before, so that the first word is typed in the
      // new place. If the wanted board were there already, the title would never change.
      if (id && before !== place) await expect.poll(() => title.textContent()).not.toBe(before);
      await input.click();
      await write(place, `${name}-${++count}`);
      await isOpen;
      await write(place, `${name}-${++count}`);
      await expect.poll(() => title.textContent()).toBe(id ? place : name === 'Noor' ? 'Ilse' : 'Noor');
      const words = async () => (await input.innerText()).split(/\s+/).filter(Boolean);
      // The field has to hold the words of earlier visits, too, in the order they were typed.
      await expect.poll(words).toEqual(begun.get(place));
      // Two sentences are left half-way, and go on later.
      if (count === 4 || count === 6) continue;
      // The count is 10 on the second visit to Glaze, so this comes just before Enter sends the
      // words 9 and 10.
      if (count === 10) line.lose();
      await page.keyboard.press('Enter');
      // Without polling: the field is empty as soon as Enter is pressed, whether or not the line
      // carries the message.
      expect(await words()).toEqual([]);
      // Noted as what the service must have in the end. The draft is forgotten, so that the next
      // visit to this place begins with an empty field.
      sent.set(place, [...(sent.get(place) ?? []), begun.get(place)!.join(' ')]);
      begun.delete(place);
    }
    return sent;
  };
  // Both write at the same time in the same places, each over a line of their own. The list keeps
  // the order of `people`, on which the comparison below relies.
  const talks = await Promise.all(
    people.map(async (member, who) => {
      const line = await lineTo(service.origin, { up: 100_000, down: 500_000, breaksAfter: 400_000 });
      onTestFinished(line.close);
      const app = await open(line.member(member), boards.get('Kiln')!);
      await app.page.getByTitle('Pin chat').click();
      return { line, page: app.page, sent: await talk(app, line, ['Noor', 'Ilse'][who]!) };
    }),
  );

  const places = [...boards, ['person', conversation.id]] as const;
  // What one writer has in one place, according to the service. Noor belongs to all three places
  // and can ask for both writers, and she asks as the member from `people`, not as the one made by
  // the line.
  const kept = async ([place, id]: readonly [string, string], { id: writer }: TestMember) => {
    const kind = place === 'person' ? 'conversations' : 'boards';
    const { messages } = await ask(noor, chatRoutes.messages, { kind, place: id, query: {} });
    // What is written while a board opens stands below what was half written there.
    return messages.filter(({ userId }) => userId === writer).map(({ text }) => text.trim().replace(/\s+/g, ' '));
  };
  // Three places for two writers. Lists are compared whole, so a message that is missing, there
  // twice or in the wrong order fails. What was sent on a poor line may take a while to arrive,
  // hence the longer time.
  for (const place of places)
    for (const [who, member] of people.entries())
      await expect.poll(() => kept(place, member), { timeout: 60_000 }).toEqual(talks[who]!.sent.get(place[0]) ?? []);

  // It is unread until it is seen, and no longer.
  const { line, page } = talks[0]!;
  // What has fallen silent ends, and begins again.
  line.cut(true);
  line.cut(false);
  // The button's label tells whether something is unread, also while another tab is shown.
  const button = () => page.locator('#board-chat-open').getAttribute('aria-label');
  const body = { id: 'last', text: 'Did you see it?' };
  // Noor's walk ended on Kiln, so her chat shows the board and not this conversation. The message
  // has to count as unread until the tab is opened.
  await ask(ilse, chatRoutes.send, { kind: 'conversations', place: conversation.id, body });
  await expect.poll(button).toContain('unread');
  await page.getByRole('tab', { name: 'DMs' }).click();
  await expect.poll(button).toBe('Messages');
});

test('what could not be sent is there again after the application was closed', async () => {
  const id = await teamBoard();
  const line = await lineTo(service.origin);
  // Both starts share this folder, and the second one finds the unsent words in it.
  const profile = mkdtempSync(join(tmpdir(), 'quillfen-'));
  onTestFinished(() => {
    line.close();
    // Tried again if the folder can't be removed at first, as a process that has just ended may
    // still hold files in it.
    rmSync(profile, { recursive: true, force: true, maxRetries: 20 });
  });
  const member = line.member(people[0]!);
  const first = await open(member, id, profile);
  // Cut before anything is written, so the message can't have reached the service on the first
  // try.
  line.cut(true);
  await write(first.page, 'The kiln is hot');
  await first.page.keyboard.press('Enter');
  await first.page.getByText('Not sent - Retry').waitFor();
  // Two things have to outlast the end: a message that failed, and a sentence that was never sent.
  await write(first.page, 'And half a sen');
  await first.page.click('#close');
  // The application is in the list of `afterEach` as well, so `stop` is called on it twice.
  await first.stop();

  line.cut(false);
  const { page } = await open(member, id, profile);
  await expect.poll(() => page.locator('.bc-rich-input').textContent()).toBe('And half a sen');
  await page.getByText('Not sent - Retry').click();
  const sent = async () =>
    (await ask(member, chatRoutes.messages, { kind: 'boards', place: id, query: {} })).messages.map(({ text }) => text);
  // One message and no more: trying again doesn't double it, and the half sentence stays in the
  // field.
  await expect.poll(sent).toEqual(['The kiln is hot']);
});

test('what is half written in the chat’s own window is there again after a crash', async () => {
  const id = await teamBoard();
  const profile = mkdtempSync(join(tmpdir(), 'quillfen-'));
  onTestFinished(() => rmSync(profile, { recursive: true, force: true, maxRetries: 20 }));
  const first = await open(0, id, profile);
  await write(first.page, 'Thin');
  await first.page.getByTitle('Pop chat into a window').click();
  const window = await first.window('chat-window');
  await window.waitForFunction(() => document.activeElement?.classList.contains('bc-rich-input'));
  await window.keyboard.type('ner rim?');
  // Typed in the chat's window but read in the board's. The whole store is searched, so the test
  // needn't know under which key the words are kept.
  const kept = () => first.page.evaluate(() => JSON.stringify({ ...localStorage }));
  // Has to come before the kill, as the words may take a moment to be kept.
  await expect.poll(kept).toContain('Thinner rim?');
  // This signal can't be handled, so nothing can be saved on the way out. What comes back was kept
  // while typing.
  first.core.kill('SIGKILL');
  await first.stop();
  const { page } = await open(0, id, profile);
  await expect.poll(() => page.locator('.bc-rich-input').textContent()).toBe('Thinner rim?');
});

// Unlike in the other tests, the board is open to the team and Ilse is given no role on it.
test('whoever may only look at a board writes there, too, before anybody has edited it', async () => {
  const body = { name: 'Glazes', visibility: 'team' } as const;
  const { id } = (await ask(people[0]!, boardRoutes.createBoard, { body })).board;
  const { page } = await open(1, id);
  const message = { id: 'first', text: 'Can you hear me?' };
  // Sent after Ilse has opened the chat, so it has to reach her as news and not with the first
  // loading.
  await ask(people[0]!, chatRoutes.send, { kind: 'boards', place: id, body: message });
  await expect.poll(() => texts(page)).toEqual(['Can you hear me?']);
  await write(page, 'Yes');
  await page.keyboard.press('Enter');
  await expect.poll(() => texts(page)).toEqual(['Can you hear me?', 'Yes']);
});

test('films of other sites play in the chat', async () => {
  // Answers for the other sites in this test. The application is pointed to it by the environment
  // handed to `open`.
  const sites = await startSharedSites();
  onTestFinished(() => sites.stop());
  const film = readFileSync('tests/media/red-then-blue.mp4');
  const player = 'www.youtube-nocookie.com/embed/abcdefghijk';
  const told: (string | undefined)[] = [];
  sites.file('www.youtube.com/oembed', { type: 'application/json', body: Buffer.from('{"title":"Firing the kiln"}') });
  // Notes the referrer of each request for the player, and answers with a page that has a film and
  // two links to click.
  sites.answer(player, ({ headers }, response) => {
    told.push(headers.referer);
    response.setHeader('Content-Type', 'text/html').end(
      `<video src="https://r1.googlevideo.com/film" muted autoplay></video>
      <a target="_blank" href="https://elsewhere.example/">Elsewhere</a>
      <a target="_blank" href="https://www.youtube.com/watch?v=abcdefghijk">Watch on YouTube</a>`,
    );
  });
  sites.file('r1.googlevideo.com/film', { type: 'video/mp4', body: film });
  // This one knows no parts.
  sites.file('films.example/glaze.mp4', { type: 'video/mp4', body: film });

  const id = await teamBoard();
  const { page, links } = await open(0, id, undefined, sites.env);
  // Ilse writes, so the links reach Noor's application as somebody else's messages.
  const say = (text: string) =>
    ask(people[1]!, chatRoutes.send, { kind: 'boards', place: id, body: { id: randomUUID(), text } });
  // From a ready state of 2 on there is a picture to show. Before the film's data is known its
  // length is NaN, which is not above 0.
  const isPlaying = (video: HTMLVideoElement) => video.readyState > 1 && video.duration > 0;

  await say('https://films.example/glaze.mp4');
  await page.getByRole('button', { name: 'Play' }).first().click();
  await expect.poll(() => page.locator('.bc-link-stage video').evaluate(isPlaying)).toBe(true);
  await page.getByRole('button', { name: 'Close player' }).click();

  await say('https://youtu.be/abcdefghijk');
  await page.getByText('Firing the kiln').waitFor();
  // The preview of the first film has a button of the same name, so the last preview is taken.
  await page.locator('.bc-link-preview').last().getByRole('button', { name: 'Play' }).click();
  await expect.poll(() => page.frameLocator('.bc-link-player').locator('video').evaluate(isPlaying)).toBe(true);
  // The player was loaded once, and was told the service's origin as the page around it.
  expect(told).toEqual([`${service.origin}/`]);
  // A player that needs more than it may reach stays black. The way to the user's own browser stands below it.
  await page.getByRole('button', { name: 'Open original link' }).last().click();
  // `links` holds what was handed to the user's own browser. It is the address as written in the
  // message, not the player's.
  await expect.poll(() => links).toEqual(['https://youtu.be/abcdefghijk']);
  // The link to elsewhere is clicked first, so it has had its turn when the second one arrives.
  for (const link of ['Elsewhere', 'Watch on YouTube'])
    await page.frameLocator('.bc-link-player').getByText(link).click();
  // Without the link from the button, one is left: from inside the player, the way to the film's
  // own page leads out and the one to elsewhere doesn't.
  await expect.poll(() => links.slice(1)).toEqual(['https://www.youtube.com/watch?v=abcdefghijk']);

  await page.getByRole('button', { name: 'Close player' }).click();
  // The frame is taken out of the page and not just hidden, so the film in it can't play on.
  expect(await page.locator('iframe.bc-link-player').count()).toBe(0);
});
