// Parts of a page that aren't needed for its first picture. Each is loaded when it is first wanted, or once the page has
// come to rest, so that hardly anybody ever waits for one.

import { once } from '../model/once.ts';

const parts: (() => Promise<unknown>)[] = [];

/** Answers the way to get the part. `use` is called once, when it has arrived. */
export function later<Part>(load: () => Promise<Part>, use?: (part: Part) => void): () => Promise<Part> {
  const get = once(async () => {
    const part = await load();
    use?.(part);
    return part;
  });
  parts.push(get);
  return get;
}

/**
 * A style sheet that stands beside the page's own (scripts/build.mjs names it), and counts over it. Resolves when it
 * applies.
 */
export function laterStyle(name: string): Promise<void> {
  const link = Object.assign(document.createElement('link'), { rel: 'stylesheet', href: `${name}.css` });
  return new Promise((resolve, reject) => {
    link.onload = () => resolve();
    link.onerror = () => {
      link.remove();
      reject(new Error('A part of the page could not be loaded.'));
    };
    [...document.querySelectorAll('link[rel=stylesheet]')].at(-1)!.after(link);
  });
}

export async function loadRest(): Promise<void> {
  for (const get of parts) await get();
}

/** The page has shown itself, and has nothing else to do. */
export function loadAtRest(): void {
  setTimeout(() => requestIdleCallback(() => void loadRest().catch(() => {}), { timeout: 3000 }), 1000);
}
