// What the windows that show notifications have in their bridge objects. All of them call that object `board`.

import { event, request } from '../bridge/bridge.ts';
import type { MemberNotification } from '../cloud/notification.ts';
import type { NotificationRequest, Preferences, ShownNotifications } from './requests.ts';

export const peopleMembers = {
  /** Typed by `askNotifications` in src/people/page. */
  notifications: request<[action: string, data?: NotificationRequest], unknown>('board-notifications'),
  /** The whole list, whenever something in it has changed. */
  onNotifications: event<ShownNotifications>('board-notifications'),
  onSoundSettings: event<Preferences>('notification-sound-settings'),
  /** The user has opened one; its board shows, or is about to. */
  onNotificationOpened: event<MemberNotification>('notification-open'),
};
