// The assistant's settings: what it may do, and what it is connected to.

import { byId } from '../../../../page/elements.ts';
import { fillSelect } from '../../../../page/inputs.ts';
import type { Preferences } from '../../conversation.ts';
import type { LinkedAccount } from '../../requests.ts';
import { ask } from '../ask.ts';
import { refreshConnections } from '../connections.ts';
import { notify, told } from '../notices.ts';
import { change, state, whenChanged } from '../state.ts';
import { installAllowance } from './allowance.ts';
import { toldThere } from './error.ts';

const selectById = (id: string): HTMLSelectElement => byId<HTMLSelectElement>(id);

/**
 * A dialog that is already open is left as it is, because `showModal` can throw on one. The
 * connections are asked for in either case, without waiting for them.
 */
export function openSettings(): void {
  const dialog = byId<HTMLDialogElement>('settingsDialog');
  if (!dialog.open) dialog.showModal();
  void refreshConnections();
}

/**
 * Nothing is changed ahead of the answer: what the core returns becomes the preferences as a
 * whole. If it fails, the state stays and is only announced, so that `draw` sets the lists back.
 */
async function prefer(to: Partial<Preferences>): Promise<void> {
  try {
    change({ preferences: await ask('preferences', to) });
  } catch (error) {
    // The lists go back to what holds.
    change({});
    // Passed on so that `told` can show it, and so that `changeApproval` stops before it clears
    // the banner.
    throw error;
  }
}

export async function changeApproval(approvalMode: string): Promise<void> {
  await prefer({ approvalMode: approvalMode as Preferences['approvalMode'] });
  notify('');
  await refreshConnections();
}

const names = { gmail: 'Gmail', dropbox: 'Dropbox' };
/**
 * The first half of the values on the link buttons. Gmail's differs from its key: its buttons are
 * "email-link" and "email-unlink".
 */
const routes = { gmail: 'email', dropbox: 'dropbox' } as const;

/**
 * Draws the account's button and returns its part of the line below. An account that isn't there
 * counts as not linked; a linked one without an address reads "Gmail: connected".
 */
function drawAccount(source: 'gmail' | 'dropbox', account: LinkedAccount | undefined): string {
  const { linked = false, email } = account ?? {};
  const name = names[source];
  const button = byId(`${source}Connect`);
  button.classList.toggle('connected', linked);
  button.title = linked ? `${name} · ${email || 'connected'}` : `${name} not linked`;
  button.ariaLabel = button.title;
  // One of the two is shown at a time. Both buttons have to be in the dialog, or the lookup ends
  // in an error and the rest of `draw` is skipped.
  for (const [action, isShown] of [
    ['link', !linked],
    ['unlink', linked],
  ] as const)
    byId('settingsDialog').querySelector<HTMLElement>(`[value="${routes[source]}-${action}"]`)!.hidden = !isShown;
  return `${name}: ${linked ? email || 'connected' : 'not linked'}`;
}

function draw(): void {
  const { approvalMode, paused, basic } = state.preferences;
  const { connection } = state;
  // The connection starts out empty, so its preferences tell whether it has been filled. Until
  // then "Checking…" stands where "Unavailable" would say too much.
  const isAsked = connection.preferences !== undefined;
  byId('boardState').textContent = isAsked ? (connection.scene ? 'Connected' : 'Unavailable') : 'Checking…';
  // Called even while the line still says that it is checking, since the calls also draw the
  // buttons.
  const accounts = [drawAccount('gmail', connection.gmail), drawAccount('dropbox', connection.dropbox)];
  byId('linkedState').textContent = isAsked ? accounts.join(' · ') : 'Checking connections…';
  selectById('requestType').value = basic ? 'basic' : 'main';
  selectById('approvalMode').value = approvalMode;
  byId('approvalHelp').textContent =
    approvalMode === 'automatic' ? 'Requested app edits run automatically.' : 'App edits wait for your approval here.';
  const pause = byId('pauseEdits');
  pause.textContent = paused ? 'Edits paused' : 'Edits enabled';
  pause.ariaPressed = String(paused);
}

/**
 * The lists get their options before the first `draw`, which comes with the next frame: a select
 * can't take a value that it has no option for.
 */
export function installSettings(): void {
  fillSelect(
    selectById('requestType'),
    [
      ['main', 'Project assistant'],
      ['basic', 'Basic text · no app actions'],
    ],
    'main',
  );
  fillSelect(
    selectById('approvalMode'),
    [
      ['automatic', 'Automatic'],
      ['ask', 'Ask first'],
    ],
    'automatic',
  );
  installAllowance();
  whenChanged(draw);
  for (const id of ['settings', 'compactSettings', 'gmailConnect', 'dropboxConnect'])
    byId(id).addEventListener('click', openSettings);
  byId('refreshConnections').addEventListener('click', () => void refreshConnections());
  // Failures of these two lists and of the pause button go to the banner; those of the link
  // buttons below stand in the dialog.
  selectById('approvalMode').addEventListener('change', ({ target }) =>
    told(changeApproval)((target as HTMLSelectElement).value),
  );
  selectById('requestType').addEventListener('change', ({ target }) =>
    told(prefer)({ basic: (target as HTMLSelectElement).value === 'basic' }),
  );
  // `paused` is read at the press, so each press turns round what holds by then.
  byId('pauseEdits').addEventListener('click', () => told(prefer)({ paused: !state.preferences.paused }));
  // The ending matches "link" and "unlink" alike. The button's value is itself the name of the
  // request.
  for (const button of byId('settingsDialog').querySelectorAll<HTMLButtonElement>('[value$="link"]'))
    button.onclick = toldThere(async () => {
      await ask(button.value as 'email-link', {});
      // Reached only when the request went through; it brings the new state of the account.
      await refreshConnections();
    });
}
