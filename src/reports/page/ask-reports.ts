/*
 * Ties an action's name to the types of its data and answer; the cast is unchecked.
 */
import { call } from '../../page/results.ts';
import type { ReportRequests } from '../report.ts';

export const askReports = <Name extends keyof ReportRequests>(
  action: Name,
  data?: ReportRequests[Name][0],
): Promise<ReportRequests[Name][1]> => call(board.bugReport(action, data)) as Promise<ReportRequests[Name][1]>;
