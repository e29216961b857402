// What nobody misses in the first moment of the board's page.

import { installMemoryMeter } from '../../chrome/page/memory-meter.ts';
import { toast } from '../../page/toast.ts';
import { installBugReport } from '../../reports/page/reports.ts';
import { installTestUsers } from '../../test-users/page/test-users.ts';
import { installUpdates } from '../../updates/page/updates.ts';
import { installObjectLinks } from './commands/object-link.ts';
import { installRecoveries } from './commands/recoveries.ts';
import { installReviewBadge } from './panels/review-badge.ts';
import { installRowTags } from './panels/row-tags.ts';
import { installShapePicker } from './panels/shape-picker.ts';
import { installToolCursor } from './panels/tool-cursor.ts';

/**
 * Runs the installers one after another and waits for none of them. One that throws ends the run,
 * so those after it and the usage alerts would not be set up.
 */
export function installAtRest(): void {
  installMemoryMeter();
  installToolCursor();
  installShapePicker();
  installReviewBadge();
  installRowTags();
  installObjectLinks();
  installRecoveries();
  installBugReport();
  installUpdates();
  installTestUsers();
  // `board` is a global here, not an import, so it has to exist before this function is called.
  board.onUsageAlert((text) => toast(text, true));
}
