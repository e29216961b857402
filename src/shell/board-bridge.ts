// The bridge object `board` of the canvas page. A row arrives together with the handler that answers it.

import type { Appearance } from '../chrome/color-modes.ts';
import { type BridgeObject, event, filePath, plain, request, send } from './bridge.ts';

export type WindowCommand = 'minimize' | 'maximize' | 'close';
/** Bytes used by the application and installed in the computer. */
export type Memory = { bytes: number; total: number };

export const boardBridge = {
  dirty: send<[unsaved: boolean]>('dirty'),
  /** Toggles keep-on-top and answers the new state. */
  pin: request<[], boolean>('pin'),
  window: send<[command: WindowCommand]>('window'),
  /** The stored appearance, or none yet; given one, stores it and answers when every window shows it. */
  theme: plain<[value?: Appearance], Appearance | true | null>('app-theme'),
  memory: plain<[], Memory>('app-memory'),
  filePath: filePath(),
  onActivity: event<boolean>('activity'),
};

export type BoardBridge = BridgeObject<typeof boardBridge>;
declare global {
  const board: BoardBridge;
}
