/*
 * Mounts link cards in a real browser page and checks what they show and what they ask of the
 * core. The page gets a small `board` that writes its calls into `asked` and answers a `get` with
 * whatever `found` holds. `show` empties both, disposes of the cards from before and mounts new
 * ones, so a test starts with a clear log. The declared names exist only in the page, and are read
 * inside `page.evaluate`.
 */
import { beforeEach, expect, test } from 'vitest';
import { openPage } from '../../../../tests/page.ts';
import type { LinkPreview } from '../../link-preview.ts';

declare const previews: typeof import('./previews.ts');
declare const found: Partial<LinkPreview>;
declare const asked: string[];

const page = await openPage(
  import.meta.url,
  { previews: './previews.ts' },
  {
    markup: '<div id="message"></div>',
    before: () => {
      const asked: string[] = [];
      const found = {};
      const chatPreview = async (action: string, { id = '', url }: { id?: string; url?: string }) => {
        // A `get` is logged with its address. A `cancel` brings only an id, which differs from run
        // to run, so its length is logged instead.
        asked.push(`${action} ${url ?? id.length}`);
        return { ok: true, value: action === 'get' && Object.keys(found).length ? { url, ...found } : undefined };
      };
      const openLink = async (url: string) => {
        asked.push(`open ${url}`);
        return { ok: true };
      };
      Object.assign(globalThis, { __quillfenSecret: 'secret', asked, found, board: { chatPreview, openLink } });
    },
  },
);
const card = page.locator('.bc-link-preview');
const show = (text: string, preview: Partial<LinkPreview> = {}) =>
  page.evaluate(
    ([text, preview]) => {
      // Emptied in place, because `chatPreview` holds on to this very object. Left empty, it makes
      // a `get` answer nothing, and the card says that there is no preview.
      for (const key of Object.keys(found)) delete (found as Record<string, unknown>)[key];
      Object.assign(found, preview);
      const message = document.getElementById('message')!;
      // Must come before the cards are removed, since they are looked up below the message, and
      // before the log is emptied, since disposing may write a `cancel` into it.
      previews.disposeLinkPreviews(message);
      message.replaceChildren();
      asked.length = 0;
      previews.mountLinkPreviews(message, text);
    },
    [text, preview] as const,
  );
beforeEach(() => page.evaluate(() => (document.getElementById('message')!.style.marginTop = '')));

test('what a page says of itself stays text, and loads nothing', async () => {
  const requests: string[] = [];
  page.on('request', (request) => requests.push(request.url()));
  await show('https://a.example/x', {
    ...{ kind: 'link', provider: 'Site', title: '<img src=https://a.example/1>', available: true },
    thumbnail: 'https://a.example/2.png',
  });
  await expect.poll(() => card.locator('strong').textContent()).toBe('<img src=https://a.example/1>');
  expect(await card.locator('img').count()).toBe(0);
  expect(requests).toEqual([]);
  await card.getByRole('button', { name: 'Open original link' }).click();
  expect(await page.evaluate(() => asked)).toEqual(['get https://a.example/x', 'open https://a.example/x']);
});

test('a card asks when it comes into view, and ends what runs when its message goes', async () => {
  await page.evaluate(() => (document.getElementById('message')!.style.marginTop = '3000px'));
  await show('https://a.example/x');
  // Two frames give the page time to notice a card in view, so the empty log means that it was not
  // asked for.
  await page.evaluate(() => new Promise((done) => requestAnimationFrame(() => requestAnimationFrame(done))));
  expect(await page.evaluate(() => asked)).toEqual([]);
  await card.scrollIntoViewIfNeeded();
  await expect.poll(() => card.textContent()).toContain('Preview unavailable');
  await page.evaluate(() => previews.disposeLinkPreviews(document.getElementById('message')!));
  expect((await page.evaluate(() => asked)).map((each) => each.split(' ')[0])).toEqual(['get', 'cancel']);
});

test('a card is filled even if the chat closes while its page is read', async () => {
  // The log's own `push` runs in the middle of the `get`, so the message leaves the page just as
  // the card asks, and is back 50 ms later. Removal alone is not disposal, and the answer must
  // still be drawn.
  await page.evaluate(() => {
    const message = document.getElementById('message')!;
    asked.push = () => {
      message.remove();
      setTimeout(() => document.body.append(message), 50);
      return 0;
    };
  });
  await show('https://a.example/x', { kind: 'link', provider: 'Site', title: 'Kiln', available: true });
  await expect.poll(() => card.locator('strong').textContent()).toBe('Kiln');
  await page.evaluate(() => Reflect.deleteProperty(asked, 'push'));
});

test('a video plays in its card, and says so when it can not', async () => {
  // The scheme is one that `draw` accepts for a player, so "Play" is offered; the error of the
  // load then ends the player and brings the button back.
  const media = 'vqchat://link/video';
  await show('https://a.example/x.mp4', {
    kind: 'video',
    provider: 'a.example',
    title: 'x.mp4',
    available: true,
    media,
  });
  await card.getByRole('button', { name: 'Play' }).click();
  // Nothing answers there.
  await expect.poll(() => card.textContent()).toContain('Inline playback unavailable. Open the original link.');
  expect(await card.locator('video').count()).toBe(0);
  expect(await card.getByRole('button', { name: 'Play' }).isVisible()).toBe(true);
});
