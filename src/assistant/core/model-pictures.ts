// Pictures as models can use them. What is larger they scale down themselves, and each later request carries it again.

/** In pixels. */
const longestSide = 2048;
/** In bytes. */
const light = 1_000_000;

/** Of a data URL. What can't be read goes as it is: the model may know it. */
export async function pictureForModel(url: string): Promise<string> {
  const [, type, data] = /^data:([^;,]+);base64,(.*)$/s.exec(url) ?? [];
  if (!type || !data) return url;
  const small = await scaled(Buffer.from(data, 'base64')).catch(() => undefined);
  return small ? `data:${small.type};base64,${small.bytes.toString('base64')}` : url;
}

/** Nothing where the picture is small enough. */
async function scaled(bytes: Buffer): Promise<{ type: string; bytes: Buffer } | undefined> {
  const { sharp, inTurn, anySize } = await import('../../media/core/decoder.ts');
  const picture = sharp(bytes, anySize);
  const known = await picture.metadata();
  if (Math.max(known.width, known.height) <= longestSide && bytes.length <= light) return undefined;
  const size = { width: longestSide, height: longestSide, fit: 'inside', withoutEnlargement: true } as const;
  const small = picture.rotate().resize(size);
  const [type, encoded] = known.hasAlpha
    ? (['image/webp', small.webp({ quality: 85 })] as const)
    : (['image/jpeg', small.jpeg({ quality: 85 })] as const);
  return { type, bytes: await inTurn(known, () => encoded.toBuffer()) };
}

/** The board's window as a model gets it, which is a PNG. */
export async function captureForModel(png: Uint8Array): Promise<Uint8Array> {
  const { sharp, anySize } = await import('../../media/core/decoder.ts');
  const picture = sharp(png, anySize);
  const { width, height } = await picture.metadata();
  if (Math.max(width, height) <= longestSide) return png;
  return picture.resize({ width: longestSide, height: longestSide, fit: 'inside' }).png().toBuffer();
}
