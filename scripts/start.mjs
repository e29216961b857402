// npm start: sets up what is missing, builds what has changed and opens the board. Without a display it starts one.

import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { buildWhatChanged, main, root, setUpBrowser, setUpPackages, setUpPrograms } from './setup.mjs';

const dist = join(root, 'dist');
const built = (file) => import(pathToFileURL(join(dist, file)));

await main(async () => {
  setUpPackages();
  await buildWhatChanged();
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
