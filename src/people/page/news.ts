// The member's notifications, as the core tells them to every page that shows them. Whoever imports this hears them.

import type { MemberNotification } from '../../cloud/notification.ts';
import { announcement } from '../../page/announcement.ts';
import { call } from '../../page/results.ts';
import type { Preferences, ShownNotifications } from '../requests.ts';

let shown: ShownNotifications = { notifications: [], me: null, isUnread: false };
export const newsChanged = announcement();

/** The newest first, from all boards. */
export const notifications = (): readonly MemberNotification[] => shown.notifications;
/** The signed-in member's id, if there is one. */
export const signedIn = (): string | null => shown.me;
/** Of all boards and conversations. */
export const isUnread = (): boolean => shown.isUnread;
/** How many of a board, or of all, nobody has opened yet. */
export const unreadOn = (boardId?: string): number =>
  shown.notifications.filter(({ read_at, board_id }) => !read_at && (!boardId || board_id === boardId)).length;

let chosen: Preferences = { enabled: false, sounds: true, callSounds: true };
export const preferencesChanged = announcement();
export const preferences = (): Preferences => chosen;
/** Every window hears of it. */
export const setPreferences = (next: Partial<Preferences>): Promise<void> =>
  call(board.notifications('preferences', next));

/** The user has opened one, and its board shows. Whoever knows what it is about shows that. */
export const notificationOpened = announcement<MemberNotification>();
export const openNotification = (id: string): Promise<void> => call(board.notifications('open', { id }));

function prefer(next: Preferences): void {
  chosen = next;
  preferencesChanged.tell();
}

board.onNotifications((news) => {
  shown = news;
  newsChanged.tell();
});
board.onSoundSettings(prefer);
board.onNotificationOpened(notificationOpened.tell);
call(board.notifications('settings')).then(prefer, () => {});
