// How large a picture is, from the head of its file: pages would have to decode it.

import type { Size } from '../../model/scene.ts';

/** Those that browsers show as large as their files say. Drawings have no size of their own. */
const formats: readonly (string | undefined)[] = ['jpeg', 'png', 'webp', 'gif'];

/** As it is shown, upright. None if that is for a browser to say, or the file can't be read. */
export async function pictureSize(path: string): Promise<Size | undefined> {
  try {
    const { sharp } = await import('./decoder.ts');
    const { format, autoOrient } = await sharp(path).metadata();
    return formats.includes(format) ? { w: autoOrient.width, h: autoOrient.height } : undefined;
  } catch {
    return undefined;
  }
}
