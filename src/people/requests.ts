// What pages ask and hear about notifications, through `board.notifications(action, data)`.

import type { MemberNotification } from '../cloud/notification.ts';
import type { Profile, ProfileFields } from '../cloud/routes.ts';

export type Preferences = {
  /** Notices of the system. */
  enabled: boolean;
  /** For new mentions, tasks and messages. */
  sounds: boolean;
  /** While a call rings. */
  callSounds: boolean;
};

export type NotificationActions = {
  settings(): Preferences;
  /** As the online service has it now. */
  list(): Preferences & { notifications: MemberNotification[] };
  /** Those that are named. */
  preferences(data: Partial<Preferences>): void;
  /** The user has seen what it is about. */
  read(data: { id: string }): void;
  /** Marks it as read, and shows what it is about. */
  open(data: { id: string }): void;
  /** The user goes on where he is: what he has opened, and what hasn't come yet, need not come any more. */
  stay(): void;
};

/** One's own, of the account. */
export type ProfileActions = {
  get(): { profile: Profile };
  /** Changes the fields that it is given. */
  save(fields: ProfileFields): unknown;
};

export type ShownNotifications = {
  notifications: MemberNotification[];
  /** Whose they are; null while nobody is signed in. */
  me: string | null;
  /** There is anything unread, conversations included. */
  isUnread: boolean;
};
