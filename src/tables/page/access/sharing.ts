// Which records and fields the members of another board may read. Only the owner decides it.

import { isolated } from '../../../model/isolated.ts';
import { button, cancelButton, openDialog } from '../../../page/dialog.ts';
import { make } from '../../../page/elements.ts';
import { icon } from '../../../page/icons.ts';
import { fillSelect, labelled, selectOf, ticked } from '../../../page/inputs.ts';
import { attempt, pressedOnce } from '../../../page/results.ts';
import { toast } from '../../../page/toast.ts';
import { folded } from '../../../text/folded.ts';
import type { TableGrant } from '../../changes/requests.ts';
import { shareableTypes } from '../../field-types.ts';
import { place, table } from '../state/tables.ts';
import { titleOf } from '../views/kanban-card.ts';
import { askTeam } from './ask-team.ts';

const text =
  'Share selected records and fields with one destination board. Everyone who can access that destination can read these fields. Team-visible destinations include workspace members, and require explicit confirmation. No source-board access is granted. Future records are not included automatically. Calculated source fields and media are excluded.';

/**
 * Shows the dialog at once from the open table and fills in the destinations and existing grants
 * when the service answers. The source table's id is fixed here, so a later save names the table
 * the dialog was opened for.
 */
export function openSharing(): void {
  const { id: sourceTable, columns, rows } = table();
  const error = make('p', { className: 'field-error', role: 'alert' });
  // Failures of saving, revoking and loading all end in the same error line. The inner `text` is
  // that message and hides the constant of the same name.
  const trying = (work: () => unknown): Promise<boolean> => attempt((text) => (error.textContent = text), work);
  const press = (work: () => unknown) => (from: HTMLButtonElement) => pressedOnce(from, () => trying(work));

  const destination = selectOf([['', 'Choose…']]);
  // The ids of the team-visible boards. Empty until the boards have been read, then replaced as a
  // whole.
  let open: ReadonlySet<string> = new Set();
  const confirm = make('input', { type: 'checkbox' });
  const confirmation = ticked(
    'Confirm sharing these fields with everyone who can access a team-visible destination',
    confirm,
  );
  // Consent holds for one destination only, so every change of destination clears the tick. The
  // box shows only where the chosen board is team-visible.
  const askAgain = (): void => {
    confirm.checked = false;
    confirmation.hidden = !open.has(destination.value);
  };
  destination.addEventListener('change', askAgain);
  // Called once by hand, as no change event has happened yet: with `open` still empty, the
  // confirmation starts hidden.
  askAgain();

  // The first column counts as the primary one. It is offered whatever its type, while the others
  // need a shareable type.
  const [primary] = columns;
  const fields = columns
    .filter((column) => column === primary || shareableTypes.has(column.type))
    .map((column) => {
      // Ticked and disabled, so the primary field's id is part of every grant saved here.
      const isPrimary = column === primary;
      return { column, box: make('input', { type: 'checkbox', checked: isPrimary, disabled: isPrimary }) };
    });

  // The choice lives here and not in the checkboxes, because each search replaces those. A record
  // ticked before a search stays chosen while it is hidden.
  const chosen = new Set<string>();
  // Titles are worked out once, so that typing in the search only filters them.
  const titles = rows.map((row) => ({ id: row.id, title: titleOf(row) }));
  const search = make('input', {
    type: 'search',
    placeholder: 'Find source records',
    ariaLabel: 'Find source records',
  });
  const list = make('div', { className: 'project-ticks share-records' });
  const draw = (): void => {
    const wanted = folded(search.value);
    list.replaceChildren(
      ...titles
        .filter(({ title }) => folded(title).includes(wanted))
        .map(({ id, title }) => {
          // A box drawn again takes its tick from `chosen`, and its change handler writes back to
          // it.
          const box = make('input', { type: 'checkbox', checked: chosen.has(id) });
          box.addEventListener('change', () => (box.checked ? chosen.add(id) : chosen.delete(id)));
          return ticked(title, box);
        }),
    );
  };
  search.addEventListener('input', draw);
  draw();
  const all = button('Select all current records', () => {
    // Ignores the search: with 3 of 50 records showing, all 50 are chosen. Drawing again then
    // ticks the boxes in view.
    for (const { id } of table().rows) chosen.add(id);
    draw();
  });

  const save = button(
    'Save sharing grant',
    press(async () => {
      // For a private destination the confirmation is hidden and unticked, so `confirmTeam` is
      // false there.
      const grant = {
        sourceTable,
        destinationBoard: destination.value,
        recordIds: [...chosen],
        fieldIds: fields.flatMap(({ column, box }) => (box.checked ? [column.id] : [])),
        confirmTeam: confirm.checked,
      };
      // A refusal throws here, before the dialog closes, so the user's choices stay and the error
      // line tells why.
      await askTeam('tables-reference-grant', { grant });
      dialog.close();
      toast('Selected source records and fields are shared with that board.');
    }),
    { className: 'primary' },
  );

  const grants = make('div', { className: 'share-grants' });
  const grantLine = ({ id, destination_name, recordIds, fieldIds }: TableGrant): HTMLElement => {
    const revoke = button(
      'Revoke sharing',
      press(async () => {
        await askTeam('tables-revoke-sharing', { grantId: id });
        // `line` is declared further down. That works because this runs on a press, long after the
        // line has been made. It goes only once the service has revoked the grant.
        line.remove();
        toast('Sharing revoked. Existing destination links are retained but unavailable.');
      }),
    );
    revoke.className = 'small';
    const what = `${isolated(destination_name)} · ${recordIds.length} records · ${fieldIds.length} fields`;
    const line = make('div', {}, make('span', { className: 'one-line', dir: 'auto' }, what), revoke);
    return line;
  };

  const dialog = openDialog(
    'Share reference records',
    make('p', {}, text),
    labelled('Destination board', destination),
    confirmation,
    make('h3', {}, 'Shared fields'),
    make(
      'div',
      { className: 'project-ticks share-fields' },
      ...fields.map(({ column, box }) => ticked(column.name, box)),
    ),
    make('h3', {}, 'Shared records'),
    make('label', { className: 'project-find' }, icon('search'), search),
    ...[list, all, grants, error, make('footer', {}, cancelButton('Close'), save)],
  );
  dialog.classList.add('medium', 'share-dialog');

  // Not awaited, so the dialog can be used while this loads. `trying` is there to put a failure
  // into the error line.
  void trying(async () => {
    const boards = await askTeam('related-boards');
    const here = table();
    // Another table may have been opened during the request. Its dialog is then out of date and is
    // left unfilled.
    if (here.id !== sourceTable) return;
    // Has to be set before the choices are filled, since their labels read it to say team-visible
    // or private.
    open = new Set(boards.flatMap(({ id, visibility }) => (visibility === 'team' ? [id] : [])));
    // Leaves out the board itself and selects the empty choice, so that a destination has to be
    // picked on purpose.
    fillSelect(
      destination,
      [
        ['', 'Choose…'],
        ...boards
          .filter(({ id }) => id !== place!.key)
          .map(({ id, name }): [string, string] => [
            id,
            `${isolated(name)} (${open.has(id) ? 'Team-visible' : 'Private'})`,
          ]),
      ],
      '',
    );
    // The answer can hold grants of other tables, so only those whose source is this one get a
    // line.
    const found = await askTeam('tables-reference-grants');
    grants.append(...found.grants.filter((grant) => grant.source_table === sourceTable).map(grantLine));
  });
}
