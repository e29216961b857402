// The address by which calendars follow a table's schedule.

import { sentence } from '../../../bridge/bridge.ts';
import { button, cancelButton, openDialog } from '../../../page/dialog.ts';
import { make } from '../../../page/elements.ts';
import { labelled, selectOf } from '../../../page/inputs.ts';
import { needsCloud } from '../state/local-store.ts';
import { isLocked, place, table } from '../state/tables.ts';
import { view } from '../state/view.ts';
import { endChoices, startChoices, startField } from '../views/schedule.ts';
import { askTeam } from './ask-team.ts';

/**
 * The table's id is read once, as the dialog opens. Both requests keep naming that table even if
 * another one is opened meanwhile.
 */
export function openCalendarSync(): void {
  const { id: tableId } = table();
  const start = selectOf(startChoices(), startField()?.id);
  const end = selectOf(endChoices(undefined), view.endColumn);
  // One element shows the missing cloud, the address and any failure, so each message takes the
  // place of the one before.
  const status = make('div', { className: 'calendar-address', role: 'status' }, place?.askTeam ? '' : needsCloud);
  const create = button(
    'Create or replace subscription link',
    async () => {
      // Off while the request runs, since a second press would replace the link that the first one
      // is making.
      create.disabled = true;
      try {
        // An empty end date is left out: start `a` with end `''` sends only `startColumn: 'a'`,
        // because spreading an empty string adds nothing.
        const fields = { startColumn: start.value, ...(end.value && { endColumn: end.value }) };
        const { url } = await askTeam('calendar-create', { tableId, ...fields });
        const address = make('input', { value: url, readOnly: true });
        const help =
          'Google: Settings > Add calendar > From URL. Apple Calendar: New calendar subscription (choose iCloud to sync across Apple devices). Outlook: Add calendar > Subscribe from web. Replacing a link stops the previous one.';
        status.replaceChildren(labelled('Subscription URL', address), make('p', {}, help));
      } catch (error) {
        // On a board without the service `askTeam` rejects, so its sentence arrives here as well.
        status.textContent = sentence(error);
      } finally {
        // Runs after a failure too, so that the user can try again.
        create.disabled = false;
      }
    },
    { className: 'primary', disabled: isLocked() || !startField() },
  );
  // Needs no start field, unlike creating: a subscription can be stopped after the schedule's
  // field is gone.
  const disable = button(
    'Disable subscription',
    async () => {
      try {
        await askTeam('calendar-delete', { tableId });
        // Setting the text also removes an address shown above, which no longer works.
        status.textContent = 'Subscription disabled.';
      } catch (error) {
        status.textContent = sentence(error);
      }
    },
    { className: 'danger', disabled: isLocked() },
  );
  const text =
    'Read-only subscription for Google, Apple/iCloud and Outlook. Quillfen controls the dates; your calendar controls refresh timing. Anyone with the link can read the scheduled row names and dates.';
  openDialog(
    'Calendar subscription',
    make('p', { className: 'calendar-terms' }, text),
    make('div', { className: 'field-row' }, labelled('Start/date field', start), labelled('End date field', end)),
    ...[create, status, make('footer', {}, disable, cancelButton('Close'))],
  );
}
