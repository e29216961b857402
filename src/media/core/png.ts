import sharp from 'sharp';

/** The picture as a PNG, upright whatever way the camera was held. Fails with `refusal` if it can't be read. */
export async function pngOf(picture: string | Buffer, refusal: string): Promise<Buffer> {
  try {
    return await sharp(picture).autoOrient().png().toBuffer();
  } catch (cause) {
    throw new Error(refusal, { cause });
  }
}
