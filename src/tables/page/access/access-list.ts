// The end of the sidebar: following the schedule elsewhere, and what only the owner decides.

import { make } from '../../../page/elements.ts';
import type { Block } from '../chrome/order.ts';
import { isLocked, state } from '../state/tables.ts';
import { startField } from '../views/schedule.ts';
import { sideAction } from '../views/side-action.ts';
import { openCalendarSync } from './calendar-sync.ts';
import { openSharing } from './sharing.ts';
import { openWorkSettings } from './work-settings.ts';

export function accessList(): Block {
  const sync = sideAction('calendar', 'Calendar sync…', openCalendarSync);
  const work = sideAction('user', 'Assigned-work settings…', openWorkSettings);
  const share = sideAction('share', 'Share reference records…', openSharing);
  const element = make('section', { ariaLabel: 'Schedule' }, make('h4', {}, 'Schedule'), sync, work, share);
  return {
    element,
    draw() {
      element.hidden = !state?.table;
      if (!state?.table) return;
      sync.disabled = isLocked() || !startField();
      work.hidden = share.hidden = state.access !== 'owner';
    },
  };
}
