/*
 * Drives the emoji picker and the drawing of emoji in a browser page, with a faked board that
 * answers from a small table. The tests share that one page and run in turn. Those of the picker
 * begin with openPicker, which wipes what earlier ones stored or recorded; the last calls
 * decorateEmoji directly. What is chosen or saved lands in arrays within the page, and the tests
 * read it back through page.evaluate.
 */
import { expect, test } from 'vitest';
import { openPage } from '../../../../tests/page.ts';

/**
 * These names exist in the page alone, so they can be used only inside functions given to
 * page.evaluate.
 */
declare const picker: typeof import('./picker.ts');
declare const text: typeof import('./text.ts');
declare const saved: { name: string; image: string }[];
declare const chosen: string[];

const page = await openPage(
  import.meta.url,
  { picker: './picker.ts', text: './text.ts' },
  {
    markup: '<button id="anchor">Emoji</button><p id="message"></p>',
    before: () => {
      const saved: object[] = [];
      const answers: Record<string, (data: object) => unknown> = {
        'emoji-list': () => ({ items: [{ name: 'kiln' }] }),
        'emoji-image': () => ({ image: 'data:image/png;base64,' }),
        'emoji-save': (data) => saved.push(data),
      };
      // An action that the table lacks throws here, and the promise is rejected.
      const chat = async (action: string, data: object) => ({ ok: true, value: answers[action]!(data) });
      Object.assign(globalThis, { saved, chosen: [], board: { chat } });
    },
  },
);
const anchor = page.locator('#anchor');
const dialog = page.locator('[role=dialog]');
const named = (name: string) => dialog.getByRole('button', { name, exact: true });

async function openPicker(): Promise<void> {
  await page.evaluate(() => {
    // Recent emoji and the skin tone outlive a picker, and would change the first rows of the next
    // test.
    localStorage.clear();
    // Emptied in place: the faked board keeps adding to this same array of saved ones.
    chosen.length = saved.length = 0;
    // Assigned rather than added as a listener. With a second listener from a later call, one
    // click would open the picker and close it again.
    document.getElementById('anchor')!.onclick = ({ currentTarget }) =>
      picker.toggleEmojiPicker(currentTarget as HTMLElement, (emoji) => chosen.push(emoji));
  });
  await anchor.click();
  await dialog.waitFor();
}

test('an emoji is found and chosen with the keyboard alone, and then stands among the recent ones', async () => {
  await openPicker();
  // No field is clicked first: the picker puts the focus into its search when it opens.
  await page.keyboard.type('waving');
  await page.keyboard.press('ArrowDown');
  // The focus is on an emoji by now. The picker leaves this key alone there, and the browser
  // presses the button.
  await page.keyboard.press('Enter');
  await expect.poll(() => page.evaluate(() => chosen)).toEqual(['👋']);
  expect(await dialog.count()).toBe(0);
  await anchor.click();
  await expect.poll(() => dialog.locator('h3').first().textContent()).toBe('Recent');
  expect(await dialog.locator('.emoji-row').first().textContent()).toBe('👋');
  await page.keyboard.press('Escape');
  expect(await anchor.evaluate((element) => element === document.activeElement)).toBe(true);
});

test('the same button closes it, and only what is in view is in the page', async () => {
  await openPicker();
  // The bound covers the buttons for categories and tones too, and is still far below the
  // thousands in the list.
  expect(await dialog.getByRole('button').count()).toBeLessThan(400);
  // The workspace's emoji arrive after the picker is shown, hence the poll.
  await named('Custom').click();
  await expect.poll(() => named('kiln').count()).toBe(1);
  await anchor.click();
  expect(await dialog.count()).toBe(0);
});

test('a member adds a transparent picture, and is told why another one won’t do', async () => {
  await openPicker();
  // Paints one even colour, so alpha 1 gives a picture without any transparency. The bytes return
  // as a plain array because results of evaluate are serialised.
  const png = (side: number, alpha: number) =>
    page.evaluate(
      async ([side, alpha]) => {
        const canvas = new OffscreenCanvas(side!, side!);
        const paper = canvas.getContext('2d')!;
        paper.fillStyle = `rgb(200 100 50 / ${alpha})`;
        paper.fillRect(0, 0, side!, side!);
        return [...new Uint8Array(await (await canvas.convertToBlob()).arrayBuffer())];
      },
      [side, alpha],
    );
  await named('Add custom emoji').click();
  await dialog.getByLabel('Unique emoji name').fill('kiln-2');
  // A refusal leaves the form open with its name filled in, so the next round only changes the
  // file. 512 is the largest side allowed and 513 the first one refused. The accepted picture has
  // no answer to wait for, as the form goes away.
  for (const [side, alpha, answer] of [
    [512, 1, 'Use an image with a transparent background.'],
    [513, 0.5, 'Use a square image up to 512 × 512.'],
    [512, 0.5, ''],
  ] as const) {
    const buffer = Buffer.from(await png(side, alpha));
    await dialog.locator('[type=file]').setInputFiles({ name: 'kiln.png', mimeType: 'image/png', buffer });
    await named('Upload').click();
    if (answer) await expect.poll(() => dialog.getByRole('status').textContent()).toBe(answer);
  }
  // One entry shows that the two refused pictures were never sent.
  await expect.poll(() => page.evaluate(() => saved.map(({ name }) => name))).toEqual(['kiln-2']);
});

test('emoji in a message are drawn, and code stays as it was typed', async () => {
  const parts = await page.evaluate(() => {
    const message = document.getElementById('message')!;
    const code = Object.assign(document.createElement('code'), { textContent: '🔥' });
    // Given as strings, these become text nodes, so the "<b>" is no markup.
    message.replaceChildren('a 👩‍👩‍👧🇸🇪❤ 3 <b> ', code, ' :custom_kiln:!');
    text.decorateEmoji(message);
    return [...message.childNodes].map((node) => `${node.nodeName} ${(node as Element).ariaLabel ?? node.textContent}`);
  });
  // Each entry is a node's name, a space and its text. A bare "#text " is the empty text left
  // between two neighbouring emoji, and the digit 3 stays a letter.
  expect(parts).toEqual([
    ...['#text a ', 'SPAN 👩‍👩‍👧', '#text ', 'SPAN 🇸🇪', '#text ', 'SPAN ❤', '#text  3 <b> ', 'CODE 🔥'],
    ...['#text  ', 'IMG ', '#text !'],
  ]);
});
