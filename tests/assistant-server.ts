// The way to the assistant's own server in the running application, as its page has it.
//
//   const ask = await askAssistant(app);
//   const { id } = await ask('new', {});
//   await ask('send', { id, text: 'Add a note about brass' });

import { expect } from 'vitest';
import type { App } from './app.ts';

export async function askAssistant({ page }: App) {
  await expect.poll(() => page.getAttribute('html', 'data-kestle-access')).toBe('true');
  const opened = await page.evaluate(() => board.ai('workbench-open'));
  const { origin, hash } = new URL((opened as { value: { url: string } }).value.url);
  return async (route: string, sent: object) => {
    const headers = { Authorization: `Bearer ${hash.slice(1)}` };
    const body = sent instanceof Uint8Array ? sent : JSON.stringify(sent);
    const answer = await fetch(`${origin}/api/${route}`, { method: 'POST', headers, body: body as BodyInit });
    return answer.json();
  };
}
