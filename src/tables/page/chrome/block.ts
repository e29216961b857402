// What the panel consists of.

import type { MenuEntry } from '../../../page/menu.ts';

/** A part of the panel that lasts as long as the panel. `draw` writes what differs; it runs once a frame at most. */
export type Block = { readonly element: HTMLElement; draw(): void };

/** Nothing for an action that this user doesn't have. */
export type TableEntry = () => MenuEntry | undefined;

/** Made when the user changes to it, and stopped when he leaves it or the panel closes. */
export type TableView = {
  /** Hears its own keys. If it can have the focus, it gets it from the panel. */
  readonly element: HTMLElement;
  /** Writes what differs from what it last drew. At most once a frame, with one cache for all calculated values. */
  draw(): void;
  stop?(): void;
};
