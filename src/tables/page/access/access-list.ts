// Following the schedule elsewhere, and what only the owner decides.

import type { TableEntry } from '../chrome/block.ts';
import { isLocked, state } from '../state/tables.ts';
import { startField } from '../views/schedule.ts';
import { openCalendarSync } from './calendar-sync.ts';
import { openSharing } from './sharing.ts';
import { openWorkSettings } from './work-settings.ts';

/**
 * Wraps an entry so that it answers undefined unless the access in `state` is owner. The check
 * runs whenever the entry is called, so it follows the access of that moment.
 */
const forOwner =
  (entry: TableEntry): TableEntry =>
  () =>
    state?.access === 'owner' ? entry() : undefined;

/**
 * An entry is a function so that its disabled state is worked out anew on each call.
 */
export const accessEntries: readonly TableEntry[] = [
  () => ({
    ...{ label: 'Calendar sync…', icon: 'calendar', run: openCalendarSync },
    isDisabled: isLocked() || !startField(),
  }),
  forOwner(() => ({ label: 'Assigned-work settings…', icon: 'user', run: openWorkSettings })),
  forOwner(() => ({ label: 'Share reference records…', icon: 'share', run: openSharing })),
];
