/*
 * Walks made-up folder trees with folderProject and checks in which list each folder and file ends
 * up. The service answers from a record of pages, and downloadFile settles by name and size
 * whether a file arrives, fails or is put off, so neither network nor disk is needed. The first
 * test mixes all these outcomes in one tree; the second runs into the limits on files, page tokens
 * and depth.
 */
import { expect, test } from 'vitest';
import type { Api } from '../../cloud/core/api.ts';
import { FileReviewError } from '../file-policy.ts';
import { type DownloadFile, folderProject } from './drive-folder.ts';

type Entry = { id: string; name: string; url: string; folder?: boolean; size?: string };
type Page = { name: string; entries: Entry[]; nextPageToken?: string };

const folderURL = (id: string) => `https://drive.google.com/drive/folders/${id}`;
const folder = (id: string, name = id): Entry => ({ id, name, url: folderURL(id), folder: true });
const file = (id: string, size = '5'): Entry => ({ id, name: id, url: `https://drive.google.com/file/d/${id}`, size });

/** A service that lists these folders, by their ids; of several pages, one after the other. */
const service =
  (folders: Record<string, Page[]>): Api =>
  async (_, options) => {
    // The first request for a folder carries no token, so it gets page 0. The id is what stands
    // between "folders/" and a "?", so a link with a query finds the same folder.
    const { url, pageToken = '0' } = JSON.parse(options!.body as string);
    const page = folders[url.split(/folders\/|\?/)[1]]?.[Number(pageToken)];
    if (!page) throw new Error('This folder is private.');
    return Response.json(page);
  };

const downloadFile: DownloadFile = async ({ name, url, size }) => {
  if (name === 'broken.mov') throw new Error('Interrupted.');
  // The limit of 100 is the stub's own. It lets a listed size of "500" stand for a large file
  // without any data.
  if (Number(size) > 100) throw new FileReviewError(name, url, size);
  return { files: [{ path: `/staged/${name}`, name }], failures: [] };
};
const walk = (folders: Record<string, Page[]>, more = {}) =>
  folderProject(folderURL('top'), { api: service(folders), dir: '/staged', downloadFile, ...more });

test('folders in folders arrive with their places, and nothing is passed over in silence', async () => {
  const top = [
    { name: 'Film', entries: [file('a.mov'), folder('day', 'Day 1')], nextPageToken: '1' },
    { name: 'Film', entries: [file('large.mov', '500'), file('font.ttf'), folder('private')] },
  ];
  // The inner folder points back to the shared one, with a query added to the link. The walk has
  // to end all the same.
  const day = [
    { name: 'Day 1', entries: [{ ...folder('top'), url: `${folderURL('top')}?usp=x` }, file('broken.mov')] },
  ];
  const found = await walk({ top, day }, { acquisitionPolicy: { downloadTypes: ['video'] } });
  const { url: source } = file('broken.mov');
  // Broad before deep: both pages of "Film" come before anything from "Day 1".
  expect(found.inventory.map(({ id, relativePath }) => [...relativePath, id].join('/'))).toEqual([
    ...['Film/a.mov', 'Film/large.mov', 'Film/font.ttf', 'Film/Day 1/broken.mov'],
  ]);
  expect(found.files).toEqual([
    { path: '/staged/a.mov', name: 'a.mov', source: file('a.mov').url, relativePath: ['Film'] },
  ]);
  expect(found.deferred).toMatchObject([{ name: 'large.mov', size: 500, relativePath: ['Film'] }]);
  expect(found.references).toMatchObject([{ name: 'font.ttf', relativePath: ['Film'] }]);
  // The private folder comes first because all folders are listed before the first file is
  // downloaded.
  expect(found.failures).toEqual([
    { source: folderURL('private'), error: 'This folder is private.' },
    { name: 'broken.mov', source, error: 'Interrupted.' },
  ]);
});

test('a share without an end is left at its limits, each of which is named', async () => {
  const many = Array.from({ length: 300 }, (_, at) => file(`${at}`));
  const { files, failures } = await walk({ top: [{ name: 'Film', entries: many }] });
  expect(files).toHaveLength(200);
  expect(failures).toHaveLength(100);
  expect(failures[0]).toMatchObject({ name: '200', error: 'File inventory limit reached; file not imported.' });

  // Page 0 names itself as the next one. It is read twice, yet its file enters the inventory once,
  // and the second sight of the token ends the folder.
  const again = [{ name: 'Film', entries: [file('a')], nextPageToken: '0' }];
  const repeated = await walk({ top: again });
  expect(repeated.failures).toMatchObject([{ error: 'Provider repeated a folder page token.' }]);
  expect(repeated.files).toHaveLength(1);

  const deep = Object.fromEntries(
    ['top', ...Array.from({ length: 40 }, (_, at) => `d${at}`)].map((id, at) => [
      id,
      [{ name: id, entries: [folder(`d${at}`)] }],
    ]),
  );
  // The path of d0 has two names, "top" and "d0", so that of d29 has 31, the first length beyond
  // the limit of 30.
  const ended = await walk(deep);
  expect(ended.failures).toEqual([
    { source: folderURL('d29'), error: 'Folder traversal limit reached; subtree not scanned.' },
  ]);
});
