// What only the browser's own settings can do, written before it starts on its folder.
//   - It opens connections ahead of time, to wherever a page might go next. A widget would only have to name an
//     address to tell a stranger something, so this must be off.
//   - It remembers how far a page was magnified. Nothing here does that on purpose, so each start is a way out.

import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';

type Settings = { net?: { network_prediction_options?: number }; partition?: { per_host_zoom_levels?: object } };

const never = 2;

export function settleBrowser(folder: string): void {
  const file = join(folder, 'Default', 'Preferences');
  let settings: Settings = {};
  try {
    settings = JSON.parse(readFileSync(file, 'utf8'));
  } catch {
    mkdirSync(join(folder, 'Default'), { recursive: true });
  }
  const { net, partition } = settings;
  if (net?.network_prediction_options === never && !partition?.per_host_zoom_levels) return;
  const changed: Settings = {
    ...settings,
    net: { ...net, network_prediction_options: never },
    partition: { ...partition, per_host_zoom_levels: undefined },
  };
  writeFileSync(file, JSON.stringify(changed));
}
