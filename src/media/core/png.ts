import { readFile } from 'node:fs/promises';

/** A drawing may never come to an end. */
const longest = 30;

/**
 * The picture as a PNG, upright whatever way the camera was held, and at most `fit` pixels wide and high. Fails with
 * `refusal` if it can't be read.
 */
export async function pngOf(picture: string | Buffer, refusal: string, fit?: number): Promise<Buffer> {
  try {
    // Given its path, a drawing could show other files that lie beside it.
    const bytes = typeof picture === 'string' ? await readFile(picture) : picture;
    const { sharp, inTurn, anySize } = await import('./decoder.ts');
    const upright = sharp(bytes, fit ? anySize : {})
      .timeout({ seconds: longest })
      .autoOrient();
    if (fit) upright.resize({ width: fit, height: fit, fit: 'inside', withoutEnlargement: true });
    return await inTurn(await upright.metadata(), () => upright.png().toBuffer());
  } catch (cause) {
    throw new Error(refusal, { cause });
  }
}
