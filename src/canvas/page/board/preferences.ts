// The user's own settings of the canvas: theme, names, grid, note colour. They live in this page's storage,
// never in a board.

import { type Preferences, preferences } from '../../../model/preferences.ts';
import { announcement } from '../../../page/announcement.ts';

const key = 'canvas-preferences';

export let prefs: Readonly<Preferences> = preferences(stored());

export const looksChanged = announcement();

export function storePreferences(change: Partial<Preferences>): void {
  prefs = preferences({ ...prefs, ...change });
  try {
    localStorage.setItem(key, JSON.stringify(prefs));
  } catch {
    // A full or blocked storage only means that the choice is forgotten at the next start.
  }
  looksChanged.tell();
}

function stored(): unknown {
  try {
    return JSON.parse(localStorage.getItem(key) ?? '{}');
  } catch {
    return {};
  }
}
