import { plain } from '../bridge/bridge.ts';
import type { Appearance } from './color-modes.ts';

export const appearanceMembers = {
  /** The stored appearance, or none yet; given one, stores it and answers when every window shows it. */
  theme: plain<[value?: Appearance], Appearance | true | null>('app-theme'),
};
