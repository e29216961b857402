// The ways into a report: the title bar's button, Home, and whatever else says where the user was.

import { addCommand } from '../../canvas/page/board/command-table.ts';
import { openReport } from './report-dialog.ts';

export function installBugReport(): void {
  addCommand('report-open', () => openReport());
  addEventListener('open-bug-report', ({ detail }) => {
    const { context } = Object(detail) as { context?: unknown };
    openReport(typeof context === 'string' ? context : '');
  });
  board.onOpenBugReport(() =>
    dispatchEvent(new CustomEvent('open-bug-report', { detail: { context: 'Home boards' } })),
  );
}

declare global {
  interface WindowEventMap {
    'open-bug-report': CustomEvent<unknown>;
  }
}
