// What a picture is by its first bytes, whatever its name says.

/** Dots stand for any byte. */
const signatures = {
  'image/png': '\x89PNG',
  'image/jpeg': '\xff\xd8\xff',
  'image/gif': 'GIF8',
  'image/webp': 'RIFF....WEBP',
} as const;

export type PictureType = keyof typeof signatures;

export function pictureType(bytes: Uint8Array): PictureType | undefined {
  const types = Object.keys(signatures) as PictureType[];
  return types.find((type) =>
    [...signatures[type]].every((sign, place) => sign === '.' || sign.charCodeAt(0) === bytes[place]),
  );
}
