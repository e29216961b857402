// What the board asks of the widget service, through `board.widgets(action, data)`.

import type { Widget } from '../model/scene.ts';

export type LibraryWidget = { id: string; name: string; group: string; code: Widget };

/** Page pixels of the board's window. */
export type FrameRect = { x: number; y: number; width: number; height: number };

export type WidgetActions = {
  start(widget: Widget): { id: string; url: string };
  stop(previewId: string): true;
  takeSnapshot(of: { key: string; previewId: string; rect: FrameRect }): string;
  /** A data URL, or null if there is none. */
  readSnapshot(of: { key: string }): string | null;
  /** Both that of the key and the one pinned under "<key>:thumbnail". */
  clearSnapshots(of: { key: string }): true;
  library(): LibraryWidget[];
  saveToLibrary(widget: Omit<LibraryWidget, 'id'>): true;
  /** Every widget of the library, in its new order. */
  organizeLibrary(order: readonly { id: string; group: string }[]): true;
  deleteFromLibrary(id: string): true;
};
