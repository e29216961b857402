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
let timer = 0;
/** Whose conversation it is. */
let user: string | null = null;
/** In milliseconds. */
const pause = 5000;

/** The service decides, and may have changed its mind. As long as it says nothing, the conversation of the same user stays. */
async function checkAccess(): Promise<void> {
  const mine = ++asked;
  clearTimeout(timer);
  const isEntitled = await call(board.kestleEntitlement()).catch(() => undefined);
  if (mine !== asked) return;
  if (isEntitled === undefined) {
    timer = window.setTimeout(checkAccess, pause);
    if (!user || user === signedIn()) return;
  }
  user = signedIn();
  document.documentElement.dataset['kestleAccess'] = String(isEntitled === true);
  if (isEntitled) mountAssistant();
  else unmountAssistant();
}
