// Pages of reviews, served by this computer and read with a real browser.

import { mkdtempSync, readdirSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest';
import { type Comment, type SharedSites, startSharedSites } from '../../../tests/shared-sites.ts';
import { downloadProject } from './review-project.ts';
import { readFrame, readFrameComments } from './review-video.ts';
import type { Shares } from './share-page.ts';

/**
 * All tests share this folder. Emptying it before each one lets them count exactly what their own
 * run has left.
 */
const dir = mkdtempSync(join(tmpdir(), 'quillfen-'));
const share = 'https://next.frame.io/share/';
let sites: SharedSites;
let shares: Shares;
beforeAll(async () => {
  sites = await startSharedSites();
  shares = await sites.shares();
});
beforeEach(() => {
  // Without `recursive` this removes files only, so a folder left by an earlier test makes it
  // throw.
  for (const name of readdirSync(dir)) rmSync(join(dir, name));
});
afterAll(async () => {
  await sites.stop();
  rmSync(dir, { recursive: true });
});

test('a reviewed video comes with all its comments, each at its frame', async () => {
  // Frames 10 to 21 keep two digits and stay below the 24 that a second counts.
  const comments = Array.from(
    { length: 12 },
    (_, at): Comment => ['Ana', `00:01:00:${at + 10}`, `Note ${at}\nand more`],
  );
  sites.redirect('f.io/short', `${share}s/view/stair`);
  sites.review('s/view/stair', { name: 'Stair.mp4', comments });
  // Left running: the mark for a fetch is set before `readFrame` first waits for anything, so the
  // call right after it meets the refusal.
  const reading = readFrame(shares, { url: 'https://f.io/short', dir });
  await expect(readFrame(shares, { url: 'https://f.io/short', dir })).rejects.toThrow(
    'A Frame.io fetch is already running. Please wait.',
  );
  const read = await reading;
  expect(read).toMatchObject({ name: 'Stair.mp4', fileId: 'stair' });
  // The timecode counts 24 frames a second, so its one minute is 1440 frames, while each frame
  // lasts 1001/24000 of a second. The first comment is at frame 1450, which is 60.477083 seconds.
  // Both sides are rounded to six decimals, so tiny differences in floating point don't matter.
  expect(read.comments.map(({ text, start }) => [text, Number(start.toFixed(6))])).toEqual(
    comments.map(([, , text], at) => [text, Number((((1440 + at + 10) * 1001) / 24000).toFixed(6))]),
  );
  const original = new URL('../../../tests/media/frames-23.976.mp4', import.meta.url);
  expect(readFileSync(read.path)).toEqual(readFileSync(original));
  expect(readdirSync(dir)).toHaveLength(1);
});

test('a review that isn’t what it should be ends in one sentence, and leaves nothing behind', async () => {
  const own: Comment = ['Ana', '00:00:01:00', 'Darker'];
  sites.review('s/view/untimed', { name: 'A.mp4', comments: [own, ['Ben', 'Whole clip', 'Nice']] });
  sites.review('s/view/other', { name: 'A.webm' });
  // Named like a video, this passes the check of the extension and fails on its contents, when a
  // file has already been saved that must go again.
  sites.review('s/view/page', { name: 'A.mp4', file: Buffer.from('<!doctype html>') });
  sites.folder('s', 'Film', [{ id: 'a', name: 'A.mp4' }]);
  // The host begins like Frame.io's but lies below example.com, so comparing beginnings would let
  // it through.
  sites.redirect('f.io/away', 'https://frame.io.example.com/share/s/view/a');
  const cases = [
    ['https://next.frame.io/share/s/view/untimed', 'An untimed or unsupported comment was found'],
    ['https://next.frame.io/share/s/view/other', 'Use an MP4/MOV video up to 512 MB.'],
    ['https://next.frame.io/share/s/view/page', 'Invalid MP4 metadata.'],
    ['https://next.frame.io/share/s', 'Open a shared link to one video, not a folder.'],
    ['https://f.io/away', 'This link to f.io leads to another site.'],
    ['https://frame.io.example.com/share/s', 'Use a Frame.io V4 shared review link.'],
  ] as const;
  // One after another, since two fetches can't run at once. A case that kept the mark would make
  // the next one fail with the wrong sentence.
  for (const [url, sentence] of cases) {
    await expect(readFrame(shares, { url, dir }), url).rejects.toThrow(sentence);
    expect(readdirSync(dir), url).toEqual([]);
  }
  // The refusals alone would not tell whether the foreign address had been called first.
  expect(sites.requests.filter((request) => request.includes('example.com'))).toEqual([]);
});

test('a project arrives with its folders, in the copies that were wished for', async () => {
  sites.folder('p', 'Film', [
    { id: 'day', name: 'Day 1', folder: true },
    { id: 'stair', name: 'Stair.mov' },
  ]);
  sites.folder('p/day', 'Day 1', [
    { id: 'bowl', name: 'Bowl.pdf' },
    { id: 'film', name: 'Film.mov' },
    { id: 'short', name: 'Missing', folder: true },
  ]);
  // The 5 is the number of rows that the folder claims, against the one that it has.
  sites.folder('p/short', 'Missing', [{ id: 'x', name: 'X.mov' }], 5);
  const original = { label: 'Original', text: '1920 x 1080 5 GB', file: 'Stair.mov' };
  // Both copies are small enough, so the height decides: the 720 one is expected below.
  const proxies = [1080, 720].map((height) => ({ label: `Proxy ${height}`, text: `${height} 2 MB` }));
  sites.review('p/view/stair', { name: 'Stair.mov', menu: [original, ...proxies] });
  sites.review('p/view/bowl', { name: 'Bowl.pdf', menu: [{ label: 'Original', text: '1 KB', file: 'Bowl.pdf' }] });
  sites.review('p/view/film', { name: 'Film.mov', menu: [original] });
  const stages: string[] = [];
  const progress = ({ stage }: { stage: string }) => stages.push(stage);
  const { files, failures, deferred, inventory } = await downloadProject(shares, { url: `${share}p`, dir, progress });
  expect(files.map(({ name, copyKind, relativePath }) => [...relativePath, name, copyKind].join('/'))).toEqual([
    ...['Film/Stair_review_720p.mp4/review', 'Film/Day 1/Bowl.pdf/original'],
  ]);
  // "5 GB" is read in decimal units, hence 5e9. Film.mov offers no proxy, so it is put off instead
  // of downloaded.
  expect(deferred).toMatchObject([{ name: 'Film.mov', size: 5e9, relativePath: ['Film', 'Day 1'] }]);
  expect(failures).toEqual([{ source: `${share}p/short`, error: 'Frame.io list is incomplete: 1 of 5 rows found.' }]);
  // Stair, Bowl and Film are counted; X.mov, in the incomplete folder, is not.
  expect(inventory).toHaveLength(3);
  expect(readdirSync(dir)).toHaveLength(2);
  expect(stages).toContain('Frame.io: 3 folders checked · 3 files found');
});

test('a link to one file of a project brings that file, unless it is cut off', async () => {
  const menu = [{ label: 'Original', text: '1 KB', file: 'Bowl.pdf' }];
  sites.review('p/view/bowl', { name: 'Bowl.pdf', menu });
  const load = () => downloadProject(shares, { url: `${share}p/view/bowl`, dir });
  expect(await load()).toMatchObject({ files: [{ name: 'Bowl.pdf', relativePath: [] }], failures: [] });

  // Promises 1000 bytes, sends five and breaks the connection after 200 ms, so the body begins
  // well but never becomes whole.
  sites.answer('files.frame.example/p/view/bowl/Bowl.pdf', (_, response) => {
    response.writeHead(200, { 'Content-Length': 1000, 'Content-Disposition': 'attachment; filename="Bowl.pdf"' });
    response.write('%PDF-');
    setTimeout(() => response.destroy(), 200);
  });
  const { files, failures } = await load();
  expect([files, failures]).toMatchObject([[], [{ error: 'Frame.io original download was interrupted.' }]]);
  // This one file is from the first load; the broken download adds none.
  expect(readdirSync(dir)).toHaveLength(1);
});

test('comments alone are read without a download', async () => {
  sites.review('s/view/stair', { name: 'Stair.mp4', comments: [['Ana', '00:00:01:00', 'Darker']] });
  // No video is there to give a frame rate, so the comment keeps its timecode and has no `start`.
  expect(await readFrameComments(shares, { url: `${share}s/view/stair`, dir })).toEqual({
    fileId: 'stair',
    comments: [{ id: 'c0', author: 'Ana', text: 'Darker', timecode: '00:00:01:00' }],
  });
  expect(readdirSync(dir)).toEqual([]);
});
