import { readFile } from 'node:fs/promises';
import { sharp } from './decoder.ts';

/** The picture as a PNG, upright whatever way the camera was held. Fails with `refusal` if it can't be read. */
export async function pngOf(picture: string | Buffer, refusal: string): Promise<Buffer> {
  try {
    // Given its path, a drawing could show other files that lie beside it.
    const bytes = typeof picture === 'string' ? await readFile(picture) : picture;
    return await sharp(bytes).autoOrient().png().toBuffer();
  } catch (cause) {
    throw new Error(refusal, { cause });
  }
}
