// Where reports go.

import { post } from '../bridge/route.ts';
import type { BugReport, Platform } from './report.ts';

/**
 * The body joins the user's report with the platform the core adds.
 */
export const reportRoutes = {
  send: post('/api/bug-reports', 'again')<{ body: BugReport & Platform; answer: { id: string } }>(),
};
