// The page in which the user talks with the assistant. It stands in a frame above the board, or in a window of its own.

import '../../../chrome/page/image-surfaces.ts';
import { sentence } from '../../../bridge/bridge.ts';
import { installDialogDismiss } from '../../../chrome/page/dialogs.ts';
import { byId } from '../../../page/elements.ts';
import { painted } from '../../../page/frames.ts';
import { holdKeys, press } from '../../../page/hold-keys.ts';
import { installApprovals } from './approvals.ts';
import { installComposer, sendFor } from './composer/composer.ts';
import { prompt } from './composer/drafts.ts';
import { refreshConnections } from './connections.ts';
import { installConversations, showWaiting } from './conversations.ts';
import { connect, followEvents } from './events.ts';
import { refreshTheme } from './hand-over/appearance.ts';
import { installDock, publishBar } from './hand-over/dock.ts';
import { isFramed, tellDock } from './hand-over/frame.ts';
import { installSurface, moveSurface, restoreSurface } from './hand-over/surface.ts';
import { installNotices, notify, told } from './notices.ts';
import { installSettings, openSettings } from './settings/dialog.ts';
import { installUnshown } from './settings/unshown.ts';
import { installTextMenu } from './text-menu.ts';
import { installTranscript } from './transcript/transcript.ts';

/** In milliseconds. Nothing is typed here before the conversation opens for the first time. */
const longestHold = 3_600_000;

async function start(): Promise<void> {
  // Whoever has opened the conversation writes before there is a cursor, and what the board has kept of that comes first.
  let open = (): void => {};
  let isBehind = false;
  const isEarly = (): boolean => isBehind || document.activeElement === document.body;
  void holdKeys(new Promise<void>((resolve) => (open = resolve)), longestHold, isEarly);
  installDialogDismiss();
  installTranscript();
  installNotices();
  installConversations();
  installComposer();
  installApprovals();
  installSettings();
  installUnshown();
  installTextMenu();
  const write = (): void => prompt().focus({ preventScroll: true });
  const compose = (text: unknown, email?: unknown): void => void told(sendFor)(String(text ?? ''), email === true);
  installSurface(compose);
  installDock({
    show() {
      // The board gives this page the keyboard, which may come a moment after the word of it.
      const begin = (): void => {
        write();
        void painted().then(open);
      };
      if (document.hasFocus()) begin();
      else addEventListener('focus', begin, { once: true });
      showWaiting();
      void refreshConnections();
    },
    'context-changed'() {
      void refreshTheme();
      void refreshConnections();
    },
    settings: openSettings,
    compose: ({ prompt, email }) => compose(prompt, email),
    popout: () => void told(moveSurface)('popout'),
    key({ key, shiftKey }) {
      isBehind = true;
      write();
      press(new KeyboardEvent('keydown', { key, shiftKey, bubbles: true, cancelable: true }));
    },
  });
  byId('popoutAssistant').addEventListener('click', () => told(moveSurface)('popout'));
  byId('dockAssistant').addEventListener('click', () => told(moveSurface)('dock'));

  await refreshTheme();
  document.body.hidden = false;
  const events = connect();
  await told(() => events)();
  await told(restoreSurface)();
  void followEvents(events);
  void refreshConnections();
  publishBar();
  if (!isFramed) open();
  tellDock('ready');
}

start().catch((error) => {
  document.body.hidden = false;
  notify(`Panel could not initialize: ${sentence(error)}`);
});
