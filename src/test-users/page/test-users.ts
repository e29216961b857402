// For the owner of the workspace, the way to its test users; within the view of one of them, the banner that says so.

import { sentence } from '../../bridge/bridge.ts';
import { prepareCanvasUpdate } from '../../canvas/page/commands/settle.ts';
import { isolated } from '../../model/isolated.ts';
import { make } from '../../page/elements.ts';
import { icon } from '../../page/icons.ts';
import { call, run } from '../../page/results.ts';
import { bottomBars, toast } from '../../page/toast.ts';
import { avatar } from '../../people/page/avatar.ts';
import { openTableRecord, showTables } from '../../tables/page/panel.ts';
import type { ViewState } from '../test-user.ts';
import { openAssignments, openInbox, openInvitedBoards, openTestUsers } from './dialogs.ts';

let entry: HTMLElement | undefined;
let banner: HTMLElement | undefined;

export function installTestUsers(): void {
  bottomBars.add(() => banner ?? null);
  let running: Promise<void> | undefined;
  let isDue = false;
  const look = async (): Promise<void> => {
    isDue = !!running;
    if (running) return;
    running = show();
    await running;
    running = undefined;
    if (isDue) await look();
  };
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
  } else if (!entry) {
    entry = make(
      'button',
      { id: 'desktop-test-users', className: 'vq-menu-row', type: 'button', role: 'menuitem', title: 'Test users' },
      icon('people'),
      make('span', { className: 'vq-menu-label' }, 'Test users'),
    );
    entry.addEventListener('click', run(openTestUsers));
    document.querySelector('#header-controls > .vq-menu-group:last-child')!.append(entry);
  }
}

function viewBanner({ user, unavailable }: ViewState): HTMLElement {
  const fault = make('span', { className: 'field-error', role: 'alert' }, unavailable ?? '');
  const button = (label: string, press: () => unknown): HTMLButtonElement =>
    make(
      'button',
      {
        type: 'button',
        onclick: async () => {
          fault.textContent = '';
          try {
            await press();
          } catch (error) {
            fault.textContent = sentence(error);
          }
        },
      },
      label,
    );
  const element = make(
    'section',
    { className: 'test-user-banner vq-bar', ariaLabel: 'Test-user view' },
    avatar(user),
    make('strong', { dir: 'auto' }, `Viewing as ${isolated(user.name)}`),
    fault,
    button('My notifications', () => openInbox()),
    button('My assignments', openAssignments),
    button('Invited boards', openInvitedBoards),
    button('Return to my account', () => call(board.testUsers('return'))),
  );
  document.body.classList.add('test-user-view');
  document.body.dataset['title'] = `Test user · ${isolated(user.name)} · Quillfen`;
  document.title = document.body.dataset['title'];
  document.body.append(element);
  return element;
}
