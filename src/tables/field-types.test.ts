import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';

/** What is done with these follows from what they hold, so that a further type needs no more than its row. */
const plain = 'number|choice|multi|date|person|checkbox|duration|daterange|timecode|record|datetime|datetimerange';

test('nobody asks for the name of a type where another one could hold the same', () => {
  const folder = import.meta.dirname;
  const asks = new RegExp(`\\btype [!=]== '(${plain})'`, 'g');
  const found = readdirSync(folder, { recursive: true, encoding: 'utf8' })
    // The sample has fields of its own, and a list of templates only names types.
    .filter((file) => /(?<!\.test|\.bench)\.ts$/.test(file) && !/preview|template-list/.test(file))
    .flatMap((file) => (readFileSync(join(folder, file), 'utf8').match(asks) ?? []).map((text) => `${file}: ${text}`));
  expect(found).toEqual([]);
});
