// npm start: sets up what is missing, builds what has changed and opens the board. Without a display it starts one.

import { existsSync, readdirSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { main, root, setUpBrowser, setUpPackages, setUpPrograms } from './setup.mjs';

const dist = join(root, 'dist');
const built = (file) => import(pathToFileURL(join(dist, file)));

await main(async () => {
  setUpPackages();
  if (!isBuilt()) {
    const { buildAll } = await import('./build.mjs');
    await buildAll(dist);
  }
  const { findBrowser } = await built('platform/find-browser.js');
  setUpBrowser(findBrowser);
  if (process.platform === 'linux') {
    // File dialogs. The application says so itself when they are missing.
    setUpPrograms({ zenity: 'zenity' });
    const { DISPLAY, WAYLAND_DISPLAY, QUILLFEN_HEADLESS } = process.env;
    if (!DISPLAY && !WAYLAND_DISPLAY && !QUILLFEN_HEADLESS) {
      const { showOnOwnDisplay } = await import('./display.mjs');
      await showOnOwnDisplay();
    }
  }
  await built('core/main.js');
});

/** Whether the build is younger than everything it is made of. */
function isBuilt() {
  const main = join(dist, 'core/main.js');
  if (!existsSync(main)) return false;
  const { mtimeMs } = statSync(main);
  const sources = readdirSync(join(root, 'src'), { recursive: true }).map((file) => join('src', file));
  return ['package-lock.json', 'scripts/build.mjs', ...sources].every(
    (file) => statSync(join(root, file)).mtimeMs < mtimeMs,
  );
}
