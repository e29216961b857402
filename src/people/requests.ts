// What pages ask and hear about notifications, through `board.notifications(action, data)`.

import type { MemberNotification } from '../cloud/notification.ts';

export type Preferences = {
  /** Notices of the system. */
  enabled: boolean;
  /** For new mentions, tasks and messages. */
  sounds: boolean;
  /** While a call rings. */
  callSounds: boolean;
};

export type NotificationActions = {
  settings: [data: object, answer: Preferences];
  /** As the online service has it now. */
  list: [data: object, answer: Preferences & { notifications: MemberNotification[] }];
  /** Those that are named. */
  preferences: [data: Partial<Preferences>, answer: undefined];
  /** Marks it as read, and shows what it is about. */
  open: [data: { id: string }, answer: undefined];
};
export type NotificationRequest = { readonly [field: string]: unknown };

export type ShownNotifications = {
  notifications: MemberNotification[];
  /** Whose they are; null while nobody is signed in. */
  me: string | null;
  /** There is anything unread, conversations included. */
  isUnread: boolean;
};
