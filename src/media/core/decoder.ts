// The decoder for pictures from anywhere. It knows many more formats than a board takes, and each is a way in for a
// file that was made to do harm. Import it where a picture is read: loading it takes longer than all else in the core.

import pLimit from 'p-limit';
import sharp, { type Metadata } from 'sharp';

// Drawings need no stills: they are as sharp as the zoom wants them. From their files they aren't even measured, which may
// take this process many seconds.
const formats = ['Png', 'Jpeg', 'Nsgif', 'Webp', 'Heif', 'SvgBuffer'];

sharp.block({ operation: ['VipsForeignLoad'] });
sharp.unblock({ operation: formats.map((format) => `VipsForeignLoad${format}`) });

// Many are read side by side, each by one thread.
sharp.concurrency(1);

// It would keep the last hundred open, some of which take a gigabyte each.
sharp.cache(false);

export { sharp };

/** In bytes. A picture that takes more while it is read has to wait until no other such one is. */
const heavy = 128 * 1024 * 1024;
const alone = pLimit(1);
/** In bytes. What would take more isn't read. */
const most = 2 * 1024 ** 3;

/** For pictures of any size that are only scaled or cut: most pass through row by row. It takes ten seconds at most. */
export const anySize = { sequentialRead: true, limitInputPixels: 2 ** 30 } as const;

type Known = Pick<Metadata, 'width' | 'height'> & Partial<Metadata>;

/** Does the work on a picture's pixels when there is memory for it: for most at once, or in a lane of the caller's. */
export function inTurn<T>(
  picture: Known,
  work: () => Promise<T>,
  usual: (work: () => Promise<T>) => Promise<T> = (work) => work(),
): Promise<T> {
  const memory = memoryOf(picture);
  if (memory > most) return Promise.reject(new Error('This picture is too large.'));
  return (memory > heavy ? alone : usual)(work);
}

/** Has it to be read as a whole, even for a small part? */
export const isHeavy = (picture: Known): boolean => memoryOf(picture) > heavy;

/** What a picture takes in memory as a whole, in bytes. Most are read row by row, and take almost nothing. */
function memoryOf({ format, width, height, isProgressive, chromaSubsampling }: Known): number {
  if (isProgressive && format === 'jpeg') return width * height * (chromaSubsampling === '4:4:4' ? 6 : 3);
  return isProgressive || (format !== 'jpeg' && format !== 'png') ? width * height * 4 : 0;
}
