// What nobody misses in the first moment of the board's page.

import { installObjectLinks } from '../../canvas/page/commands/object-link.ts';
import { installRecoveries } from '../../canvas/page/commands/recoveries.ts';
import { installReviewBadge } from '../../canvas/page/panels/review-badge.ts';
import { installRowTags } from '../../canvas/page/panels/row-tags.ts';
import { installShapePicker } from '../../canvas/page/panels/shape-picker.ts';
import { installToolCursor } from '../../canvas/page/panels/tool-cursor.ts';
import { installMemoryMeter } from '../../chrome/page/memory-meter.ts';
import { toast } from '../../page/toast.ts';
import { installBugReport } from '../../reports/page/reports.ts';
import { installTestUsers } from '../../test-users/page/test-users.ts';
import { installUpdates } from '../../updates/page/updates.ts';

/**
 * Puts the late parts in place in one go. `start.ts` reaches it by an `import()` inside `later`; a
 * static import there would load all of this with the first parts. If one of these calls throws,
 * those below it don't run.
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
  // Wrapped in a function, so that the toast gets its own second argument and nothing else of the
  // event.
  board.onUsageAlert((text) => toast(text, true));
}
