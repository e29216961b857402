// Asks of a board, which has no `kind`, and of a conversation alike.

import type { Result } from '../../bridge/bridge.ts';
import { call } from '../../page/results.ts';
import type { PlaceActions } from '../requests.ts';

type Ask = (action: string, data: object) => Promise<Result<never>>;

export function askPlace<Action extends keyof PlaceActions>(
  action: Action,
  { id, kind }: { id: string; kind?: 'direct' | 'group' | undefined },
  ...[data]: Parameters<PlaceActions[Action]>
): Promise<ReturnType<PlaceActions[Action]>> {
  const [ask, place] = kind ? [board.direct as Ask, { conversationId: id }] : [board.chat as Ask, { boardId: id }];
  return call(ask(action, { ...data, ...place }));
}
