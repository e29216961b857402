// Six identities of the workspace that are nobody: its owner sees boards with their eyes.

import type { MemberNotification } from '../cloud/notification.ts';

export const boardAccess = {
  remove: 'No invitation',
  viewer: 'Viewer',
  assigned: 'Update assigned work',
  editor: 'Editor',
} as const;
export type BoardAccess = keyof typeof boardAccess;

export type TestUser = {
  id: string;
  name: string;
  avatar: string;
  memberships: { boardId: string; role: Exclude<BoardAccess, 'remove'> }[];
};
export type TestUsers = { users: TestUser[]; boards: { id: string; name: string }[] };

export type Assignments = {
  records: {
    boardId: string;
    boardName: string;
    tableId: string;
    tableName: string;
    recordId: string;
    title: string;
  }[];
  tasks: { boardName: string; title: string; completed: boolean }[];
  /** There are more of a kind than are named here. */
  truncated: boolean;
};
export type InvitedBoard = { id: string; name: string; access: string };

export type ViewState = {
  /** This application shows the view of a test user. */
  isView: boolean;
  user: { id: string; name: string; avatar: string };
  isOwner: boolean;
  /** Why the view can't work. */
  unavailable?: string;
};

type OfUser<Data = unknown> = { userId: string } & Data;
/** What the page may ask; those with `userId` only outside a view, where the owner means one of them. */
export type TestUserActions = {
  state(): ViewState;
  list(): TestUsers;
  create(): TestUsers;
  membership(data: OfUser<{ boardId: string; role: BoardAccess }>): unknown;
  inbox(data: Partial<OfUser>): { notifications: MemberNotification[] };
  read(data: Partial<OfUser> & { id: string; unread: boolean }): unknown;
  'open-notification'(data: Partial<OfUser> & { id: string }): { opened: boolean };
  view(data: OfUser<{ boardId?: string }>): { opened: true };
  assignments(): Assignments;
  boards(): { boards: InvitedBoard[] };
  open(data: { boardId: string; tableId?: string; recordId?: string }): undefined;
  return(): { ok: true };
};

export type RecordReference = { tableId: string; recordId: string; boardId?: string };
