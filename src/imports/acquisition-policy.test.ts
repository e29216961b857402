/*
 * Checks how files are sorted into downloads and links, by running tables of inputs through plain
 * functions, so the tests share no state and can run in any order. A policy is validated, files
 * are classified and held against it, and a prompt's wishes are turned into kinds that narrow it.
 */
import { expect, test } from 'vitest';
import {
  acquisitionKind,
  type FileEntry,
  narrowedPolicy,
  readAcquisitionPolicy,
  requestedKinds,
  staysLink,
} from './acquisition-policy.ts';

test('a policy names known kinds, formats and qualities, or is refused', () => {
  // An empty `documentFormats` passes, unlike an empty `downloadTypes`: it keeps documents of
  // every known format as links.
  for (const policy of [null, {}, { documentFormats: [] }, { downloadTypes: ['video'], videoQuality: 'small' }])
    expect(readAcquisitionPolicy(policy)).toEqual(policy);
  // `{ kinds: [] }` fails for its unknown key. The bare `[]` has no keys, so only the `isObject`
  // check can turn it away.
  const refused = [
    { downloadTypes: [] },
    { downloadTypes: ['videos'] },
    { videoQuality: null },
    { kinds: [] },
    [],
    'a',
  ];
  for (const policy of refused)
    expect(() => readAcquisitionPolicy(policy)).toThrow('Choose valid download types and video quality.');
});

test('a file is known by its extension or its MIME type', () => {
  // SVG also fits the image pattern, and is a vector only because that row comes earlier in
  // `signs`.
  const cases: [FileEntry, string][] = [
    [{ name: 'Logo.SVG', mimeType: 'image/svg+xml' }, 'vector'],
    [{ name: 'layout.psd' }, 'image'],
    [{ url: 'https://example.com/clip.mov?dl=1' }, 'video'],
    [{ name: 'https://example.com/clip.mov?from=notes.pdf' }, 'video'],
    [{ name: 'Take #2.mov' }, 'video'],
    [{ name: 'Pitch', mimeType: 'application/vnd.google-apps.presentation' }, 'document'],
    [{ name: 'Cut 4', mime: 'video/mp4' }, 'video'],
    [{ name: 'notes.key' }, 'other'],
    [{ name: 'pdf' }, 'other'],
    [{}, 'other'],
  ];
  for (const [entry, kind] of cases) expect(acquisitionKind(entry), JSON.stringify(entry)).toBe(kind);
});

test('what a policy leaves out stays a link', () => {
  const policy = { downloadTypes: ['document', 'video'], documentFormats: ['pdf'] } as const;
  const links = ['brand.ttf', 'brief.docx', 'brief.pdf', 'cut.mp4'].filter((name) => staysLink({ name }, policy));
  expect(links).toEqual(['brand.ttf', 'brief.docx']);
  // Without an extension the format is empty, so `documentFormats` can't exclude it.
  const slides = { name: 'Pitch', mimeType: 'application/vnd.google-apps.presentation' };
  expect(staysLink(slides, policy)).toBe(false);
  expect(staysLink(slides, null)).toBe(false);
});

test('only who keeps the other files as links asks for a selection', () => {
  // Verb and noun must share a line: the last case breaks between "Download" and "the PDFs", so no
  // kind is found.
  const cases: [string, string[] | null][] = [
    ['Download the **PDFs** and the edits, keep other assets as links instead.', ['document', 'video']],
    ['Import the Frame.io cuts.\nLeave the remaining files as links only.', ['video']],
    ['Convert the deck\nand keep everything else: files as links, not imported, rather than copies', ['document']],
    ['Import everything: PDFs, videos and all other files.', null],
    ['Only keep the remaining files as links.', null],
    ['Keep other assets as links instead. Download\nthe PDFs', null],
  ];
  for (const [prompt, kinds] of cases) expect(requestedKinds(prompt), prompt).toEqual(kinds);
});

test('a policy is held to what was asked for, even if nothing is left of it', () => {
  // No kind is in both lists, which leaves an empty one that `readAcquisitionPolicy` would refuse
  // as input.
  expect(narrowedPolicy({ downloadTypes: ['image'], videoQuality: 'small' }, ['document', 'video'])).toEqual({
    downloadTypes: [],
    videoQuality: 'small',
  });
  expect(narrowedPolicy(null, ['video'])).toEqual({ downloadTypes: ['video'] });
  expect(narrowedPolicy({ downloadTypes: ['image'] }, null)).toEqual({ downloadTypes: ['image'] });
});
