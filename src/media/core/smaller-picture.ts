// A picture in a data address that has to be shorter.

export async function smallerPicture(address: string, most: number): Promise<string | undefined> {
  if (address.length <= most) return address;
  const { sharp } = await import('./decoder.ts');
  const bytes = Buffer.from(address.slice(address.indexOf(',') + 1), 'base64');
  // Seven tries at most, with sides of 640, 448, 314, 220, 154, 108 and 75 pixels. Each starts
  // from the original bytes, so the losses of earlier JPEGs don't add up.
  for (let side = 640; side > 60; side *= 0.7) {
    const picture = sharp(bytes).resize(Math.round(side), Math.round(side), {
      fit: 'inside',
      withoutEnlargement: true,
    });
    const smaller = `data:image/jpeg;base64,${(await picture.jpeg({ quality: 70 }).toBuffer()).toString('base64')}`;
    if (smaller.length <= most) return smaller;
  }
  return undefined;
}
