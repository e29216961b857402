// The board's colours, which this page takes on.

import { announcement } from '../../../../page/announcement.ts';
import { ask } from '../ask.ts';

/** In milliseconds. */
const pause = 2000;
let again = 0;

/** Told each time, also of the same ones. */
export const themed = announcement();

type Theme = Record<string, string>;

let theme: Theme = {};
export const currentTheme = (): Theme => theme;

export function applyTheme(next: Theme = {}): void {
  const { style } = document.documentElement;
  for (const [name, value] of Object.entries(next))
    if (theme[name] !== value && /^--[a-z-]+$/.test(name) && typeof value === 'string' && value.length < 100)
      style.setProperty(name, value);
  theme = next;
  const brightness = Number.parseInt((theme['--canvas-bg'] ?? '#17191e').slice(1, 3), 16);
  const scheme = brightness > 160 ? 'light' : 'dark';
  // Where it isn't the board's, the browser paints a ground behind the frame.
  if (style.colorScheme !== scheme) style.colorScheme = scheme;
}

export async function refreshTheme(): Promise<void> {
  clearTimeout(again);
  try {
    applyTheme(await ask('appearance'));
    themed.tell();
  } catch {
    // The last ones stay until then.
    clearTimeout(again);
    again = window.setTimeout(refreshTheme, pause);
  }
}
