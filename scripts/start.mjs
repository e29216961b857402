// npm start: sets up what is missing, builds what has changed and opens the board. Without a display it starts one. Beside
// a running application it replaces nothing.

import { existsSync, realpathSync } from 'node:fs';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { buildWhatChanged, isBuilt, main, root, setUpBrowser, setUpPackages, setUpPrograms } from './setup.mjs';

const dist = join(root, 'dist');
// A build is a folder of its own, to which this name leads: Node.js would remember the one before.
const built = (file) => import(pathToFileURL(join(realpathSync(dist), file)));

/** Answers whether the application is open. It has come to the front then. */
async function showOpen() {
  if (!existsSync(join(dist, 'core/open-already.js'))) return false;
  const [open, { profileFolder }] = await Promise.all([built('core/open-already.js'), built('core/profile.js')]);
  if (!(await open.isOpenAlready(profileFolder()))) return false;
  console.log(isBuilt() ? open.openAlready : `${open.openAlready} Close it and start it again for the new version.`);
  return true;
}

await main(async () => {
  if (await showOpen()) return;
  setUpPackages();
  buildWhatChanged();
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
  await built('core/main.cjs');
});
