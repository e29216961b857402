import { expect, test } from 'vitest';
import { openBoard } from '../../../tests/board.ts';

const { page } = await openBoard();

test('what can not be sent stays in the dialog, and goes out again under the same id', async () => {
  await page.evaluate(() => {
    const sent: unknown[] = [];
    const bugReport = async (action: string, data: { id: string }) => {
      if (action === 'metadata') return { ok: true, value: {} };
      if (action === 'capture') return { ok: true, value: 'data:image/png;base64,iVBORw0KGgo=' };
      sent.push(data);
      return sent.length === 1 ? { ok: false, error: 'The service is away.' } : { ok: true, value: { id: data.id } };
    };
    const { board } = globalThis as unknown as { board: object };
    // The proxy replaces `bugReport` alone and passes every other property on to the real board.
    Object.assign(globalThis, {
      sent,
      board: new Proxy(board, { get: (of, name) => (name === 'bugReport' ? bugReport : Reflect.get(of, name)) }),
    });
    // Two requests must open a single dialog.
    for (let i = 0; i < 2; i++)
      dispatchEvent(new CustomEvent('open-bug-report', { detail: { context: 'Table: Shots · table' } }));
  });
  const dialog = page.getByRole('dialog');
  const send = page.getByRole('button', { name: 'Send report' });
  // Empty words are refused in the page, so this click adds nothing to `sent`.
  await send.click();
  await page.getByText('Please describe the problem or request.').waitFor();
  await page.getByLabel('Bug description').fill('It blinks.');
  await page.getByRole('tab', { name: 'Bug' }).press('ArrowRight');
  await page.getByRole('button', { name: 'Capture app' }).click();
  await page.getByText('Screenshot attached.').waitFor();
  await send.click();
  await page.getByText('The service is away.').waitFor();
  await send.click();
  await page.getByText('Thanks — received.').waitFor();
  const sent = await page.evaluate(() => (globalThis as unknown as { sent: { id: string }[] }).sent);
  // Equal as a whole: id, words and screenshot all outlived the failure.
  expect(sent[1]).toEqual(sent[0]);
  expect(sent[0]).toMatchObject({ description: '[Feature request] [Table: Shots · table] It blinks.' });
  // Escape is held back only while sending, so it closes the dialog now.
  await page.keyboard.press('Escape');
  expect(await dialog.count()).toBe(0);
});
