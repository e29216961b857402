// The account menu of the service's pages, with the accounts of this computer in it. Their own script closes it.

import { make } from '../../page/elements.ts';
import { type IconName, icon } from '../../page/icons.ts';
import { call } from '../../page/results.ts';
import { initials } from '../../text/initials.ts';
import type { Accounts } from '../home-bridge.ts';

/**
 * Rebuilds the menu below the summary out of the nodes it already holds, less a few, plus rows for
 * switching accounts and signing out. Each request goes through `ask`, which puts a refusal into
 * one status line that both views share. Switching replaces the contents with the list of
 * accounts, and the row that leads back puts the first view's own nodes in again.
 */
type Account = Accounts['accounts'][number];

export function setUpAccountMenu(menu: HTMLDetailsElement): void {
  const surface = menu.querySelector<HTMLElement>('summary + *');
  if (!surface) return;
  for (const link of surface.querySelectorAll('a')) if (/connect apple/i.test(link.textContent)) link.remove();
  // The service would end its own session alone.
  surface.querySelector('form[action$="/auth/logout"]')?.remove();
  const status = make('p', { className: 'vq-menu-note', role: 'status' });

  /** A refusal shows here; a change of the account takes the whole page away. */
  const ask = async (...request: Parameters<typeof desk.accounts>): Promise<Accounts | undefined> => {
    status.textContent = '';
    try {
      // The `await` matters: without it a rejection would pass by the `catch` and the status line
      // would stay empty.
      return await call(desk.accounts(...request));
    } catch (error) {
      status.textContent = (error as Error).message;
      return undefined;
    }
  };

  const switching = row('swap', 'Switch account…', async () => {
    const known = await ask('list');
    if (known) showAccounts(known);
  });
  // These are the nodes themselves, not copies, so whatever listens on them still works after a
  // visit to the list of accounts.
  const own = [...surface.childNodes, switching, row('leave', 'Sign out', () => ask('logout')), status];
  surface.replaceChildren(...own);

  function showAccounts({ accounts, current }: Accounts): void {
    const back = row('chevron', 'Account', () => {
      surface!.replaceChildren(...own);
      switching.focus();
    });
    back.classList.add('back');
    surface!.replaceChildren(
      back,
      make('hr'),
      ...accounts.map((account) => accountRow(account, account.id === current, () => ask('switch', account.id))),
      ...(accounts.length ? [make('hr')] : []),
      row('plus', 'Use another account', () => ask('add')),
      status,
    );
    // The row that was pressed has just left the page and taken the focus with it, so the keyboard
    // needs a new place to go on from.
    back.focus();
  }
}

function row(picture: IconName, label: string, action: () => unknown): HTMLButtonElement {
  return make('button', { type: 'button', className: 'vq-menu-row', onclick: action }, icon(picture), label);
}

function accountRow({ name, email }: Account, isCurrent: boolean, choose: () => unknown): HTMLButtonElement {
  // With no name, or one equal to the address, the address becomes the heading and isn't repeated
  // in the small line, which then says "Current" or nothing.
  const hasName = name && name !== email;
  const notes = [
    ...(hasName ? [make('span', { className: 'one-line' }, email)] : []),
    ...(isCurrent ? [hasName ? '\u00a0· Current' : 'Current'] : []),
  ];
  return make(
    'button',
    { type: 'button', className: 'vq-menu-row account-row', disabled: isCurrent, onclick: choose },
    make(
      'span',
      { className: isCurrent ? 'avatar' : 'avatar other', ariaHidden: 'true' },
      initials(hasName ? name : email),
    ),
    make('span', {}, make('strong', {}, hasName ? name : email), make('small', {}, ...notes)),
  );
}
