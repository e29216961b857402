// Pictures for reports: whatever the user has, as a PNG of bounded size.

const longestSide = 1600;
const largest = 2 * 1024 * 1024;

export async function screenshotOf(bytes: Uint8Array): Promise<string> {
  const { sharp } = await import('../../media/core/decoder.ts');
  const png = await sharp(bytes)
    .rotate()
    .resize({ width: longestSide, height: longestSide, fit: 'inside', withoutEnlargement: true })
    .png()
    .toBuffer()
    .catch((cause) => {
      throw new Error('Choose an image for your screenshot.', { cause });
    });
  if (png.length > largest) throw new Error('Screenshot is too large. Choose a smaller image.');
  return `data:image/png;base64,${png.toString('base64')}`;
}
