/*
 * Checks in a browser page that the sentence replaces the old content as plain text, angle
 * brackets included, and that details appear only when given.
 */
import { expect, test } from 'vitest';
import { openPage } from '../../../tests/page.ts';

declare const errors: typeof import('./error-copy.ts');
const page = await openPage(import.meta.url, { errors: './error-copy.ts' }, { markup: '<p id="error">Old</p>' });

test('details are folded beneath the sentence, if there are any', async () => {
  const shown = (details: string) =>
    page.evaluate((details) => {
      const element = document.getElementById('error')!;
      errors.appendError(element, { text: 'Sign in <again>.', details });
      // The selector passes over an open fold, so details that weren't folded would come back as
      // undefined too.
      const folded = element.querySelector('details:not([open]) pre');
      return [element.firstChild!.textContent, folded?.textContent];
    }, details);
  expect(await shown('')).toEqual(['Sign in <again>.', undefined]);
  expect(await shown('HTTP status: 401')).toEqual(['Sign in <again>.', 'HTTP status: 401']);
});
