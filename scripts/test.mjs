// npm test: sets up what is missing, then checks types, style and behaviour. Arguments go to vitest, which then
// runs alone:  npm test -- src/canvas

import { main, run, setUpBrowser, setUpPackages, setUpPrograms } from './setup.mjs';

await main(async () => {
  setUpPackages();
  const { runTypeScript } = await import('./typescript.mjs');
  const { findBrowser } = await runTypeScript('src/platform/find-browser.ts');
  setUpBrowser(findBrowser);
  // A desktop for the tests of real windows.
  if (process.platform === 'linux') setUpPrograms({ Xvfb: 'xvfb', openbox: 'openbox' });
  const chosen = process.argv.slice(2);
  const checks = [
    ...(chosen.length
      ? []
      : [
          ['run', 'types'],
          ['run', 'lint'],
        ]),
    ['exec', '--', 'vitest', 'run', ...chosen],
  ];
  const failed = checks.filter((check) => !run('npm', check));
  if (failed.length) throw new Error(`Failed: ${failed.map((check) => `npm ${check.join(' ')}`).join(', ')}`);
});
