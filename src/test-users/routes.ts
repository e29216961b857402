// What the online service answers about test users.

import { type Done, get, post } from '../bridge/route.ts';
import type { MemberNotification } from '../cloud/notification.ts';
import type { Assignments, BoardAccess, InvitedBoard, TestUsers } from './test-user.ts';

/** Only for the owner of the workspace, but for the last two, which test users ask in their own name. */
export const testUserRoutes = {
  all: get('/api/test-users')<{ answer: TestUsers }>(),
  /** Makes the six, if there are none. */
  create: post('/api/test-users', 'again')<{ body: object; answer: TestUsers }>(),
  setMembership: post('/api/test-users/:user/membership', 'in turn')<{
    body: { boardId: string; role: BoardAccess };
    answer: Done;
  }>(),
  inbox: get('/api/test-users/:user/inbox')<{ answer: { notifications: MemberNotification[] } }>(),
  read: post('/api/test-users/:user/read', 'in turn')<{ body: { id: string; unread?: boolean }; answer: Done }>(),
  /** A sign-in as that test user. */
  view: post('/api/test-users/:user/view')<{
    body: object;
    answer: { user: { id: string; name: string; avatar: string }; token: string };
  }>(),
  assignments: get('/api/test-users/self/assignments')<{ answer: Assignments }>(),
  boards: get('/api/test-users/self/boards')<{ answer: { boards: InvitedBoard[] } }>(),
};
