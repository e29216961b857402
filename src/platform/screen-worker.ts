// The thread that looks at one screen while it is shared: each "next" is answered by a picture that differs from the
// last one, or by nothing when there has been none for a while.

import { setTimeout as wait } from 'node:timers/promises';
import { parentPort, workerData } from 'node:worker_threads';
import sharp, { type Sharp } from 'sharp';
import type { SharedPicture } from '../bridge/shared-picture.ts';
import type { Display } from './host.ts';
import { areaOf, macCamera } from './screen.ts';
import { X11 } from './x11.ts';

export type ScreenJob = {
  /** A screen, or the window of another program. */
  what: { display: Display; index: number } | { window: number };
  /** Of a picture. */
  widest: number;
  /** In milliseconds. */
  patience: number;
};

/** In milliseconds, while nothing changes. */
const pause = 100;

type Seen = { bytes: Buffer; picture: () => Sharp; pointer?: { x: number; y: number } };

async function eye({ what }: ScreenJob): Promise<() => Promise<Seen>> {
  if ('window' in what) {
    const x11 = await X11.connect();
    return async () => {
      const { colours: bytes, width, height, pointer } = await x11!.see(what.window);
      return seen(bytes, width, height, pointer);
    };
  }
  const { display, index } = what;
  if (process.platform === 'darwin') {
    const camera = macCamera();
    return async () => {
      const bytes = await camera(display, index);
      return { bytes, picture: () => sharp(bytes) };
    };
  }
  const desktop = process.platform === 'win32' ? new (await import('./windows.ts')).Windows() : await X11.connect();
  if (!desktop) throw new Error('This computer lets no program take a picture of its screen.');
  const [left, top, width, height] = areaOf(desktop, display, index);
  return async () => {
    const [bytes, { x, y }] = await Promise.all([desktop.picture(left, top, width, height), desktop.pointer()]);
    return seen(bytes, width, height, [x - left, y - top]);
  };
}

function seen(bytes: Buffer, width: number, height: number, [x, y]: [x: number, y: number]): Seen {
  const pointer = { x: x / width, y: y / height };
  const isHere = pointer.x >= 0 && pointer.x < 1 && pointer.y >= 0 && pointer.y < 1;
  const raw = { width, height, channels: 3 } as const;
  return { bytes, picture: () => sharp(bytes, { raw }), ...(isHere && { pointer }) };
}

const job = workerData as ScreenJob;
const look = await eye(job);
let last: Seen | undefined;

async function next(): Promise<SharedPicture | undefined> {
  for (const end = performance.now() + job.patience; performance.now() < end; await wait(pause)) {
    const now = await look();
    const isSame =
      last?.bytes.equals(now.bytes) && last.pointer?.x === now.pointer?.x && last.pointer?.y === now.pointer?.y;
    if (isSame) continue;
    last = now;
    const small = now.picture().resize({ width: job.widest, withoutEnlargement: true });
    const jpeg = (await small.jpeg({ quality: 80 }).toBuffer()).toString('base64');
    return { jpeg, ...(now.pointer && { pointer: now.pointer }) };
  }
  return undefined;
}

parentPort?.on('message', async () => {
  try {
    parentPort?.postMessage(await next());
  } catch {
    // The window has closed, or the screen was taken away.
    process.exit();
  }
});
