// What the pages of calls ask of the core.

import type { BridgeObject } from '../../bridge/bridge.ts';
import { call } from '../../page/results.ts';
import type { CallActions, callBridge as CallBridge, DirectCallActions, directCallBridge } from '../bridge.ts';

/**
 * Each name must be the one that the core gives the bridge when it opens the window. A page has
 * only the bridge of its own kind of call.
 */
declare const callBridge: BridgeObject<typeof CallBridge>;
declare const privateCall: BridgeObject<typeof directCallBridge>;

/**
 * The action's name picks a pair: its first type is what is sent, its second what comes back.
 */
export const askCall = <Action extends keyof CallActions>(
  action: Action,
  data?: CallActions[Action][0],
): Promise<CallActions[Action][1]> => call(callBridge.action(action, data)) as Promise<CallActions[Action][1]>;

export const askDirectCall = <Action extends keyof DirectCallActions>(
  action: Action,
  data?: DirectCallActions[Action][0],
): Promise<DirectCallActions[Action][1]> =>
  call(privateCall.action(action, data)) as Promise<DirectCallActions[Action][1]>;
