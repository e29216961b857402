// Whose service a sign-in leads to: the field for the link of an invitation, and the team that takes its place.

import { sentence } from '../../../bridge/bridge.ts';
import { byId, make } from '../../../page/elements.ts';
import { call } from '../../../page/results.ts';
import type { Team, TeamActions } from '../../home-bridge.ts';
import { readTeamLink } from '../../team-link.ts';

const field = byId<HTMLInputElement>('invitation');
let changed = (): void => {};
/** The last link that was looked at, and whether it led to a team. */
let checked: { link: string; isTaken: Promise<boolean> } | undefined;

function say(words: string | Node = '', isWrong = false): void {
  const status = byId('invitation-status');
  status.replaceChildren(words);
  status.classList.toggle('field-error', isWrong);
  field.classList.toggle('invalid', isWrong);
}

const link = (label: string, action: 'leave' | 'return'): HTMLElement =>
  make('button', { type: 'button', className: 'inline', onclick: () => void ask(action) }, label);

function show({ name, last }: Team): void {
  field.hidden = !!name;
  const address = byId('team-address');
  address.hidden = !name;
  address.replaceChildren(
    ...['Your team is at ', make('strong', {}, name), '.', make('br')],
    link('Back to this computer’s own boards', 'leave'),
  );
  say(!name && last ? link(`Back to ${last}`, 'return') : '');
}

/** Answers whether it could be done; if not, the line below the field says why. */
async function ask(...[action, data]: [keyof TeamActions, string?]): Promise<boolean> {
  try {
    show(await call(action === 'join' ? welcome.team(action, data!) : welcome.team(action)));
    if (action !== 'look') {
      changed();
      field.value = '';
      byId(field.hidden ? 'signin' : 'invitation').focus();
    }
    return true;
  } catch (error) {
    say(sentence(error), true);
    return false;
  }
}

/** Goes where the link in the field leads. Answers false when it leads nowhere. */
export async function followInvitation(): Promise<boolean> {
  const pasted = field.hidden ? '' : field.value.trim();
  if (!pasted) return true;
  if (checked?.link !== pasted) {
    say('Checking the link…');
    checked = { link: pasted, isTaken: ask('join', pasted) };
  }
  const { isTaken } = checked;
  return isTaken.finally(() => (checked = undefined));
}

/** `onChange` hears when a sign-in leads elsewhere. */
export function installTeam(onChange: () => void): void {
  changed = onChange;
  field.addEventListener('input', (event) => {
    say();
    // Whoever writes an address by hand says when it is whole.
    const isWritten = /^(insertText|delete)/.test((event as InputEvent).inputType);
    if (!isWritten || readTeamLink(field.value)?.invited) void followInvitation();
  });
  field.addEventListener('change', () => void followInvitation());
  void ask('look');
}
