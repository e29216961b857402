// The assistant beside the board: there only for accounts that may use it.

import { boardLoaded } from '../../../canvas/page/board/scene.ts';
import { call } from '../../../page/results.ts';
import { newsChanged, signedIn } from '../../../people/page/news.ts';
import { mountAssistant, unmountAssistant } from './dock.ts';
import { answerAssistant, installAssistantNative } from './host.ts';

export function installAssistant(): void {
  installAssistantNative();
  board.onAssistantCommand(answerAssistant);
  boardLoaded.hear(() => void checkAccess());
  let who = signedIn();
  newsChanged.hear(() => {
    if (who === signedIn()) return;
    who = signedIn();
    void checkAccess();
  });
  void checkAccess();
  // A widget asks, and the user has agreed to its words.
  document.addEventListener('assistant-widget-request', (event) => {
    const panel = mountAssistant();
    if (!panel) return;
    event.preventDefault();
    const { detail } = event as CustomEvent;
    panel.dispatchEvent(new CustomEvent('assistant-compose-request', { detail }));
  });
}

let asked = 0;

/** The service decides, and may have changed its mind. */
async function checkAccess(): Promise<void> {
  const mine = ++asked;
  const isEntitled = await call(board.kestleEntitlement()).catch(() => false);
  if (mine !== asked) return;
  document.documentElement.dataset['kestleAccess'] = String(isEntitled);
  if (isEntitled) mountAssistant();
  else unmountAssistant();
}
