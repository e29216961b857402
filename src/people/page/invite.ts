// Asks members of a board to join its call.

import { make } from '../../page/elements.ts';
import { call } from '../../page/results.ts';
import { avatar } from './avatar.ts';
import { faultLine, fillLater, openPeopleDialog } from './dialog.ts';

/**
 * The dialog opens at once and gets its form when the members are there. If they can't be loaded,
 * fillLater offers to try again.
 */
export function inviteToCall(boardId: string): void {
  const dialog = openPeopleDialog('Invite people to this call');
  void fillLater(
    dialog,
    'Loading people…',
    () => call(board.chat('members', { boardId })),
    ({ members, me }) => {
      const others = members.filter(({ id }) => id !== me);
      // In the same order as others: the labels below find their box by its position.
      const boxes = others.map(({ id }) => make('input', { type: 'checkbox', value: id }));
      const fault = faultLine();
      const send = make('button', { type: 'submit', className: 'primary' }, 'Send invitations');
      const showSend = (): void => void (send.disabled = !boxes.some(({ checked }) => checked));
      // Nothing is ticked yet, so the button starts out disabled.
      showSend();
      const form = make(
        'form',
        {},
        make(
          'div',
          { className: 'people-checks is-long' },
          ...others.map((person, at) =>
            make('label', {}, boxes[at]!, avatar(person), make('span', { dir: 'auto' }, person.name)),
          ),
        ),
        fault,
        make('footer', {}, send),
      );
      // Changes of the boxes bubble up to the form, so one listener serves them all.
      form.addEventListener('change', showSend);
      form.addEventListener('submit', async (event) => {
        event.preventDefault();
        const users = boxes.flatMap(({ checked, value }) => (checked ? [value] : []));
        // After a failure the dialog stays open with its ticks and the reason above the button,
        // and the same people can be asked again.
        if (await fault.attempt(() => call(board.chat('invite-call', { boardId, users })), send)) dialog.close();
      });
      dialog.append(others.length ? form : make('p', {}, 'Nobody else is on this board yet.'));
    },
  );
}
