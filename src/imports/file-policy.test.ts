/*
 * Checks how sizes are read from the labels of a download menu, which version of a file is chosen
 * by them, and what the error for a large file carries. The first two tests run through tables and
 * hand the label or name of a case to `expect`, so that a failure tells which row broke.
 */
import { expect, test } from 'vitest';
import { bytesInLabel, FileReviewError, reviewChoice } from './file-policy.ts';

test('sizes are read from labels', () => {
  // Units are decimal. "1.2.3" is taken whole and is no number, so it gives null instead of 2.3
  // MB.
  const cases: [string, number | null][] = [
    ['Proxy 720, 84.3 MB', 84_300_000],
    ['1.1GB', 1_100_000_000],
    ['512 bytes', 512],
    ['1 GiB', null],
    ['1.2.3 MB', null],
    ['Original', null],
  ];
  for (const [label, bytes] of cases) expect(bytesInLabel(label), label).toBe(bytes);
});

// A proxy may have up to 100 MiB, so 150 MB drops out. One without a size stays in, but comes
// after those of its height whose size is known.
test('a small enough copy for review is chosen, else the original', () => {
  // Each option: its label, the rest of its text; "-" in front of what is disabled.
  const cases: [string, 'small' | 'medium' | 'original' | undefined, string[], string | undefined][] = [
    ['a 720 over the limit', undefined, ['Original|2 GB', 'Proxy 1080|80 MB', 'Proxy 720|150 MB'], 'Proxy 1080'],
    ['the wanted height first', 'small', ['Proxy 1080|80 MB', 'Proxy 1280x720|9 MB', 'Proxy_360|'], 'Proxy_360'],
    ['of one height the smaller', 'medium', ['Proxy a 720|', 'Proxy b 720|50 MB', 'Proxy c 720|9 MB'], 'Proxy c 720'],
    ['no proxy', 'small', ['-Original|1 GB', 'Original 2|2 GB'], 'Original 2'],
    ['the original is wanted', 'original', ['Proxy 720|1 MB', 'Original|2 GB'], 'Original'],
    ['nothing to choose', 'medium', ['-Original|1 GB', '-Proxy 720|1 MB'], undefined],
  ];
  for (const [name, quality, texts, chosen] of cases) {
    const options = texts.map((option, index) => {
      const [label = '', text = ''] = option.replace(/^-/, '').split('|');
      return { index, label, text, disabled: option.startsWith('-') };
    });
    expect(reviewChoice(options, quality)?.label, name).toBe(chosen);
  }
});

test('a large file is put before the user, not reported as failed', () => {
  // A size of 0 counts as unknown and becomes null.
  expect(new FileReviewError('cut.mov', 'https://example.com/cut', 0)).toMatchObject({
    code: 'FILE_REVIEW',
    review: { name: 'cut.mov', source: 'https://example.com/cut', size: null },
  });
});
