// The bridge object `canvasDialog` of a message box.

import { type BridgeObject, plain } from '../bridge/bridge.ts';

/** A question to the user. Every field has a default. */
export type Question = {
  title: string;
  message: string;
  /** A second, quieter sentence. */
  detail: string;
  /** From left to right. */
  buttons: string[];
  /** The button that is shown as the main one and has the focus. */
  defaultId: number;
  /** The answer when the box is closed without a choice. */
  cancelId: number;
  /** The user has done nothing that leads to it, and may be in mid-sentence. */
  isUnasked: boolean;
};

export const dialogBridge = {
  config: plain<[], Question>('themed-dialog-config'),
  answer: plain<[button: number], void>('themed-dialog-answer'),
};

declare global {
  const canvasDialog: BridgeObject<typeof dialogBridge>;
}
