// What the user wants to see and hear of notifications, kept in the profile.

import { readFileSync } from 'node:fs';
import { writeFile } from 'node:fs/promises';
import { fields, isFlag, readJson } from '../../model/reading.ts';
import type { Preferences } from '../requests.ts';

export function notificationPreferences(file: string) {
  let text = '';
  try {
    text = readFileSync(file, 'utf8');
  } catch {
    // Nobody has chosen anything yet.
  }
  const stored = fields(readJson(text));
  let preferences: Preferences = {
    enabled: stored['enabled'] === true,
    sounds: stored['sounds'] !== false,
    callSounds: stored['callSounds'] !== false,
  };
  return {
    get: (): Preferences => preferences,
    /** Even if they can't be written, they hold until the application ends. */
    async set(chosen: { [Name in keyof Preferences]?: unknown }): Promise<void> {
      const known = Object.entries(preferences).map(([name, value]) => {
        const next = chosen[name as keyof Preferences];
        return [name, isFlag(next) ? next : value];
      });
      preferences = Object.fromEntries(known) as Preferences;
      await writeFile(file, JSON.stringify(preferences));
    },
  };
}
