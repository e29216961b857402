// The page in which the user talks with the assistant. It stands in a frame above the board, or in a window of its own.

import '../../../chrome/page/image-surfaces.ts';
import { sentence } from '../../../bridge/bridge.ts';
import { installDialogDismiss } from '../../../chrome/page/dialogs.ts';
import { byId } from '../../../page/elements.ts';
import { installApprovals } from './approvals.ts';
import { installComposer, sendFor } from './composer/composer.ts';
import { refreshConnections } from './connections.ts';
import { installConversations, showWaiting } from './conversations.ts';
import { connect, followEvents } from './events.ts';
import { refreshTheme } from './hand-over/appearance.ts';
import { installDock, publishBar } from './hand-over/dock.ts';
import { tellDock } from './hand-over/frame.ts';
import { installSurface, moveSurface, restoreSurface } from './hand-over/surface.ts';
import { installNotices, notify, told } from './notices.ts';
import { installSettings, openSettings } from './settings/dialog.ts';
import { installUnshown } from './settings/unshown.ts';
import { installTextMenu } from './text-menu.ts';
import { installTranscript } from './transcript/transcript.ts';

/**
 * Everything is installed before the first wait, so the handlers are in place when the state and
 * the events arrive.
 */
async function start(): Promise<void> {
  installDialogDismiss();
  installTranscript();
  installNotices();
  installConversations();
  installComposer();
  installApprovals();
  installSettings();
  installUnshown();
  installTextMenu();
  // What comes from outside may be of any type: a missing text becomes an empty one, and only a
  // real `true` counts as `email`, not the text `true`.
  const compose = (text: unknown, email?: unknown): void => void told(sendFor)(String(text ?? ''), email === true);
  installSurface(compose);
  installDock({
    show() {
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
  });
  byId('popoutAssistant').addEventListener('click', () => told(moveSurface)('popout'));
  byId('dockAssistant').addEventListener('click', () => told(moveSurface)('dock'));

  // The body stays hidden until the colours are known, so the page is not first seen in the wrong
  // ones.
  await refreshTheme();
  document.body.hidden = false;
  // Connected before the view is restored but followed only afterwards, so that events from in
  // between are applied to a page that can take them.
  const events = connect();
  await told(() => events)();
  await told(restoreSurface)();
  void followEvents(events);
  void refreshConnections();
  publishBar();
  // Comes last, when the view is restored and the bar has been published.
  tellDock('ready');
}

start().catch((error) => {
  // A failure while the colours are fetched leaves the body hidden, and the notice with it.
  document.body.hidden = false;
  notify(`Panel could not initialize: ${sentence(error)}`);
});
