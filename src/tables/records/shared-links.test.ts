/*
 * Runs compactLink and detectSource over short lists of links and compares what each gives. Where
 * detectSource refuses a link, the expected value is the text of its error.
 */
import { expect, test } from 'vitest';
import { outcome } from '../../../tests/example-table.ts';
import { compactLink, detectSource } from './shared-links.ts';

test('a link is called by its label, else by its host', () => {
  const url = 'https://www.example.com/shots/1';
  // An empty label counts as none, and text that cannot be parsed as an address becomes its own
  // label.
  const cases = [
    [{ url, label: 'Reference' }, 'Reference'],
    [{ url, label: '' }, 'example.com'],
    [url, 'example.com'],
    ['unreadable', 'unreadable'],
  ] as const;
  for (const [link, label] of cases) expect(compactLink(link)).toMatchObject({ label });
});

test('only links that a provider shares are taken', () => {
  const notSecure = 'Use a shared HTTPS link from Dropbox, Google Drive or Frame.io.';
  // Parsing trims the spaces and lowercases the host. The last link passes the HTTPS check and
  // fails only at the host list, hence its other message.
  const cases: [string, unknown][] = [
    [' https://WWW.dropbox.com/s/1 ', { provider: 'dropbox', url: 'https://www.dropbox.com/s/1' }],
    ['https://f.io/a', { provider: 'frameio', url: 'https://f.io/a' }],
    ['http://www.dropbox.com/s/1', notSecure],
    ['https://www.dropbox.com:8443/s/1', notSecure],
    ['https://ana@www.dropbox.com/s/1', notSecure],
    ['https://dropbox.com.example.com/s/1', 'Supported sources: Dropbox, Google Drive and Frame.io.'],
  ];
  for (const [link, source] of cases)
    expect(
      outcome(() => detectSource(link)),
      link,
    ).toEqual(source);
});
