// Starts the application on a fresh profile, does what it is told and saves a picture of its window.

import { spawnSync } from 'node:child_process';
import { parseArgs } from 'node:util';
import { startApp } from './app.ts';

const { values, positionals } = parseArgs({
  allowPositionals: true,
  options: {
    size: { type: 'string', default: '1360x900' },
    /** A board to open first. */
    open: { type: 'string' },
    /** Run in the page, in this order; each may return a promise. */
    eval: { type: 'string', multiple: true, default: [] },
    /** Pressed after that, such as "Control+k"; and clicked, a selector. */
    press: { type: 'string', multiple: true, default: [] },
    click: { type: 'string', multiple: true, default: [] },
    /** Which window: its name in scripts/build.mjs. */
    window: { type: 'string', default: 'board' },
    /** An X display, such as :107: a picture of the whole screen, with the real window on it. */
    display: { type: 'string' },
    wait: { type: 'string', default: '400' },
    /** A profile to use and keep. */
    profile: { type: 'string' },
  },
});
const [file] = positionals;
if (!file) throw new Error('Name the picture: node scripts/shot.mjs out.png');
const [width = 1360, height = 900] = values.size.split('x').map(Number);

const app = await startApp({
  ...(values.display && { display: values.display }),
  ...(values.profile && { profile: values.profile }),
});
try {
  app.page.on('console', (message) => console.log(message.text()));
  app.page.on('pageerror', (error) => console.error(error));
  if (values.open) {
    app.answerDialog([values.open]);
    await app.page.evaluate(() => document.getElementById('open')!.click());
    await app.page.waitForFunction(() => !document.getElementById('scene-name')!.textContent.startsWith('Untitled'));
  }
  for (const script of values.eval) {
    const answer = await app.page.evaluate(script);
    if (answer !== undefined) console.log(answer);
  }
  for (const selector of values.click) await app.page.click(selector);
  for (const key of values.press) await app.page.keyboard.press(key);
  const page = await app.window(values.window);
  await page.waitForTimeout(Number(values.wait));
  if (values.display) {
    const grab = ['-y', '-loglevel', 'error', '-f', 'x11grab', '-i', values.display, '-frames:v', '1', file];
    const { error } = spawnSync('ffmpeg', grab, { stdio: 'inherit' });
    // It may not be installed.
    if (error) throw error;
  } else {
    if (page === app.page) await page.setViewportSize({ width, height });
    await page.screenshot({ path: file });
  }
} finally {
  await app.stop();
}
process.exit();
