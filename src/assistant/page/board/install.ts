// The assistant beside the board: there only for accounts that may use it.

import { boardLoaded } from '../../../canvas/page/board/scene.ts';
import { call } from '../../../page/results.ts';
import { answerAssistant, installAssistantNative } from './host.ts';

export function installAssistant(): void {
  installAssistantNative();
  board.onAssistantCommand(answerAssistant);
  boardLoaded.hear(() => void checkAccess());
  void checkAccess();
}

/** The service decides, and may have changed its mind. */
async function checkAccess(): Promise<void> {
  const isEntitled = await call(board.kestleEntitlement()).catch(() => false);
  document.documentElement.dataset['kestleAccess'] = String(isEntitled);
}
