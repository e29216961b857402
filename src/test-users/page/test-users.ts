// For the owner of the workspace, the way to its test users; within the view of one of them, the banner that says so.

import { prepareCanvasUpdate } from '../../canvas/page/commands/settle.ts';
import { addMenuEntry } from '../../chrome/page/menus.ts';
import { isolated } from '../../model/isolated.ts';
import { oneForAll } from '../../model/one-for-all.ts';
import { make } from '../../page/elements.ts';
import { call, run } from '../../page/results.ts';
import { bottomBars, toast } from '../../page/toast.ts';
import { avatar } from '../../people/page/avatar.ts';
import { faultLine } from '../../people/page/dialog.ts';
import { openTableRecord, showTables } from '../../tables/page/panel.ts';
import type { ViewState } from '../test-user.ts';
import { openAssignments, openInbox, openInvitedBoards, openTestUsers } from './dialogs.ts';

let entry: HTMLElement | undefined;
let banner: HTMLElement | undefined;

export function installTestUsers(): void {
  bottomBars.add(() => banner ?? null);
  const look = oneForAll(show);
  board.onTestUserIdentity(() => void look());
  board.onTestUserRecord(({ tableId, recordId }) => void run(openTableRecord)(tableId, recordId));
  board.onTestUserBoard(({ error }) => {
    if (error) toast(error, true);
    else void run(showTables)();
  });
  board.onTestUserReturn(prepareTestUserReturn);
  void look();
}

/** The core asks for it before the view ends. Whatever can't be saved keeps it open. */
async function prepareTestUserReturn(): Promise<boolean> {
  if (document.activeElement instanceof HTMLElement) document.activeElement.blur();
  await prepareCanvasUpdate();
  // The board closes with changes of its tables under way; here nobody might come back to them.
  const { hasPendingChanges } = await import('../../tables/page/rest.ts');
  return !hasPendingChanges();
}

async function show(): Promise<void> {
  const state = await call(board.testUsers('state')).catch(() => undefined);
  banner?.remove();
  if (state?.isView) banner = viewBanner(state);
  if (!state?.isOwner) {
    entry?.remove();
    entry = undefined;
  } else entry ??= addMenuEntry('desktop-test-users', 'Test users', run(openTestUsers));
}

function viewBanner({ user, unavailable }: ViewState): HTMLElement {
  const fault = faultLine(unavailable);
  const element = make(
    'section',
    { className: 'test-user-banner vq-bar', ariaLabel: 'Test-user view' },
    avatar(user),
    make('strong', { dir: 'auto' }, `Viewing as ${isolated(user.name)}`),
    fault,
    fault.button('My notifications', () => openInbox()),
    fault.button('My assignments', openAssignments),
    fault.button('Invited boards', openInvitedBoards),
    fault.button('Return to my account', () => call(board.testUsers('return'))),
  );
  document.body.classList.add('test-user-view');
  document.body.dataset['title'] = `Test user · ${isolated(user.name)} · Quillfen`;
  document.title = document.body.dataset['title'];
  document.body.append(element);
  return element;
}
