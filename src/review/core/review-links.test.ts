import { existsSync, mkdirSync, mkdtempSync, readdirSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { asPage } from '../../../tests/as-page.ts';
import { startTestService, type TestMember, type TestService } from '../../../tests/service.ts';
import type { AssetRecord } from '../../media/core/assets.ts';
import { fileStore, userSecrets } from '../../platform/secrets.ts';
import type { PublishedReview, PublishProgress } from '../published.ts';
import { reviewActions } from './review-links.ts';

let service: TestService;
let mara: TestMember;
let profile: string;
let copied: string;
let opened: string[];
let told: PublishProgress[];
let canShare: boolean;
beforeEach(async () => {
  service = await startTestService();
  mara = service.member('Mara');
  profile = mkdtempSync(join(tmpdir(), 'quillfen-links-'));
  [copied, opened, told, canShare] = ['', [], [], true];
});
afterEach(async () => {
  await service.stop();
  rmSync(profile, { recursive: true });
});

/**
 * Another key name gives secrets that can't read what the first ones wrote, though both share the
 * one file of links in the profile.
 */
function start(key = 'key') {
  const store = userSecrets(fileStore(join(profile, key)));
  return asPage(
    reviewActions({
      api: mara,
      profile,
      secrets: store,
      clipboard: { write: async (formats) => void (copied = String(formats.get('text/plain'))) },
      openLink: async (address) => void opened.push(address),
      origin: async () => service.origin,
      // An asset exists just when a file of its name lies in the media folder, so an unknown id
      // gives undefined as a missing asset would.
      findAsset: async (id): Promise<AssetRecord | undefined> => {
        const path = join(profile, 'media', String(id));
        return existsSync(path) ? { id: String(id), path, name: String(id), type: 'image' } : undefined;
      },
      stillOf: async () => null,
      // Read at each call, so a test can take the right away after the actions have been built.
      canShare: () => canShare,
      progress: (progress) => void told.push(progress),
    }),
  );
}

/**
 * Writes a real file, because publishing measures its size on disk and uploads it from there.
 */
const picture = (name: string, size = 3) => {
  mkdirSync(join(profile, 'media'), { recursive: true });
  writeFileSync(join(profile, 'media', name), 'x'.repeat(size));
  return { id: name, name, type: 'image', assetId: name, groupId: null };
};
const note = { id: 'n', name: 'Note', type: 'note', text: 'n'.repeat(12_000), groupId: null };
const request = (items: object[]) => ({ title: 'Cut', items, requestId: 'r', groupIds: ['g'] });
const list = async (reviews: ReturnType<typeof start>) => (await reviews('list')) as PublishedReview[];

test('publishes files and notes, tells truly how far it is, and copies the link', async () => {
  const reviews = start();
  const items = [picture('a.png', 9_000_000), note, picture('b.png')];
  const review = (await reviews('publish', request(items))) as PublishedReview;
  expect(review).toMatchObject({
    status: 'published',
    url: copied,
    sourceIds: ['a.png', 'n', 'b.png'],
    groupIds: ['g'],
  });
  const [first, ...rest] = told;
  // The Set folds the many 'uploading' reports into one and keeps the order in which the phases
  // first appeared.
  expect([first?.phase, ...new Set(rest.map(({ phase }) => phase))]).toEqual([
    'preparing',
    'uploading',
    'publishing',
    'complete',
  ]);
  const loaded = rest.map((progress) => progress.loaded);
  // Compared with a sorted copy of itself: the count may stand still but must not go back, neither
  // between files nor between phases.
  expect(loaded).toEqual([...loaded].sort((a, b) => a - b));
  expect(loaded.length).toBeGreaterThan(4);
  // 9,000,000 bytes and 3 bytes; the note between them is sent with the review itself and counts
  // as 0.
  expect(told.at(-1)).toMatchObject({ loaded: 9_000_003, total: 9_000_003 });

  // Also after a restart.
  const [listed] = await list(start());
  expect(listed).toMatchObject({ id: review.id, url: copied, groupIds: ['g'] });
  await start()('open', { id: review.id });
  expect(opened).toEqual([copied]);
  await start()('revoke', { id: review.id });
  // The service still lists a revoked review, but its record here is gone, and with it the
  // address.
  expect((await list(start()))[0]).toMatchObject({ status: 'revoked', url: null });
});

test('refuses before anything has been created', async () => {
  const reviews = start();
  // One too few, one too many, a file that exists but has the wrong extension, and an asset that
  // isn't found. The last two end in the same sentence.
  const cases: [object[], string][] = [
    [[], 'Select 1–500 assets for review.'],
    [Array.from({ length: 501 }, () => note), 'Select 1–500 assets for review.'],
    [[picture('film.mov')], 'Use PNG/JPG/GIF'],
    [[{ ...picture('a.png'), assetId: 'missing' }], 'Use PNG/JPG/GIF'],
  ];
  for (const [items, sentence] of cases) await expect(reviews('publish', request(items))).rejects.toThrow(sentence);
  canShare = false;
  await expect(reviews('publish', request([note]))).rejects.toThrow('This board is view-only.');
  // One character short of the 36 that an id has.
  await expect(reviews('copy', { id: 'x'.repeat(35) })).rejects.toThrow('Choose a review link.');
  // Each refusal came before the first call to the service, so there is nothing to clean up there.
  expect(await service.requests()).toEqual([]);
});

test('an upload that fails leaves no link behind', async () => {
  // Creating the review still succeeds; only the upload after it is refused. So there is something
  // that has to be revoked.
  await service.diagnose('rules', {
    method: 'POST',
    path: '/api/media-uploads',
    count: 1,
    effect: { status: 503, error: 'Full.' },
  });
  await expect(start()('publish', request([picture('a.png')]))).rejects.toThrow();
  expect(await list(start())).toEqual([]);
  expect((await service.requests()).some(({ path }) => path.endsWith('/revoke'))).toBe(true);
});

test('links that can’t be read now are kept for when they can', async () => {
  const first = (await start()('publish', request([note]))) as PublishedReview;
  // Publishing with the other key has to write the records, finds them unreadable, and moves the
  // old file aside before it starts a new one.
  await start('another key')('publish', request([note]));
  const [aside] = readdirSync(profile).filter((name) => name.endsWith('.unreadable'));
  expect(aside).toMatch(/^review-links\.enc\./);
  // The new file knows only the second link, so the first one's id has no address here.
  await expect(start('another key')('copy', { id: first.id })).rejects.toThrow('Link not stored on this computer.');
});
