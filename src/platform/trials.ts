// Draws pictures that may never come to an end, in a page apart: it has a process of its own, which goes with it.

import type { Size } from '../model/scene.ts';
import type { Costs, Watch } from './costs.ts';
import type { Devtools } from './devtools.ts';
import type { Parcels } from './parcels.ts';

/** An address of its own gives the page its process. */
export const trialHost = 'trial.localhost';

/** In milliseconds. On a busy computer a picture takes many times as long as it keeps the processor busy. */
const longest = 180_000;
/** In bytes. The page itself takes a tenth of it. */
const memory = 500 * 2 ** 20;
/** How long the page stays for the next picture. */
const idle = 5000;

/** How long the picture keeps a page busy, in milliseconds; `Infinity` for one that can't be drawn. */
export type Trial = Size & { effort: number };

/** A drawing by its data address, which is the only one that a page may read back. */
const load = `const load = async (address, type) => {
  const reader = new FileReader();
  const read = new Promise((resolve) => (reader.onload = resolve));
  reader.readAsDataURL(new Blob([await (await fetch(address)).blob()], { type }));
  await read;
  const picture = new Image();
  picture.src = reader.result;
  await picture.decode();
  return picture;
}`;

/** Draws it as large as it may be seen, and reads a pixel: before that, the browser has only planned to draw. */
const draw = `async (address, type, times) => {
  const picture = await load(address, type);
  const board = new OffscreenCanvas(1000, 1000).getContext('2d', { willReadFrequently: true });
  for (let time = 0; time < times; time++) {
    board.drawImage(picture, 0, 0, 1000, 1000);
    board.getImageData(0, 0, 1, 1);
  }
  return { w: picture.naturalWidth, h: picture.naturalHeight };
}`;

/** In pixels, of the longer side: sharp on a large screen. */
const stillSide = 2400;

/** Answers the picture as a PNG, in base64. */
const drawStill = `async (address, type) => {
  const picture = await load(address, type);
  const scale = ${stillSide} / Math.max(picture.naturalWidth, picture.naturalHeight);
  const [w, h] = [picture.naturalWidth, picture.naturalHeight].map((side) => Math.max(1, Math.round(side * scale)));
  const board = new OffscreenCanvas(w, h);
  board.getContext('2d', { willReadFrequently: true }).drawImage(picture, 0, 0, w, h);
  const bytes = new Uint8Array(await (await board.convertToBlob()).arrayBuffer());
  return bytes.toBase64 ? bytes.toBase64() : btoa(Array.from(bytes, (byte) => String.fromCharCode(byte)).join(''));
}`;

type Page = { target: string; session: string; process: number };

export type DrawingTrials = {
  /** Draws it so many times. What takes more than `effort` fails, and so does what fills the memory: see `usedUp`. */
  try(picture: Uint8Array, type: string, effort: Costs['effort'], times?: number): Promise<Trial>;
  still(picture: Uint8Array, type: string, effort: Costs['effort']): Promise<Uint8Array | undefined>;
};

export function drawingTrials(devtools: Devtools, watch: Watch, parcels: Parcels): DrawingTrials {
  const resting = new Set<Page>();

  async function open(): Promise<Page> {
    const [waiting] = resting;
    if (waiting) {
      resting.delete(waiting);
      return waiting;
    }
    const { targetId: target } = await devtools.send('Target.createTarget', { url: 'about:blank', hidden: true });
    const { sessionId: session } = await devtools.send('Target.attachToTarget', { targetId: target, flatten: true });
    await devtools.send('Page.navigate', { url: `http://${trialHost}/` }, session, longest);
    await devtools.send('Performance.enable', { timeDomain: 'threadTicks' }, session);
    const [own] = await watch.processes(session);
    return { target, session, process: own!.processId };
  }

  const close = ({ target }: Page): void => {
    devtools.send('Target.closeTarget', { targetId: target }).catch(() => {});
  };

  async function busy({ session }: Page): Promise<number> {
    const { metrics } = await devtools.send('Performance.getMetrics', undefined, session, longest);
    return metrics.find(({ name }) => name === 'TaskDuration')!.value * 1000;
  }

  /** What the script makes of a picture, and how long it kept the page busy. Nothing if it can't be drawn. */
  async function run<Made>(script: string, effort: Costs['effort'], picture: Uint8Array, type: string, times = 1) {
    const page = await open();
    try {
      const before = await busy(page);
      const { exceptionDetails, result } = await watch.within(page.process, { memory, effort }, () =>
        parcels.share([picture], (address) => {
          const given = [`${address}0`, type, times].map((each) => JSON.stringify(each));
          const expression = `{ ${load}; (${script})(${given}) }`;
          const asked = { expression, awaitPromise: true, returnByValue: true };
          return devtools.send('Runtime.evaluate', asked, page.session, longest);
        }),
      );
      const made = exceptionDetails ? undefined : { made: result.value as Made, effort: (await busy(page)) - before };
      resting.add(page);
      setTimeout(() => resting.delete(page) && close(page), idle).unref();
      return made;
    } catch (error) {
      close(page);
      throw error;
    }
  }

  return {
    async try(picture, type, effort, times) {
      const drawn = await run<Size>(draw, effort, picture, type, times);
      return drawn ? { ...drawn.made, effort: drawn.effort } : { w: 0, h: 0, effort: Number.POSITIVE_INFINITY };
    },
    async still(picture, type, effort) {
      const drawn = await run<string>(drawStill, effort, picture, type);
      return drawn && Buffer.from(drawn.made, 'base64');
    },
  };
}
