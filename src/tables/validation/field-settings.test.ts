/*
 * Pins down the exact sentences that assertFieldConfig throws for settings a type doesn't take or
 * values it refuses. Each case gives a type, its settings and the expected message, with undefined
 * where the check passes.
 */
import { expect, test } from 'vitest';
import { outcome } from '../../../tests/example-table.ts';
import { assertFieldConfig } from './field-settings.ts';

test('whoever asks for a field learns what its type takes', () => {
  // The currency "any" passes because this check looks at the values of format and
  // imageAttachments only. An undefined decimals counts as not given, so text accepts it.
  const cases = [
    ['text', { description: 'x', decimals: undefined }, undefined],
    ['number', { format: 'currency', currency: 'any' }, undefined],
    ['text', [], 'Field.config: Use an object of field settings.'],
    [
      'count',
      { lookupColumn: 'x' },
      'Field.lookupColumn: Unsupported setting for count. Accepted: description, linkColumn.',
    ],
    [
      'text',
      { format: 'email' },
      'Field.format: Unsupported setting for text. Accepted: description. Email format is unavailable; ask whether plain text without a format is acceptable.',
    ],
    [
      'photos',
      { imageAttachments: 'yes' },
      'Field.imageAttachments: Use true for native Image / attachments, or false for legacy photos.',
    ],
    [
      'number',
      { format: 'email' },
      'Field.format: Accepted number formats: number, currency, percent. Email format is unavailable.',
    ],
  ] as const;
  for (const [type, config, expected] of cases) expect(outcome(() => assertFieldConfig(type, config))).toBe(expected);
  // A third argument replaces "Field" at the start of the message.
  expect(outcome(() => assertFieldConfig('email', {}, 'T / X'))).toMatch(
    /^T \/ X\.type: Unsupported "email"\. Accepted types: filename, text, .*, photos\. Email is not a dedicated type; ask whether text is acceptable\.$/,
  );
});
