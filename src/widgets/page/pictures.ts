// How a widget last looked: what shows while it is stopped. The user may pin one of these pictures.

import { call, run } from '../../page/results.ts';
import { toast } from '../../page/toast.ts';
import { type Preview, seen } from './previews.ts';

export type Pictures = {
  /** The address of the picture to show, if there is one. */
  shown(): string | null;
  /** Fetches those of earlier days. */
  read(): Promise<void>;
  take(preview: Preview | undefined): Promise<void>;
  /** Tells the user how it went. */
  pin(preview: Preview | undefined): Promise<void>;
  /** The widget has become another one. */
  clear(): Promise<void>;
};

export function widgetPictures(key: string): Pictures {
  const pinnedKey = `${key}:thumbnail`;
  let last: string | null = null;
  let pinned: string | null = null;
  let taking: Promise<unknown> | undefined;

  /** Answers whether the widget still ran when it was taken. */
  async function takeAs(key: string, { id, frame }: Preview): Promise<boolean> {
    const { x, y, width, height } = frame.getBoundingClientRect();
    const picture = await call(board.widgets('takeSnapshot', { key, previewId: id, rect: { x, y, width, height } }));
    if (!frame.isConnected) return false;
    last = picture;
    return true;
  }

  return {
    shown: () => pinned ?? last,
    async read() {
      const read = (key: string): Promise<string | null> =>
        call(board.widgets('readSnapshot', { key })).catch(() => null);
      const [lastKept, pinnedKept] = await Promise.all([read(key), read(pinnedKey)]);
      last ??= lastKept;
      pinned ??= pinnedKept;
    },
    async take(preview) {
      if (!preview || !seen() || !isInSight(preview.frame)) return;
      // One that is under way will do, and a widget that is to stop must wait for it.
      taking ??= takeAs(key, preview)
        .catch(() => {})
        .finally(() => (taking = undefined));
      await taking;
    },
    pin: run(async (preview) => {
      if (!preview || !seen() || !(await takeAs(pinnedKey, preview))) return;
      pinned = last;
      toast('Widget thumbnail saved.');
    }),
    async clear() {
      last = pinned = null;
      await call(board.widgets('clearSnapshots', { key }));
    },
  };
}

/** Within the window, and under no panel or menu: the picture would be one of that, with a private message for instance. */
function isInSight(frame: Element): boolean {
  const { left, top, right, bottom } = frame.getBoundingClientRect();
  if (left < 0 || top < 0 || right > innerWidth || bottom > innerHeight) return false;
  const parts = [0.02, 0.25, 0.5, 0.75, 0.98];
  const isBare = (x: number, y: number): boolean => !!document.elementFromPoint(x, y)?.closest('#world');
  return parts.every((x) => parts.every((y) => isBare(left + x * (right - left), top + y * (bottom - top))));
}
