// What the windows that show notifications have in their bridge objects. All of them call that object `board`.

import { actions, event } from '../bridge/bridge.ts';
import type { MemberNotification } from '../cloud/notification.ts';
import type { NotificationActions, Preferences, ShownNotifications } from './requests.ts';

export const peopleMembers = {
  notifications: actions<NotificationActions>('board-notifications'),
  /** The whole list, whenever something in it has changed. */
  onNotifications: event<ShownNotifications>('board-notifications'),
  onSoundSettings: event<Preferences>('notification-sound-settings'),
  /** The user has opened one; its board shows, or is about to. */
  onNotificationOpened: event<MemberNotification>('notification-open'),
};
