// Makes a frame of a video into a picture that is small enough to be saved with its item: first in lower quality, then
// in smaller sizes. In a thread of its own, since each try takes longer than a frame of the page.

import { limits } from '../../model/scene.ts';
import { dataUrl } from '../../page/data-url.ts';

export type StillRequest = { readonly frame: VideoFrame; readonly width: number; readonly height: number };

addEventListener('message', async ({ data, ports: [answer] }: MessageEvent<StillRequest>) => {
  const still = await encode(data).catch(() => undefined);
  data.frame.close();
  answer!.postMessage(still);
});

async function encode({ frame, width, height }: StillRequest): Promise<string | undefined> {
  const picture = await copied(frame);
  for (let size = 0, scale = 1; size < 5; size++, scale *= 0.75) {
    const canvas = new OffscreenCanvas(Math.max(1, Math.round(width * scale)), Math.max(1, Math.round(height * scale)));
    const context = canvas.getContext('2d')!;
    context.imageSmoothingQuality = 'high';
    context.drawImage(picture, 0, 0, canvas.width, canvas.height);
    for (const quality of [0.9, 0.8, 0.7, 0.6]) {
      const still = await dataUrl(await canvas.convertToBlob({ type: 'image/jpeg', quality }));
      if (still.length <= limits.thumbnail) return still;
    }
  }
  return undefined;
}

/** The browser keeps the pixels of each frame that is drawn: a hundred megabytes for thirty videos. Of a copy, none. */
async function copied(frame: VideoFrame & { rotation?: number }): Promise<VideoFrame | ImageBitmap> {
  const { visibleRect, rotation } = frame;
  // A copy of a video that was filmed upright would lie on its side.
  if (!visibleRect || rotation) return frame;
  const { width, height } = visibleRect;
  const pixels = new Uint8ClampedArray(width * height * 4);
  await frame.copyTo(pixels, { format: 'RGBA' });
  return createImageBitmap(new ImageData(pixels, width, height));
}
