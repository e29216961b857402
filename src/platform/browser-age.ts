// Any installed browser is taken, and one that is too old shows windows that stay empty.

import type { Browser } from './browser.ts';

/** The first one whose dialogs can be asked to close. */
const least = 134;

export async function requireRecent({ devtools, process: { spawnfile } }: Browser): Promise<void> {
  const { product } = await devtools.send('Browser.getVersion');
  // "Chrome/134.0.6998.35"; Edge and Chromium count alike.
  const version = Number.parseInt(product.split('/')[1] ?? '', 10);
  if (version < least)
    throw new Error(
      `Quillfen needs Chromium, Chrome or Edge ${least} or newer, and ${spawnfile} is version ${version}. Update it, or name another one in QUILLFEN_BROWSER.`,
    );
}
