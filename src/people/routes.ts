// What the online service answers about the people of a board: who they are, what they ask of each other, and what is new.

import { type Done, get, patch, post } from '../bridge/route.ts';
import type { MemberNotification } from '../cloud/notification.ts';
import type { Profile } from '../cloud/routes.ts';
import type { Participant, Presence, Report } from './presence.ts';
import type { NewTask, Task } from './task.ts';

/** Who may open a board, and who is on it now. */
export const peopleRoutes = {
  members: get('/api/boards/:board/social/members')<{ answer: { members: Profile[]; me: string } }>(),
  /** The caller is among them. */
  presence: post('/api/boards/:board/social/presence')<{ body: Report; answer: { people: Presence[] } }>(),
  /** Of somebody who may open the board; without `user`, one's own. */
  profile: get('/api/boards/:board/social/profile')<{ query: { user?: string }; answer: { profile: Profile } }>(),
  inCall: get('/api/boards/:board/call')<{ answer: { participants: Participant[]; enabled: boolean } }>(),
  inviteToCall: post('/api/boards/:board/social/invite-call')<{ body: { users: readonly string[] }; answer: Done }>(),
};

/** What members ask each other to look at or to do. */
export const taskRoutes = {
  /** The newest first. */
  tasks: get('/api/boards/:board/tasks')<{ answer: { tasks: Task[] } }>(),
  /** The same `id` is the same task, and gets what is new in it. */
  save: post('/api/boards/:board/tasks', 'in turn')<{ body: NewTask; answer: Done }>(),
  setCompleted: patch('/api/boards/:board/tasks/:task', 'in turn')<{ body: { completed: boolean }; answer: Done }>(),
};

export const notificationRoutes = {
  /** Of all boards, the newest first. `me` is the account that they are for. */
  notifications: get('/api/notifications')<{ answer: { me: string; notifications: MemberNotification[] } }>(),
  read: post('/api/notifications/read', 'in turn')<{ body: { id: string; unread?: boolean }; answer: Done }>(),
};
