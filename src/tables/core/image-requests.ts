// Images in tables, on their way between the page and the online service. None of them is kept on this computer.

import { readFile, stat } from 'node:fs/promises';
import { basename } from 'node:path';
import type { Api } from '../../cloud/core/api.ts';
import { ask, askBytes } from '../../cloud/core/ask.ts';
import { onDrivesOf } from '../../core/drives.ts';
import { pngOf } from '../../media/core/png.ts';
import { mostPixels, pixelsOf } from '../../media/resource-policy.ts';
import { pictureSides } from '../../model/picture-sides.ts';
import { isText } from '../../model/reading.ts';
import type { Dialogs } from '../../platform/host.ts';
import type { TeamRequests } from '../changes/requests.ts';
import { tableImageRoutes } from '../routes.ts';
import { imageBytes } from '../validation/sizes.ts';

type Upload = Parameters<TeamRequests['tables-photo-upload']>[0];
type Read = Parameters<TeamRequests['tables-photo-read']>[0];

/** In pixels of the longer side. The second is for pictures that would take the page gigabytes as they are. */
const [thumbnail, largeView] = [512, 2048];

export function tableImages(api: Api, dialogs: Dialogs) {
  return {
    // Answers null only when the user closes the dialog without a choice; all other obstacles
    // throw.
    async upload(board: string, sent: Upload): Promise<{ id: string } | null> {
      const place = placeOf(board, sent);
      const { columnId } = sent;
      // Only an image of a record belongs to a field. This check is what allows columnId! in the
      // request below.
      if (!('section' in place) && !isId(columnId)) throw new Error('Choose an image field.');
      const image = sent.bytes === undefined ? await chosen(dialogs, 'section' in place) : decoded(sent);
      if (!image) return null;
      // Measured again although both sources check the size: decoded limits the letters, which can
      // still hold up to two bytes too many.
      if (image.bytes.length === 0 || image.bytes.length > imageBytes) throw tooLarge();
      // A header can't hold a name such as 'Küste 🏖' as it is. encodeURIComponent throws on half a
      // surrogate pair, so decoded has to repair a name that it cuts.
      const headers = { 'X-File-Name': encodeURIComponent(image.name) };
      const body = image.bytes;
      return 'section' in place
        ? ask(api, tableImageRoutes.addToSection, { ...place, query: { uploadOnly: '1' }, body }, { headers })
        : ask(api, tableImageRoutes.add, { ...place, query: { uploadOnly: '1', field: columnId! }, body }, { headers });
    },

    async read(board: string, sent: Read): Promise<{ url: string }> {
      const place = placeOf(board, sent);
      if (!isId(sent.photoId)) throw new Error('Choose an uploaded image.');
      const answer = await ('section' in place
        ? askBytes(api, tableImageRoutes.sectionImage, { ...place, image: sent.photoId })
        : askBytes(api, tableImageRoutes.image, { ...place, image: sent.photoId }));
      const bytes = Buffer.from(await answer.arrayBuffer());
      if (bytes.length > imageBytes) throw new Error('Image exceeds the preview limit.');
      const isFull = sent.full === true;
      // Bytes go out unchanged, with the type that the service gave, only if the full image was
      // asked for and has few enough pixels. Otherwise the page gets a PNG made to fit 2048 or
      // 512.
      if (isFull && pixelsOf(pictureSides(bytes)) <= mostPixels)
        return { url: dataAddress(answer.headers.get('content-type') ?? '', bytes) };
      const fit = isFull ? largeView : thumbnail;
      return { url: dataAddress('image/png', await pngOf(bytes, 'This image could not be previewed.', fit)) };
    },
  };
}

const dataAddress = (type: string, bytes: Buffer): string => `data:${type};base64,${bytes.toString('base64')}`;

/**
 * Letters, digits, underscores and hyphens only, so that an id such as 'a/b' or '../me' never gets
 * into a route.
 */
const isId = (value: unknown): value is string => isText(value) && /^[\w-]{1,100}$/.test(value);

type Place = { board: string; table: string } & ({ record: string } | { section: string });

/**
 * The section wins if both are given. Callers tell the two apart by 'section' in place, so a
 * record's place must not have that key at all, not even as undefined.
 */
function placeOf(board: string, { tableId: table, recordId: record, sectionId: section }: Upload | Read): Place {
  if (isId(table) && isId(section)) return { board, table, section };
  if (isId(table) && isId(record)) return { board, table, record };
  throw new Error(`Choose the current table and ${section === undefined ? 'record' : 'section'}.`);
}

const tooLarge = () => new Error('Use images up to 10 MiB.');

type Image = { name: string; bytes: Buffer };

function decoded({ bytes, name }: Upload): Image {
  // Base64 takes four letters for three bytes, rounded up to a whole group: a limit of 10 bytes
  // would allow 16 letters, which can hold 12 bytes.
  const longest = Math.ceil(imageBytes / 3) * 4;
  if (!isText(bytes, longest) || !/^[A-Za-z0-9+/]*={0,2}$/.test(bytes)) throw tooLarge();
  return {
    // Half a letter at the end could not be encoded.
    name: isText(name) ? Buffer.from(name.slice(0, 200)).toString() : 'Image',
    bytes: Buffer.from(bytes, 'base64'),
  };
}

/**
 * Gives undefined when nothing was chosen, which upload passes on as null.
 */
async function chosen(dialogs: Dialogs, isForSection: boolean): Promise<Image | undefined> {
  const title = isForSection ? 'Add section image' : 'Add image';
  const filters = [{ name: 'Images', extensions: ['png', 'jpg', 'jpeg', 'webp', 'gif'] }];
  const [path] = (await dialogs.open({ title, filters })) ?? [];
  if (path === undefined) return undefined;
  return onDrivesOf([path], async () => {
    // The size is asked first, so that a huge file is refused without being read into memory.
    if ((await stat(path)).size > imageBytes) throw tooLarge();
    return { name: basename(path), bytes: await readFile(path) };
  });
}
