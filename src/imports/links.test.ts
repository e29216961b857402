/*
 * Checks the rules by which pasted links are accepted, rewritten, compared and told apart, without
 * calling any of them. Most tests are tables of a link and what should come of it: `outcome` lets
 * an address and the message of a refusal stand in the same column. The link itself is handed to
 * `expect` there, so that a failure names its row.
 */
import { expect, test } from 'vitest';
import { outcome } from '../../tests/example-table.ts';
import { isMeetingLink, linkKey, normalizeLink } from './project-links.ts';
import { projectShareURL, videoShareURL } from './review-links.ts';
import { sourceURL } from './shared-file.ts';

test('project links are public, and come out of the redirects of a search engine', () => {
  // An `http` target inside a redirect gets the same refusal as a plain one, so the rule holds for
  // the address that comes out. Port 443 is the default of HTTPS and vanishes, while 8443 is
  // refused.
  const refused = 'Project links must use public HTTPS addresses.';
  const cases = [
    ['https://example.com:443/a#b', 'https://example.com/a#b'],
    [
      'https://www.google.com/url?q=https%3A%2F%2Fdrive.google.com%2Ffile%2Fd%2FA1%2Fview&sa=D',
      'https://drive.google.com/file/d/A1/view',
    ],
    ['https://google.com/url?url=http%3A%2F%2Fexample.com', refused],
    ['http://example.com', refused],
    ['https://ana@example.com', refused],
    ['https://example.com:8443', refused],
  ] as const;
  for (const [link, result] of cases)
    expect(
      outcome(() => normalizeLink(link)),
      link,
    ).toBe(result);
});

test('all spellings of a link to one document have one key', () => {
  // The keys are compared only with each other, so their form may change as long as both spellings
  // still agree.
  const same = [
    ['https://drive.google.com/file/d/A-1_b/view?usp=sharing', 'https://drive.google.com/open?id=A-1_b#x'],
    ['https://docs.google.com/document/d/A/edit', 'https://drive.google.com/uc?id=A'],
    ['https://drive.google.com/drive/folders/F?usp=x', 'https://drive.google.com/drive/folders/F'],
    ['https://example.com/a#b', 'https://example.com/a'],
  ] as const;
  for (const [one, other] of same) expect(linkKey(one)).toBe(linkKey(other));
  // An `id` names a document on Google's hosts only; elsewhere it is just a part of the address.
  expect(linkKey('https://example.com/a?id=A')).not.toBe(linkKey('https://drive.google.com/uc?id=A'));
});

test('invitations to calls are told from other links', () => {
  const links = ['https://us02web.ZOOM.us/j/1', 'https://meet.google.com/abc', 'https://teams.live.com/meet/1'];
  expect(links.map(isMeetingLink)).toEqual([true, true, true]);
  // "notzoom.us" ends in the letters of a known host but is not below it. The second link lacks
  // HTTPS, and the last is no address at all.
  const others = ['https://notzoom.us/j/1', 'http://zoom.us/j/1', 'tomorrow at ten'];
  expect(others.map(isMeetingLink)).toEqual([false, false, false]);
});

test('a shared file is downloaded from where its provider hands it out', () => {
  const folder = 'Paste a shared file link from the selected provider, not a folder.';
  // Keys that grant access, `rlkey` and `resourcekey`, have to survive the rewriting, while `raw`
  // goes and `dl` becomes 1. A link of the other provider gets the same sentence as a folder.
  const cases = [
    [
      'dropbox',
      'https://www.dropbox.com/scl/fi/x/a.png?rlkey=k&raw=1&dl=0',
      'https://www.dropbox.com/scl/fi/x/a.png?rlkey=k&dl=1',
    ],
    ['dropbox', 'https://www.dropbox.com/scl/fo/x', folder],
    [
      'google',
      'https://drive.google.com/file/d/A1/view?resourcekey=k',
      'https://drive.google.com/uc?export=download&id=A1&resourcekey=k',
    ],
    ['google', 'https://drive.google.com/open?id=A1', 'https://drive.google.com/uc?export=download&id=A1'],
    ['google', 'https://drive.google.com/drive/folders/F', folder],
    ['google', 'https://www.dropbox.com/s/1/a.png', folder],
    ['dropbox', 'http://www.dropbox.com/s/1/a.png', 'Use an HTTPS shared file link.'],
    ['dropbox', 'a.png', 'Use an HTTPS shared file link.'],
  ] as const;
  for (const [provider, link, result] of cases)
    expect(
      outcome(() => sourceURL(provider, link).href),
      link,
    ).toBe(result);
});

test('links to reviews are told by what they lead to', () => {
  const video = 'Use a Frame.io V4 shared review link.';
  const project = 'Use a Frame.io shared file or folder link.';
  // The short link passes both checks, since its address doesn't show what it leads to. A share
  // without `/view/` passes only as a project, and accepted links come back unchanged, even with a
  // slash at the end.
  const cases = [
    ['https://f.io/aB-1', 'https://f.io/aB-1', 'https://f.io/aB-1'],
    [
      'https://next.frame.io/share/S/view/F/',
      'https://next.frame.io/share/S/view/F/',
      'https://next.frame.io/share/S/view/F/',
    ],
    ['https://next.frame.io/share/S/D', video, 'https://next.frame.io/share/S/D'],
    ['https://next.frame.io/project/S', video, project],
    ['https://f.io/a/b', video, project],
    ['https://next.frame.io:8443/share/S', video, project],
    ['http://f.io/a', video, project],
  ] as const;
  for (const [link, asVideo, asProject] of cases)
    expect([outcome(() => videoShareURL(link)), outcome(() => projectShareURL(link))], link).toEqual([
      asVideo,
      asProject,
    ]);
});
