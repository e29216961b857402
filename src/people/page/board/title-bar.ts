// The bell, the user's own picture, and the mark on the window's button in the taskbar.

import { command } from '../../../canvas/page/panels/buttons.ts';
import type { Profile } from '../../../cloud/routes.ts';
import { byId, make } from '../../../page/elements.ts';
import { iconButton } from '../../../page/icons.ts';
import { call } from '../../../page/results.ts';
import { openPeopleDialog } from '../dialog.ts';
import { isUnread, newsChanged, signedIn, unreadOn } from '../news.ts';
import { showNotifications } from '../notifications.ts';
import { openMyProfile, profileChanged } from '../profile.ts';

export function installTitleBar(): void {
  const bell = byId('board-notifications');
  command('board-notifications', showNotifications);
  command('top-profile', showOwnProfile);

  const mark = document.querySelector<HTMLLinkElement>('link[rel="icon"]');
  const plain = mark?.href ?? '';
  const disc = encodeURIComponent('<circle cx="27" cy="27" r="9" fill="#b7ee85"/>');
  // The disc goes in before the closing tag, which $& puts back. This needs an icon whose address
  // ends in that encoded tag; with another one nothing is replaced, and marked is the same as
  // plain.
  const marked = plain.replace(/%3C\/svg%3E$/i, `${disc}$&`);

  // Whose picture is in the bar. It starts as null, so nothing is requested while nobody is signed
  // in.
  let who: string | null = null;
  const draw = (): void => {
    const count = unreadOn();
    bell.hidden = !signedIn();
    iconButton(bell, 'bell', count ? `Notifications (${count} unread)` : 'Notifications');
    bell.classList.toggle('has-unread', count > 0);
    if (mark) mark.href = isUnread() ? marked : plain;
    // News comes far more often than another member signs in, and the picture is requested just
    // for the latter.
    if (who === signedIn()) return;
    who = signedIn();
    void drawPicture();
  };
  newsChanged.hear(draw);
  // The member is the same here, so draw would not ask again.
  profileChanged.hear(() => void drawPicture());
  draw();
}

async function drawPicture(): Promise<void> {
  const who = signedIn();
  const answer = who && (await call(board.accountProfile('get')).catch(() => undefined));
  // Somebody else may have signed in, or out, during the request. That change has started a
  // request of its own.
  if (who !== signedIn()) return;
  // Object turns a missing answer into an empty object: after a failure, or signed out, there is
  // no avatar and the icon stays.
  const { avatar } = Object((answer as { profile?: Profile } | undefined)?.profile) as Partial<Profile>;
  const button = iconButton(byId('top-profile'), 'user', 'Your profile')!;
  if (avatar) button.replaceChildren(make('img', { src: avatar, alt: '', draggable: false }));
}

function showOwnProfile(): unknown {
  // Home asks them to sign in, and shows the profile then.
  if (!signedIn()) return call(board.profile());
  const dialog = openPeopleDialog('Your profile', 'profile large');
  const button = byId('top-profile').getBoundingClientRect();
  dialog.classList.add('is-below');
  dialog.style.setProperty('--top', `${button.bottom + 8}px`);
  // Measured from the right edge: a button that ends at 1180 in a window 1200 wide gives 20px.
  dialog.style.setProperty('--right', `${innerWidth - button.right}px`);
  return openMyProfile(dialog);
}
