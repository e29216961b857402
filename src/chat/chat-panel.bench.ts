// How soon a long conversation with pictures stands there, and what one more message costs.

import sharp from 'sharp';
import { openChatPage } from '../../tests/chat-page.ts';
import { middle, report } from '../../tests/measure.ts';

/**
 * Only the types come from here: the functions given to `evaluate` run in the page and find the
 * module there under this name.
 */
declare const frames: typeof import('../page/frames.ts');

const page = await openChatPage({ frames: '../src/page/frames.ts' });
/**
 * Noise hardly compresses, so the data addresses are long, as those of detailed photos are.
 */
const noise = { create: { width: 640, height: 480, channels: 3, noise: { type: 'gaussian', mean: 120, sigma: 40 } } };
const dataAddress = async (width: number): Promise<string> =>
  `data:image/webp;base64,${(
    await sharp(noise as never)
      .resize(width)
      .webp()
      .toBuffer()
  ).toString('base64')}`;
const pictures = { preview: await dataAddress(640), avatar: await dataAddress(240) };

await page.evaluate(async (pictures) => {
  Object.assign(core.pictures, pictures);
  // Every fifth message carries a picture, 100 of the 500, and the three authors take turns, so no
  // two neighbours have the same one.
  for (let i = 1; i <= 500; i++) {
    const files = i % 5 ? [] : [{ id: `f${i}`, name: 'bowl.png', size: 1000 }];
    const text = `The shoulder **stays** soft, https://boards.example.com/${i} and _the rim_ thinner. 👍`;
    core.say(['Noor', 'Ilse', 'Matteo'][i % 3]!, text, { files });
  }
  panel.setChatBoard(core.boardPlace);
  panel.openPanel();
  await loaded.refresh();
  // Runs until there is nothing earlier to load, so that the rounds below open the whole
  // conversation and not just its newest part.
  while (await loaded.loadEarlier()) {}
}, pictures);

const times = await page.evaluate(async () => {
  const times: number[] = [];
  for (let round = 0; round < 9; round++) {
    // Each round first goes to another conversation, as telling the board again while it is shown
    // would measure no switch. The waits of 300 ms let either side settle outside the measured
    // time.
    chat.conversationWanted.tell({ id: 'ilse', name: 'Ilse', kind: 'direct' });
    await new Promise((resolve) => setTimeout(resolve, 300));
    const start = performance.now();
    chat.conversationWanted.tell(core.boardPlace);
    await frames.painted();
    times.push(performance.now() - start);
    await new Promise((resolve) => setTimeout(resolve, 300));
  }
  return times;
});
report('Opening a conversation of 500 messages with pictures', middle(times), 200, ' ms');

const costs = await page.evaluate(async () => {
  const costs: { time: number; rows: number }[] = [];
  for (let round = 0; round < 9; round++) {
    let rows = 0;
    // Counts added nodes that are message rows themselves; rows within a larger added node are not
    // counted. Text nodes have no `matches`, hence the optional call.
    const watch = new MutationObserver((changes) => {
      for (const { addedNodes } of changes)
        for (const node of addedNodes) if ((node as Element).matches?.('.bc-message')) rows++;
    });
    watch.observe(document.querySelector('.bc-list')!, { childList: true, subtree: true });
    core.say('Ilse', 'One more');
    await loaded.refresh();
    // The clock starts once the refresh is through, so the time is that from the loaded message to
    // the painted one, without the loading.
    const start = performance.now();
    await frames.painted();
    costs.push({ time: performance.now() - start, rows });
    watch.disconnect();
  }
  return costs;
});
// The worst round counts here, not the middle one, so that a single round that builds the list
// anew shows up.
report('One more message: rows built', Math.max(...costs.map(({ rows }) => rows)), 1);
report('One more message: until it is seen', middle(costs.map(({ time }) => time)), 34, ' ms');

const devtools = await page.context().newCDPSession(page);
await devtools.send('Performance.enable');
/**
 * The browser's count of seconds spent in tasks only grows, so a span is the difference between
 * two readings, here in milliseconds.
 */
const worked = async (): Promise<number> =>
  (await devtools.send('Performance.getMetrics')).metrics.find(({ name }) => name === 'TaskDuration')!.value * 1000;
// Lets the work that the rounds above have left behind run out before the first reading.
await page.waitForTimeout(2500);
const before = await worked();
await page.waitForTimeout(2000);
report('Busy within two seconds in which nothing happens', (await worked()) - before, 20, ' ms');

await page.context().browser()!.close();
process.exit();
