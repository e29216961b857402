// The appearance that a profile keeps, for what starts before anything can show it.

import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { colorMode, isDark, readAppearance } from '../color-modes.ts';

export const appearanceFile = (profile: string): string => join(profile, 'appearance.json');

/** Whether the application was dark when it was last used. */
export function wasDark(profile: string): boolean {
  try {
    return isDark(colorMode(readAppearance(JSON.parse(readFileSync(appearanceFile(profile), 'utf8')))));
  } catch {
    return false;
  }
}
