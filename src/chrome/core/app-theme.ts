// The user's appearance: kept in the profile, and given to every window as its theme. Only the board's page
// changes it.

import { readFileSync, writeFileSync } from 'node:fs';
import { answer } from '../../core/answers.ts';
import type { Host } from '../../platform/host.ts';
import { appearanceMembers } from '../bridge.ts';
import { type Appearance, colorModes, readAppearance } from '../color-modes.ts';
import { themeOf } from '../theme.ts';
import { appearanceFile } from './stored-appearance.ts';

const standard: Appearance = readAppearance(colorModes.light);
let look = standard;

/** The colour of a window before it shows its page. */
export const windowBackground = (): string => themeOf(look).background;

/** Call it before the first window opens: pages have their theme before they paint. */
export async function setup(host: Pick<Host, 'setTheme'>, profile: string): Promise<void> {
  const file = appearanceFile(profile);
  let stored = true;
  try {
    look = readAppearance(JSON.parse(readFileSync(file, 'utf8')));
  } catch (error) {
    look = standard;
    stored = (error as NodeJS.ErrnoException).code !== 'ENOENT';
  }

  const apply = (): Promise<void> => {
    const { css, marks } = themeOf(look);
    // The service's pages bring the rest of their style along.
    return host.setTheme(css, marks, css);
  };

  answer(appearanceMembers.theme, async (value?: Appearance) => {
    if (value === undefined) return stored ? look : null;
    const next = readAppearance(value);
    // Written in one go, at once: two quick changes must not overtake each other.
    if (!stored || JSON.stringify(next) !== JSON.stringify(look)) writeFileSync(file, JSON.stringify(next));
    stored = true;
    look = next;
    await apply();
    return true;
  });
  await apply();
}
