// The browser opens connections ahead of time, to wherever a page might go next. A widget would only have to name
// an address to tell a stranger something, so this must be off, and only the browser's own settings can do that.

import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';

const never = 2;

/** Call it before the browser starts on this folder. */
export function forbidPredictions(folder: string): void {
  const file = join(folder, 'Default', 'Preferences');
  let settings: { net?: { network_prediction_options?: number } } = {};
  try {
    settings = JSON.parse(readFileSync(file, 'utf8'));
  } catch {
    mkdirSync(join(folder, 'Default'), { recursive: true });
  }
  if (settings.net?.network_prediction_options === never) return;
  writeFileSync(file, JSON.stringify({ ...settings, net: { ...settings.net, network_prediction_options: never } }));
}
