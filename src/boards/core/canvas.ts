// The one window of the board, as the core sees it.

import type { HostWindow } from '../../platform/host.ts';
import type { Command } from '../board-files.ts';

export type Canvas = {
  /** Fails before the window is there: services keep this function, and use it when they are asked for something. */
  window(): HostWindow;
  /** Tells the page what to do. */
  sendCommand(command: Command): void;
  /** Has the page save what it can. True only if everything is safe; a page that can't answer has saved nothing. */
  saveAll(): Promise<boolean>;
  /** Brings the window to the front. Answers false when that is about to close, or has closed. */
  show(): boolean;
  /** Saves what the page can hand over in a few seconds, because the application ends. */
  leave(patience?: number): Promise<void>;
  /** Answers true when the board on the canvas may go: it is saved, or the user gives its changes up. */
  confirmDiscard(): Promise<boolean>;
  /** Lets the window close without a question, or no longer. */
  allowClose(allow: boolean): void;
  create(): Promise<HostWindow>;
};
