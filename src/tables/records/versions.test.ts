/*
 * Follows one record through withVersion twice: first with a new medium, then with the same one
 * again.
 */
import { expect, test } from 'vitest';
import type { Row } from '../table.ts';
import { withVersion } from './versions.ts';

test('a new medium is the next version, and what the source said before stays with the one that it was about', () => {
  const shared = { provider: 'dropbox', url: 'https://www.dropbox.com/s/1/bowl.mov' } as const;
  const first = { itemId: 'a', assetId: 'file-a', name: 'bowl.mov', number: 1, createdAt: 1 };
  const row: Row = { id: 'r', values: { media: shared }, versions: [first] };
  const medium = { itemId: 'b', assetId: 'file-b', name: 'bowl-2.mov' };
  const source = { provider: 'quillfen', ...medium } as const;
  const changed = withVersion(row, medium, 'media', 2);
  expect(changed).toEqual({
    values: { media: source },
    versions: [
      { ...first, source: shared },
      { ...medium, number: 2, createdAt: 2, source },
    ],
  });
  // The itemId is that of the latest version, so nothing is appended and number 3 is never given.
  // That version already has a source, so the time 3 leaves no trace either.
  expect(withVersion({ ...row, ...changed }, medium, 'media', 3)).toEqual(changed);
});
