// What a page's markup and styles show by themselves is its first picture. Put before all else in the page's script
// (scripts/build.mjs), this module holds that up until the picture is on its way to the screen.

import { firstFrame } from './frames.ts';

await new Promise<void>((resolve) => {
  if (performance.getEntriesByName(firstFrame).length) return resolve();
  const begun = new AbortController();
  const begin = (): void => {
    begun.abort();
    resolve();
  };
  // Whoever is quicker loses nothing: the rest of the script runs before the event gets to any element.
  for (const type of ['keydown', 'pointerdown', 'wheel', 'dragenter'])
    addEventListener(type, begin, { capture: true, signal: begun.signal });
  requestAnimationFrame(() => setTimeout(begin));
  // A hidden page has no frames.
  setTimeout(begin, 300);
});
