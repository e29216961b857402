// A review link of a test service, published without the application:
//
//   const { url } = await publishReview(mara, [{ path: 'tests/media/frames-25.mp4', type: 'video', folder: 'Film' }, 'A note']);

import { stat } from 'node:fs/promises';
import { basename, extname } from 'node:path';
import { ask } from '../src/cloud/core/ask.ts';
import { uploadFile } from '../src/cloud/core/upload-file.ts';
import { mimeType } from '../src/media/media-types.ts';
import type { ReviewType, SnapshotItem } from '../src/review/published.ts';
import { reviewRoutes } from '../src/review/routes.ts';
import type { TestMember } from './service.ts';

/**
 * Makes a review out of files and plain strings, sends the files' bytes and publishes it. The
 * review is created first, because its id is the target of every upload, and it is published only
 * after the last upload has ended. A string becomes a note that travels whole in the create call,
 * so it has nothing to upload.
 */
type File = { path: string; type: ReviewType; folder?: string; still?: string };

export async function publishReview(
  member: TestMember,
  files: readonly (File | string)[],
  title = 'Salt & Clay film, second cut',
): Promise<{ id: string; url: string }> {
  // The set drops repeats, so two files in 'Film' give one folder. A file without a folder adds
  // nothing here and lies at the top.
  const folders = [...new Set(files.flatMap((file) => (typeof file === 'string' ? [] : (file.folder ?? []))))];
  const items = await Promise.all(
    files.map(async (file, at): Promise<SnapshotItem> => {
      const known = { sourceId: `item${at}`, folderId: null };
      if (typeof file === 'string')
        return { ...known, name: file.slice(0, 20), type: 'note', mime: 'text/plain', size: 0, note: file };
      const { path, type, folder = null, still } = file;
      const { size } = await stat(path);
      const mime = mimeType(extname(path));
      return { ...known, name: basename(path), type, mime, size, folderId: folder, ...(still && { still }) };
    }),
  );
  const body = { title, items, folders: folders.map((name) => ({ id: name, name, parentId: null })) };
  const { id } = (await ask(member, reviewRoutes.createReview, { body })).review;
  // The index counts the notes too, since it is the place in `items`: after one note, a video is
  // uploaded as index 1.
  for (const [index, file] of files.entries())
    if (typeof file !== 'string') await uploadFile(member, file.path, { kind: 'review', target: id, index });
  return { id, url: (await ask(member, reviewRoutes.publish, { review: id })).url };
}
