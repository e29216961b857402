// The user's own settings of the canvas: theme, names, grid, note colour. They live in this page's storage,
// never in a board.

import { type Preferences, preferences } from '../../../model/preferences.ts';
import { announcement } from '../../../page/announcement.ts';
import { keep, keptFields } from '../../../page/storage.ts';

const key = 'canvas-preferences';

export let prefs: Readonly<Preferences> = preferences(keptFields(key));

export const looksChanged = announcement();

export function storePreferences(change: Partial<Preferences>): void {
  prefs = preferences({ ...prefs, ...change });
  keep(key, JSON.stringify(prefs));
  looksChanged.tell();
}
