// The details of a record, beside the view: each field with what changes it. What is typed is stored by itself, and the
// panel closes only once all of it is safe.

import { button } from '../../../page/dialog.ts';
import { make } from '../../../page/elements.ts';
import { onEscape } from '../../../page/escape.ts';
import { holdKeys } from '../../../page/hold-keys.ts';
import type { Column, Row } from '../../table.ts';
import { display } from '../cells/display.ts';
import type { Block } from '../chrome/block.ts';
import { openRecord, openRecordId } from '../state/open-record.ts';
import { flushes, isBusy, retryTables, settledInJournal, table, workspace } from '../state/tables.ts';
import type { Part } from './edited-field.ts';
import { recordParts } from './parts.ts';
import { closeSharedRecord } from './shared-record.ts';
import { sidePanel } from './side-panel.ts';

/**
 * Builds the panel once and keeps its state in the variables below. Each draw compares the open
 * record with what was drawn last: a new record or new columns rebuild the parts, anything else
 * just passes the fresh row to the existing ones. The element's hidden flag doubles as the mark of
 * whether a record is shown.
 */
export function recordDetails(): Block {
  // What is typed next is for the view behind it.
  const close = (): Promise<void> => holdKeys(openRecord(''));
  const panel = sidePanel('Record details', close);
  const { element, body, status, actions } = panel;
  element.hidden = true;
  let parts: readonly Part[] = [];
  let drawn = '';
  let columns: readonly Column[] = [];
  let stopEscape = (): void => {};
  /** The record has gone, but what was typed can still be read and copied. */
  let isLost = false;
  /** By field: why what was typed can't be stored. */
  const faults = new Map<Part, string>();

  const retry = button(
    'Retry save',
    async () => {
      await retryTables();
      say();
    },
    { className: 'small' },
  );
  actions.append(retry);

  // One line has to serve for everything, so the most pressing message wins: a lost record, then
  // the oldest fault, then saving, an error, waiting changes, and last "Saved". With pending 2, no
  // error and no saving under way, it says that the changes are on this device.
  const say = (): void => {
    const { saving = false, pending = 0, error = '' } = workspace?.status ?? {};
    const [fault] = isLost ? ['This record no longer exists.'] : faults.values();
    const isSafe = pending > 0 && !saving;
    status.textContent =
      fault ?? (saving ? 'Saving…' : error || (isSafe ? 'Saved on this device; sync pending.' : 'Saved'));
    status.classList.toggle('field-error', !!fault || !!error);
    retry.hidden = !pending && !error;
    retry.disabled = saving;
  };
  const report = (part: Part, reason?: string): void => {
    if (reason) faults.set(part, reason);
    else faults.delete(part);
    say();
  };

  // Stores the dirty parts one after another, waits for the journal, and then looks again, since
  // storing may itself report a fault. Throwing tells the caller that the record can't be left
  // yet. If the row is gone there is nothing to store into, and it returns without complaint.
  const flushRecord = async (): Promise<void> => {
    const row = table().rows.find(({ id }) => id === openRecordId);
    if (!row) return;
    for (const part of parts) if (part.isDirty?.()) await part.store?.();
    await settledInJournal();
    // The empty default lets this line work when there are no faults. Otherwise the first one
    // gives the field to focus and the text of the error.
    const [[wrong, fault] = []] = faults;
    wrong?.element.querySelector('input')?.focus();
    if (fault || parts.some((part) => part.isDirty?.()))
      throw new Error(fault || 'Finish the record edit before leaving.');
  };

  // The old parts are stopped before they are replaced, and their faults go with them, since those
  // are kept by part. The columns are remembered so that draw can notice a new list by identity.
  const build = (row: Row): void => {
    for (const part of parts) part.stop?.();
    faults.clear();
    ({ columns } = table());
    const made = recordParts(row, report);
    ({ parts } = made);
    body.replaceChildren(...made.elements, make('footer', {}, button('Close', close)));
  };

  // Returns early when already hidden, as draw comes here each time no record is open. Clearing
  // drawn makes the same record count as new when it is opened again.
  const end = (): void => {
    if (element.hidden) return;
    element.hidden = true;
    drawn = '';
    for (const part of parts) part.stop?.();
    parts = [];
    stopEscape();
  };

  // Registered once for the life of the block, so a hidden panel has to be skipped here.
  flushes.add(async () => {
    if (!element.hidden) await flushRecord();
  });

  return {
    element,
    draw() {
      const row = openRecordId ? table().rows.find(({ id }) => id === openRecordId) : undefined;
      if (!row) {
        // A vanished row counts as lost only while the panel is shown for it and some part is
        // still dirty. Then the parts stay as they are; otherwise the panel closes.
        isLost = !element.hidden && !!openRecordId && parts.some((part) => part.isDirty?.());
        if (isLost) {
          say();
          return;
        }
        if (openRecordId && !isBusy()) void openRecord('');
        end();
        return;
      }
      isLost = false;
      // The table's id is part of the key because rows in different tables can share an id such as
      // r1.
      const key = `${table().id}:${row.id}`;
      const isOther = drawn !== key;
      if (isOther || columns !== table().columns) {
        // New columns do not rebuild the parts while one is dirty, as that would throw away what
        // is being typed. The remembered columns stay old in that case, so a later draw tries
        // again.
        if (isOther || !parts.some((part) => part.isDirty?.())) build(row);
      }
      if (isOther) {
        closeSharedRecord();
        body.scrollTop = 0;
        drawn = key;
        // Registered when the panel goes from hidden to shown, not when it moves from one record
        // to another, so that end has a single registration to undo. The element is then shown
        // before it takes the focus, which a hidden one can't.
        if (element.hidden) stopEscape = onEscape(element, () => void close());
        element.hidden = false;
        panel.focus();
      }
      panel.name(table().name, display(row, table().columns[0]!) || 'Untitled');
      for (const part of parts) part.draw(row);
      say();
    },
  };
}
