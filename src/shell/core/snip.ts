// The screen snip: every screen is captured once, a window over each shows the frozen picture, and what the user
// selects on one of them comes onto the board as an image.

import { randomUUID } from 'node:crypto';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { answerWindow } from '../../core/answers.ts';
import { writeNewFile } from '../../core/file-failure.ts';
import { registerAsset } from '../../media/core/assets.ts';
import type { ImportResult } from '../../media/incoming.ts';
import type { Rect, Size } from '../../model/scene.ts';
import type { Display, Host, HostWindow } from '../../platform/host.ts';
import { withResolvers } from '../../platform/with-resolvers.ts';
import { snipBridge } from '../snip-bridge.ts';
import { pixelCrop } from '../snip-geometry.ts';

type Capture = { display: Display; picture: Uint8Array; size: Size };
type Selection = { capture: Capture; area: Rect };
type Overlay = { window: HostWindow; capture: Capture; paint(): void; painted: Promise<void> };
type Snip = {
  overlays: Overlay[];
  /** Resolves when there is a window over each screen. */
  opened?: Promise<unknown>;
  /** Whoever ends it first decides; null is a cancel. */
  end(selection: Selection | null): void;
  selected: Promise<Selection | null>;
};

type SnipHost = Pick<Host, 'open' | 'screen'>;

/** Answers the function that runs a snip for a window, which is hidden meanwhile. It answers null for a cancel. */
export function setupSnipping(host: SnipHost, cacheDir: string): (board: HostWindow) => Promise<ImportResult | null> {
  let current: Snip | undefined;
  const overlayOf = (window: HostWindow) => current?.overlays.find((overlay) => overlay.window === window);

  answerWindow(snipBridge.frame, async (window) => {
    await current?.opened;
    const { picture, size, display } = overlayOf(window)?.capture ?? unavailable();
    const url = `data:image/png;base64,${Buffer.from(picture).toString('base64')}`;
    return { url, width: size.w, height: size.h, view: { w: display.bounds.w, h: display.bounds.h } };
  });
  answerWindow(snipBridge.ready, (window) => overlayOf(window)?.paint());
  answerWindow(snipBridge.finish, (window, area) => {
    const capture = overlayOf(window)?.capture;
    if (capture) current?.end({ capture, area });
  });
  answerWindow(snipBridge.cancel, (window) => {
    if (overlayOf(window)) current?.end(null);
  });

  return async (board) => {
    if (current) throw new Error('A screen snip is already in progress.');
    const { promise: selected, resolve: end } = withResolvers<Selection | null>();
    const snip: Snip = { overlays: [], end, selected };
    current = snip;
    const wasVisible = board.isVisible();
    let selection: Selection | null;
    let leaveEscape = () => {};
    try {
      // Before anything is hidden for it.
      await host.screen.requireCapture();
      if (!board.isOpen()) throw new Error('The viewer is unavailable.');
      // Until the overlays show, no window of ours has the keyboard.
      leaveEscape = host.screen.onEscape(() => snip.end(null));
      await board.hide();
      // It takes the window this long to be gone from the screen.
      await wait(220);
      selection = await select(host, snip);
    } finally {
      current = undefined;
      leaveEscape();
      if (wasVisible) await board.show();
    }
    return selection && keep(selection, cacheDir);
  };
}

function unavailable(): never {
  throw new Error('Capture window unavailable.');
}

