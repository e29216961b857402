import { expect, test } from 'vitest';
import { BrowserWindow } from './window.ts';

test('a window that was out of sight has the focus again as soon as it shows, though its page never lost it', () => {
  const window = new BrowserWindow({ options: {}, devtools: {} } as ConstructorParameters<typeof BrowserWindow>[0]);
  const told: string[] = [];
  for (const news of ['focus', 'blur'] as const) window.on(news, () => told.push(news));
  for (const visible of [true, false, true]) window.heard({ focused: true, visible, width: 0, height: 0 });
  expect(told).toEqual(['focus', 'blur', 'focus']);
});
