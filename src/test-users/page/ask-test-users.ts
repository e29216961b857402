/*
 * Passes an action and its data to the core, typing data and answer by the action's name.
 */
import { call } from '../../page/results.ts';
import type { TestUserRequests } from '../test-user.ts';

export const askTestUsers = <Name extends keyof TestUserRequests>(
  action: Name,
  data?: TestUserRequests[Name][0],
): Promise<TestUserRequests[Name][1]> => call(board.testUsers(action, data)) as Promise<TestUserRequests[Name][1]>;
