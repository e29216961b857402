// Following the schedule elsewhere, and what only the owner decides.

import type { TableEntry } from '../chrome/side-actions.ts';
import { isLocked, place, state } from '../state/tables.ts';
import { startField } from '../views/schedule.ts';
import { openCalendarSync } from './calendar-sync.ts';
import { openSharing } from './sharing.ts';
import { openWorkSettings } from './work-settings.ts';

/** What only the online service does is shown on every board, and can be used on a team's. */
const isLocal = (): boolean => !place?.askTeam;

const forOwner =
  (entry: TableEntry): TableEntry =>
  () =>
    state?.access === 'owner' ? entry() : undefined;

export const accessEntries: readonly TableEntry[] = [
  () => ({
    ...{ label: 'Calendar sync…', icon: 'calendar', run: openCalendarSync },
    isDisabled: isLocal() || isLocked() || !startField(),
  }),
  forOwner(() => ({ label: 'Assigned-work settings…', icon: 'user', run: openWorkSettings, isDisabled: isLocal() })),
  forOwner(() => ({ label: 'Share reference records…', icon: 'share', run: openSharing, isDisabled: isLocal() })),
];
