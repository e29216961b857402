// Parts of pictures that are too large to be shown as a whole. Most files are read row by row, as far down as the part
// goes, which takes about a second for 250 megapixels and hardly any memory.

import type { Rect } from '../../model/scene.ts';

/**
 * For each way to hold a camera (1 to 8): whether the stored picture counts from the right, from below, how many degrees
 * it has to be turned to the right, and whether it is mirrored after that.
 */
const orientations = [
  [false, false, 0, false],
  [true, false, 0, true],
  [true, true, 180, false],
  [false, true, 180, true],
  [false, false, 270, true],
  [true, false, 90, false],
  [true, true, 90, true],
  [false, true, 270, false],
] as const;

/**
 * A part of a picture as a PNG, with a longer side of at most `fit` pixels. It is given in the pixels of the upright
 * picture, but cut before it is turned: to turn all of it would take the memory that this is to save.
 */
export async function cutOut(path: string, { x, y, w, h }: Rect, fit: number): Promise<Uint8Array> {
  const { sharp, inTurn, anySize } = await import('./decoder.ts');
  const picture = sharp(path, anySize);
  const known = await picture.metadata();
  const { autoOrient, orientation = 1, space } = known;
  const [isFromRight, isFromBelow, degrees, isMirrored] = orientations[orientation - 1] ?? orientations[0];
  const across = isFromRight ? autoOrient.width - x - w : x;
  const down = isFromBelow ? autoOrient.height - y - h : y;
  picture
    .extract(
      orientation > 4
        ? { left: down, top: across, width: h, height: w }
        : { left: across, top: down, width: w, height: h },
    )
    .resize({ width: fit, height: fit, fit: 'inside', withoutEnlargement: true })
    .rotate(degrees)
    .flop(isMirrored);
  if (space !== 'cmyk') picture.keepIccProfile();
  return inTurn(known, () => picture.png({ compressionLevel: 1 }).toBuffer());
}

/**
 * A copy that parts can be cut out of, to be kept: some files would have to be read as a whole for each part, which takes
 * ten seconds and a gigabyte. Nothing for all others.
 */
export async function copyToCut(path: string) {
  const { sharp, isHeavy, anySize } = await import('./decoder.ts');
  const picture = sharp(path, anySize).keepMetadata();
  const known = await picture.metadata();
  if (!isHeavy(known)) return undefined;
  const copy = known.hasAlpha
    ? picture.png({ compressionLevel: 1 })
    : picture.jpeg({ quality: 95, chromaSubsampling: '4:4:4', optimiseCoding: false });
  return { known, copy, extension: known.hasAlpha ? 'png' : 'jpg' };
}
