// Draws pictures that may never come to an end, in a page apart: it has a process of its own, which goes with it.

import type { Size } from '../model/scene.ts';
import type { Devtools } from './devtools.ts';

/** An address of its own gives the page its process. */
export const trialHost = 'trial.localhost';

/** In milliseconds. On a busy computer a picture takes many times as long as it keeps the processor busy. */
const longest = 15_000;
/** How long the page stays for the next picture. */
const idle = 5000;

/** How long the picture keeps a page busy, in milliseconds; `Infinity` for one that can't be drawn, or comes to no end. */
export type Trial = Size & { effort: number };

/** Draws it as large as it may be seen, and reads a pixel: before that, the browser has only planned to draw. */
const draw = `async (address) => {
  const picture = new Image();
  picture.src = address;
  await picture.decode();
  const board = new OffscreenCanvas(1000, 1000).getContext('2d', { willReadFrequently: true });
  board.drawImage(picture, 0, 0, 1000, 1000);
  board.getImageData(0, 0, 1, 1);
  return { w: picture.naturalWidth, h: picture.naturalHeight };
}`;

/** In pixels, of the longer side: sharp on a large screen. */
const stillSide = 2400;

/** Answers the picture as a PNG, in base64. */
const drawStill = `async (address) => {
  const picture = new Image();
  picture.src = address;
  await picture.decode();
  const scale = ${stillSide} / Math.max(picture.naturalWidth, picture.naturalHeight);
  const [w, h] = [picture.naturalWidth, picture.naturalHeight].map((side) => Math.max(1, Math.round(side * scale)));
  const board = new OffscreenCanvas(w, h);
  board.getContext('2d', { willReadFrequently: true }).drawImage(picture, 0, 0, w, h);
  const bytes = new Uint8Array(await (await board.convertToBlob()).arrayBuffer());
  return bytes.toBase64 ? bytes.toBase64() : btoa(Array.from(bytes, (byte) => String.fromCharCode(byte)).join(''));
}`;

const endless: Trial = { effort: Number.POSITIVE_INFINITY, w: 0, h: 0 };

type Page = { target: string; session: string };

export type DrawingTrials = {
  try(picture: Uint8Array, type: string): Promise<Trial>;
  still(picture: Uint8Array, type: string): Promise<Uint8Array | undefined>;
};

export function drawingTrials(devtools: Devtools): DrawingTrials {
  const resting = new Set<Page>();

  async function open(): Promise<Page> {
    const [waiting] = resting;
    if (waiting) {
      resting.delete(waiting);
      return waiting;
    }
    const { targetId: target } = await devtools.send('Target.createTarget', {
      url: `http://${trialHost}/`,
      hidden: true,
    });
    const { sessionId: session } = await devtools.send('Target.attachToTarget', { targetId: target, flatten: true });
    await devtools.send('Performance.enable', { timeDomain: 'threadTicks' }, session);
    return { target, session };
  }

  const close = ({ target }: Page): void => {
    devtools.send('Target.closeTarget', { targetId: target }).catch(() => {});
  };

  async function busy({ session }: Page): Promise<number> {
    const { metrics } = await devtools.send('Performance.getMetrics', undefined, session, longest);
    return metrics.find(({ name }) => name === 'TaskDuration')!.value * 1000;
  }

  /** What the script makes of a picture, and how long it kept the page busy. Nothing if it comes to no end. */
  async function run<Made>(script: string, picture: Uint8Array, type: string) {
    const page = await open();
    try {
      const before = await busy(page);
      const address = `data:${type};base64,${Buffer.from(picture).toString('base64')}`;
      const expression = `(${script})(${JSON.stringify(address)})`;
      const { exceptionDetails, result } = await devtools.send(
        'Runtime.evaluate',
        { expression, awaitPromise: true, returnByValue: true },
        page.session,
        longest,
      );
      const made = exceptionDetails ? undefined : { made: result.value as Made, effort: (await busy(page)) - before };
      resting.add(page);
      setTimeout(() => resting.delete(page) && close(page), idle).unref();
      return made;
    } catch {
      close(page);
      return undefined;
    }
  }

  return {
    async try(picture, type) {
      const drawn = await run<Size>(draw, picture, type);
      return drawn ? { ...drawn.made, effort: drawn.effort } : endless;
    },
    async still(picture, type) {
      const drawn = await run<string>(drawStill, picture, type);
      return drawn && Buffer.from(drawn.made, 'base64');
    },
  };
}
