// The bridge object `snip` of the pages that lie over each screen while the user selects a part of one.

import { type BridgeObject, plain, send } from '../bridge/bridge.ts';
import type { Rect, Size } from '../model/scene.ts';

/** A screen as it was captured: a PNG data address, and its size in pixels; `view` is its size in the page's own. */
export type SnipFrame = { url: string; width: number; height: number; view: Size };

export const snipBridge = {
  frame: plain<[], SnipFrame>('snip:frame'),
  /** The picture is painted; all overlays show at once. */
  ready: send<[]>('snip:ready'),
  /** The selection, in the page's own pixels. */
  finish: send<[selection: Rect]>('snip:finish'),
  cancel: send<[]>('snip:cancel'),
};

declare global {
  const snip: BridgeObject<typeof snipBridge>;
}
