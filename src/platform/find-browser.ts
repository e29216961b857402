// Which of the installed browsers shows the windows.

import { accessSync, constants, existsSync } from 'node:fs';
import { delimiter, join } from 'node:path';

const names = [
  'chromium',
  'chromium-browser',
  'google-chrome-stable',
  'google-chrome',
  'microsoft-edge-stable',
  'microsoft-edge',
];

/**
 * Only lists candidates, in order of preference; whether anything is there is left to the caller.
 */
function usualPlaces(platform: NodeJS.Platform, env: NodeJS.ProcessEnv): string[] {
  if (platform === 'darwin') {
    const apps = ['Google Chrome', 'Microsoft Edge', 'Chromium'];
    return ['/Applications', join(env['HOME'] ?? '', 'Applications')].flatMap((folder) =>
      apps.map((app) => join(folder, `${app}.app/Contents/MacOS/${app}`)),
    );
  }
  if (platform === 'win32') {
    const apps = [
      'Google\\Chrome\\Application\\chrome.exe',
      'Microsoft\\Edge\\Application\\msedge.exe',
      'Chromium\\Application\\chrome.exe',
    ];
    // A variable that isn't set drops out; pasted in, it would make a path that begins with
    // `undefined`.
    return [env['PROGRAMFILES'], env['PROGRAMFILES(X86)'], env['LOCALAPPDATA']].flatMap((folder) =>
      folder ? apps.map((app) => `${folder}\\${app}`) : [],
    );
  }
  // Folders come before names: `google-chrome` in the first folder of PATH wins over `chromium` in
  // the second.
  return (env['PATH'] ?? '').split(delimiter).flatMap((folder) => names.map((name) => join(folder, name)));
}

/** The browser that shows the windows: QUILLFEN_BROWSER if it is set, else the first one found. */
export function findBrowser(): string {
  const { platform, env } = process;
  const chosen = env['QUILLFEN_BROWSER'];
  // A setting that leads nowhere is an error and doesn't fall back to another browser, so the user
  // learns of the mistake.
  if (chosen) {
    if (existsSync(chosen)) return chosen;
    throw new Error(`There is no browser at ${chosen}, which QUILLFEN_BROWSER names.`);
  }
  // `accessSync` tells by throwing, which here just means to try the next one; `find` stops at the
  // first that passes.
  const found = usualPlaces(platform, env).find((path) => {
    try {
      accessSync(path, constants.X_OK);
      return true;
    } catch {
      return false;
    }
  });
  if (found) return found;
  throw new Error(
    `Quillfen shows its windows with Chromium, Chrome or Edge. Install one of them${
      platform === 'linux' ? ' (on Debian: apt install chromium)' : ''
    }, or name it in QUILLFEN_BROWSER.`,
  );
}
