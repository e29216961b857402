// The page of the chat's own window: the same panel, as large as the window.

import '../../chrome/page/image-surfaces.ts';
import type { BridgeObject } from '../../bridge/bridge.ts';
import { offerCalls } from '../../calls/page/install.ts';
import { draftsChanged } from '../../chat/page/composer/drafts.ts';
import { outgoingChanged } from '../../chat/page/composer/outgoing.ts';
import { uploadsChanged } from '../../chat/page/composer/uploads.ts';
import { pagesChanged } from '../../chat/page/messages/loaded.ts';
import { navigationChanged } from '../../chat/page/navigation/navigation.ts';
import { installChatEvents } from '../../chat/page/panel/events.ts';
import { panelButtons } from '../../chat/page/panel/header.ts';
import { openPanel, setChatBoard } from '../../chat/page/panel/panel.ts';
import { runInChat, stateChanged } from '../../chat/page/state.ts';
import { chatSnapshot, isSteady, keepCurrent, restoreChatWindow, unsent } from '../../chat/page/window/snapshot.ts';
import { installDialogDismiss } from '../../chrome/page/dialogs.ts';
import { installMenuKeys } from '../../chrome/page/menu-keys.ts';
import { hearAll } from '../../page/announcement.ts';
import { signButton } from '../../page/dialog.ts';
import { make } from '../../page/elements.ts';
import { icon } from '../../page/icons.ts';
import { call, run } from '../../page/results.ts';
import type { chatWindowBridge } from '../chat-window-bridge.ts';

/** This window's own, under the name that the canvas page's has. */
const core = board as unknown as BridgeObject<typeof chatWindowBridge>;
/** In milliseconds, from a change to the copy that the core has of it. */
const checkpoint = 1000;
/** The same for what is being written, which is all that a crash could take. */
const unsentCheckpoint = 300;

async function dock(): Promise<void> {
  if (!isSteady()) throw new Error('Finish sending or uploading before docking chat.');
  await call(core.chatWindow('dock', chatSnapshot()));
}

panelButtons.add(() => {
  const button = make('button', { type: 'button', className: 'bc-on-top small' });
  const draw = (isOn: unknown): void => {
    const word = isOn ? 'On' : 'Off';
    button.replaceChildren(icon('pin'), `On top: ${word}`);
    button.ariaLabel = 'Keep chat on top';
    button.ariaPressed = String(!!isOn);
    button.title = `Keep on top is ${word.toLowerCase()} · Click to turn ${isOn ? 'off' : 'on'}`;
  };
  button.onclick = runInChat(async () => draw(await call(core.chatWindow('pin'))));
  draw(false);
  void call(core.chatWindow('pin-state')).then(draw, () => {});
  return button;
});
panelButtons.add(() => {
  const button = signButton('popout', 'Dock chat back into app', runInChat(dock));
  button.addEventListener('pointerdown', (event) => event.preventDefault());
  return button;
});

installDialogDismiss();
installMenuKeys();
installChatEvents();
offerCalls();
core.onChatWindowContext((next) => setChatBoard(next ?? undefined));
// The window closes in a moment: at once, or as soon as what was just sent has gone.
core.onChatDockRequest(() => {
  const leave = (): void => void (isSteady() && runInChat(dock)());
  hearAll([outgoingChanged, uploadsChanged], leave);
  leave();
});
void run(async () => {
  restoreChatWindow((await call(core.chatWindow('bootstrap'))) as never);
  openPanel({ isInstant: true });
})();

const kept = [pagesChanged, draftsChanged, outgoingChanged, stateChanged, navigationChanged];
keepCurrent(kept, checkpoint, () => void core.chatWindow('state', chatSnapshot()));
keepCurrent([draftsChanged, outgoingChanged], unsentCheckpoint, () => core.keepUnsent(unsent()));
