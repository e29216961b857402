import { expect, test } from 'vitest';
import { compactLink } from './shared-links.ts';

test('a link is called by its label, else by its host', () => {
  const url = 'https://www.example.com/shots/1';
  const cases = [
    [{ url, label: 'Reference' }, 'Reference'],
    [{ url, label: '' }, 'example.com'],
    [url, 'example.com'],
    ['unreadable', 'unreadable'],
  ] as const;
  for (const [link, label] of cases) expect(compactLink(link)).toMatchObject({ label });
});
