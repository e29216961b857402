// Keeps a board's file as it is without a copy.

import { link, rm, stat } from 'node:fs/promises';
import { succeeds } from '../../model/succeeds.ts';

/**
 * A second name for the same bytes takes neither time nor room, and holds them for good: a save leaves alone what has
 * two. Answers false where it can't: some drives in the network take a second name, but don't tell of it afterwards.
 */
export async function giveSecondName(file: string, name: string): Promise<boolean> {
  const isLinked = await succeeds(link(file, name));
  if (!isLinked || (await stat(name)).nlink > 1) return isLinked;
  await rm(name);
  return false;
}
