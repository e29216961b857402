// What a picture is by its first bytes, whatever its name says.

/** Dots stand for any byte. */
const signatures = {
  'image/png': '\x89PNG',
  'image/jpeg': '\xff\xd8\xff',
  'image/gif': 'GIF8',
  'image/webp': 'RIFF....WEBP',
} as const;
/** Whatever else browsers show. */
const more = { ...signatures, 'image/avif': '....ftypavi', 'image/bmp': 'BM' } as const;

const among =
  <Type extends string>(known: Readonly<Record<Type, string>>) =>
  (bytes: Uint8Array): Type | undefined =>
    (Object.keys(known) as Type[]).find((type) =>
      [...known[type]].every((sign, place) => sign === '.' || sign.charCodeAt(0) === bytes[place]),
    );

export const pictureType = among(signatures);
export const anyPictureType = among(more);
