/*
 * Picks ids one after another, each with those before it in view, and checks how their colours
 * spread.
 */
import { randomUUID } from 'node:crypto';
import { expect, test } from 'vitest';
import { colorOf, idOfRareColor } from './profile.ts';

test('colleagues have different colours as long as there are any', () => {
  const people: string[] = [];
  while (people.length < 8) people.push(idOfRareColor(people, randomUUID));
  // The first four use up the colours, so the next four start level.
  for (const four of [people.slice(0, 4), people.slice(4)]) expect(new Set(four.map(colorOf)).size).toBe(4);
});
