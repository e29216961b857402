// The picture of a screen or window that the user has chosen to share, as a video track. The core takes the pictures;
// here each becomes a frame, with the pointer drawn on it.

import type { SharedPicture } from '../../bridge/shared-picture.ts';

/** In milliseconds. */
const betweenPictures = 100;

type Generator = MediaStreamTrack & { readonly writable: WritableStream<VideoFrame> };
declare const MediaStreamTrackGenerator: new (options: { kind: 'video' }) => Generator;

export type Look = {
  /** The next picture, or nothing when it stays as it is. Fails when there is nothing to see any more. */
  next(): Promise<SharedPicture | undefined>;
  /** Of the track, for whatever reason. */
  ended(): void;
};

export async function screenTrack({ next, ended }: Look): Promise<MediaStreamTrack> {
  const track = new MediaStreamTrackGenerator({ kind: 'video' });
  track.contentHint = 'detail';
  const writer = track.writable.getWriter();
  const canvas = new OffscreenCanvas(1, 1);
  const context = canvas.getContext('2d', { alpha: false })!;

  async function draw({ jpeg, pointer }: SharedPicture): Promise<void> {
    const bytes = Uint8Array.from(atob(jpeg), (sign) => sign.charCodeAt(0));
    const picture = await createImageBitmap(new Blob([bytes], { type: 'image/jpeg' }));
    // Videos have an even number of points each way.
    const [width, height] = [picture.width & ~1, picture.height & ~1];
    if (canvas.width !== width || canvas.height !== height) Object.assign(canvas, { width, height });
    context.drawImage(picture, 0, 0);
    picture.close();
    if (pointer) drawPointer(context, pointer.x * width, pointer.y * height);
  }

  const show = async (): Promise<void> => {
    const frame = new VideoFrame(canvas, { timestamp: performance.now() * 1000 });
    await writer.write(frame);
  };

  await draw(await first(next));
  await show();
  const follow = async (): Promise<void> => {
    while (track.readyState === 'live') {
      const began = performance.now();
      const picture = await next();
      if (picture) await draw(picture);
      // Also when nothing has changed: whoever has just come must see it, too.
      await show();
      await new Promise((resolve) => setTimeout(resolve, betweenPictures - (performance.now() - began)));
    }
  };
  void follow()
    .catch(() => {})
    .finally(() => {
      track.stop();
      ended();
    });
  return track;
}

async function first(next: Look['next']): Promise<SharedPicture> {
  for (let tries = 0; tries < 5; tries++) {
    const picture = await next();
    if (picture) return picture;
  }
  throw new Error('This window shows nothing at the moment. Choose another one.');
}

const arrow = new Path2D('M0 0V17L4 13L6.6 19L9.3 17.8L6.7 12H12Z');

function drawPointer(context: OffscreenCanvasRenderingContext2D, x: number, y: number): void {
  context.setTransform(1.2, 0, 0, 1.2, x, y);
  context.fillStyle = '#14161b';
  context.strokeStyle = '#fff';
  context.lineWidth = 1.5;
  context.fill(arrow);
  context.stroke(arrow);
  context.resetTransform();
}