async function select({ open, screen }: SnipHost, snip: Snip): Promise<Selection | null> {
  const displays = await screen.displays();
  const captures = await Promise.race([captureScreens(screen, displays), snip.selected.then(() => null)]);
  if (!captures) return null;
  const opened = Promise.allSettled(
    captures.map(async (capture) => {
      const { bounds } = capture.display;
      const window = await open({
        page: 'snip',
        title: 'Quillfen - Snip',
        size: bounds,
        place: bounds,
        background: '#12151b',
        frame: false,
        resizable: false,
        hidden: true,
        onTop: true,
        coversScreen: true,
        inTaskbar: false,
        bridge: { name: 'snip', members: snipBridge },
      });
      const { promise: painted, resolve: paint } = withResolvers<void>();
      snip.overlays.push({ window, capture, paint, painted });
      window.on('closed', () => snip.end(null));
      // Some systems keep a new window off the edges of the screen, and the browser makes one that fills it exactly
      // a pixel smaller.
      await window.setBounds({ ...bounds, w: bounds.w + 1, h: bounds.h + 1 });
    }),
  );
  snip.opened = opened;
  // A screen that is plugged in, taken away or changed no longer fits its picture.
  const watch = setInterval(async () => {
    if (JSON.stringify(await screen.displays()) !== JSON.stringify(displays)) snip.end(null);
  }, 1000);
  try {
    const failed = (await opened).find(({ status }) => status === 'rejected');
    if (failed) throw (failed as PromiseRejectedResult).reason;
    const painted = Promise.all(snip.overlays.map((overlay) => overlay.painted));
    const ready = within(10_000, painted, 'Screen capture overlay did not load. Please try again.');
    const isCancelled = await Promise.race([ready.then(() => false), snip.selected.then(() => true)]);
    if (isCancelled) return null;
    await Promise.all(snip.overlays.map(({ window }) => window.show({ focus: false })));
    const pointer = await screen.pointer();
    const under = snip.overlays.find(({ capture }) => holds(capture.display.bounds, pointer));
    await (under ?? snip.overlays[0])?.window.focus();
    return await snip.selected;
  } finally {
    clearInterval(watch);
    await Promise.all(snip.overlays.map(({ window }) => window.destroy()));
  }
}

const holds = ({ x, y, w, h }: Rect, point: { x: number; y: number }) =>
  point.x >= x && point.x < x + w && point.y >= y && point.y < y + h;

async function captureScreens(screen: Host['screen'], displays: Display[]): Promise<Capture[]> {
  const { default: sharp } = await import('sharp');
  const pictures = await within(12_000, screen.capture(), 'Screen capture timed out. Please try again.');
  return Promise.all(
    displays.map(async (display): Promise<Capture> => {
      const { png } = pictures.find((picture) => picture.display === display.id) ?? {};
      if (!png?.length)
        throw new Error(
          'Could not capture one of your screens. Check screen-recording permission and restart the app.',
        );
      const size = { w: Math.round(display.bounds.w * display.scale), h: Math.round(display.bounds.h * display.scale) };
      const { width, height } = await sharp(png).metadata();
      const fits = width === size.w && height === size.h;
      return {
        display,
        size,
        picture: fits ? png : await sharp(png).resize(size.w, size.h, { fit: 'fill' }).png().toBuffer(),
      };
    }),
  );
}

/** Fails with the sentence when the work takes longer. */
async function within<T>(milliseconds: number, work: Promise<T>, sentence: string): Promise<T> {
  const late = new AbortController();
  const limit = wait(milliseconds, undefined, { signal: late.signal }).then(() => Promise.reject(new Error(sentence)));
  limit.catch(() => undefined);
  return Promise.race([work, limit]).finally(() => late.abort());
}

/** Cuts the selection out of its screen and registers it. */
async function keep({ capture, area }: Selection, cacheDir: string): Promise<ImportResult> {
  const { x, y, width, height } = pixelCrop(area, capture.display.bounds, capture.size);
  const path = join(cacheDir, `snip-${randomUUID()}.png`);
  const { default: sharp } = await import('sharp');
  const picture = await sharp(capture.picture)
    .extract({ left: x, top: y, width, height })
    .png()
    .toBuffer()
    .catch((cause) => Promise.reject(new Error('The selected area could not be captured.', { cause })));
  await writeNewFile(path, picture, 'keep this snip');
  const time = new Date().toISOString().slice(0, 19).replace('T', ' ').replaceAll(':', '-');
  return { assets: [await registerAsset(path, `Snip ${time}.png`)], errors: [] };
}
