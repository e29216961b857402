// The board's way to the widget service.

import type { Result } from '../../bridge/bridge.ts';
import { call } from '../../page/results.ts';
import type { WidgetAction, WidgetRequests } from '../requests.ts';

export const askWidgets = <Action extends WidgetAction>(
  action: Action,
  ...data: Parameters<WidgetRequests[Action]>
): Promise<ReturnType<WidgetRequests[Action]>> =>
  call(board.widgets(action, ...data) as Promise<Result<ReturnType<WidgetRequests[Action]>>>);
