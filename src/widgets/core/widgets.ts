// The widget service: it serves the pages of the widgets that run, takes their pictures, and keeps the user's
// library.

import { randomUUID } from 'node:crypto';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import type { Handlers } from '../../core/answers.ts';
import type { Widget } from '../../model/scene.ts';
import type { FrameNavigation, Host, HostWindow, SchemeAnswer } from '../../platform/host.ts';
import type { FrameRect, WidgetActions } from '../requests.ts';
import { documentFor, policy, validate } from '../widget.ts';
import { widgetLibrary } from './library.ts';
import { snapshotStore } from './snapshots.ts';

const mostRunning = 10;
/** Pictures are no wider than this, in pixels. */
const pictureWidth = 480;

export type WidgetService = {
  readonly actions: Handlers<WidgetActions>;
  /** Runs widgets in this window until its page is gone. */
  attach(board: HostWindow): void;
};

export function setup(host: Pick<Host, 'serve'>, profile: string): WidgetService {
  const running = new Map<string, Widget>();
  const snapshots = snapshotStore(join(profile, 'widget-snapshots'));
  const library = widgetLibrary(join(profile, 'widget-library.json'));
  let board: HostWindow | undefined;
  let lastPicture: Promise<unknown> = Promise.resolve();
  let nextPicture: Promise<Uint8Array> | undefined;

  host.serve('vqwidget', async ({ url }): Promise<SchemeAnswer> => {
    const widget = running.get(new URL(url).pathname.slice(1));
    if (!widget) return { status: 404, headers: {}, body: 'Preview stopped' };
    return {
      status: 200,
      headers: {
        'Content-Type': 'text/html; charset=utf-8',
        'Content-Security-Policy': policy,
        'Cache-Control': 'no-store',
        'Permissions-Policy': 'camera=(), microphone=(), geolocation=(), clipboard-read=(), clipboard-write=()',
      },
      body: documentFor(widget),
    };
  });

  const checkRunning = (id: string): void => {
    if (!running.has(id)) throw new Error('Widget is stopped.');
  };

  async function takeSnapshot(key: string, previewId: string, rect: FrameRect): Promise<string> {
    checkRunning(previewId);
    const [width, height] = (await board!.evaluate('[innerWidth, innerHeight]')) as [number, number];
    const { x, y, width: w, height: h } = rect;
    if (![x, y, w, h].every(Number.isFinite) || w < 1 || h < 1 || x < 0 || y < 0 || x + w > width || y + h > height)
      throw new Error('Widget is outside the visible board.');
    const { default: sharp } = await import('sharp');
    const picture = sharp(await windowPicture());
    const scale = (await picture.metadata()).width / width;
    // What lies only partly in the frame would show a line of what is around it.
    const [left, top] = [Math.ceil(x * scale), Math.ceil(y * scale)];
    const [right, bottom] = [Math.floor((x + w) * scale), Math.floor((y + h) * scale)];
    const jpeg = await picture
      .extract({ left, top, width: Math.max(1, right - left), height: Math.max(1, bottom - top) })
      .resize({ width: Math.min(pictureWidth, Math.floor(w)) })
      .jpeg({ quality: 65 })
      .toBuffer();
    // Stopped meanwhile, it shows the bare board.
    checkRunning(previewId);
    return snapshots.save(key, jpeg);
  }

  /** One picture serves all widgets that ask at the same time: each makes the board miss some frames. */
  function windowPicture(): Promise<Uint8Array> {
    nextPicture ??= lastPicture.then(async () => {
      await wait(20);
      nextPicture = undefined;
      return board!.capture();
    });
    lastPicture = nextPicture.catch(() => {});
    return nextPicture;
  }

  const actions: Handlers<WidgetActions> = {
    start(data) {
      if (running.size >= mostRunning) throw new Error('Stop another widget first (ten previews at a time).');
      const widget = validate(data);
      const id = randomUUID();
      running.set(id, widget);
      return { id, url: `vqwidget://preview/${id}` };
    },
    stop(id) {
      running.delete(String(id));
      return true;
    },
    takeSnapshot(data) {
      const { key, previewId, rect } = fields(data);
      return takeSnapshot(key as string, String(previewId), fields(rect) as FrameRect);
    },
    readSnapshot: (data) => snapshots.read(fields(data)['key'] as string),
    clearSnapshots: (data) => snapshots.clear(fields(data)['key'] as string),
    library: library.list,
    saveToLibrary: (data) => library.save(fields(data)),
    organizeLibrary: library.organize,
    deleteFromLibrary: library.delete,
  };

  return {
    actions,
    attach(window) {
      board = window;
      // A page that crashed or loaded anew can't stop the widgets that it had started.
      for (const news of ['loaded', 'crashed', 'closed'] as const) window.on(news, () => running.clear());
    },
  };
}

/** A widget's page may load in a new frame of the board, and then go nowhere: neither itself nor what is in it. */
export const mayLoadWidget = ({ address, shown, around }: FrameNavigation): boolean =>
  address.startsWith('vqwidget://preview/') && ![shown, ...around].some((page) => page.startsWith('vqwidget:'));

const fields = (data: unknown): Record<string, unknown> => Object(data);
