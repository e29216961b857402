// What rings: the notifications of the board, and whether they make a sound.

import { hearAll } from '../../../page/announcement.ts';
import { make } from '../../../page/elements.ts';
import { iconButton } from '../../../page/icons.ts';
import { newsChanged, preferences, preferencesChanged, setPreferences, unreadOn } from '../../../people/page/news.ts';
import { showNotifications } from '../../../people/page/notifications.ts';
import { context, contextChanged, runInChat } from '../state.ts';

export function bellButton(): HTMLElement {
  const button = make('button', { type: 'button' });
  const draw = (): void => {
    // Only a board's chat, which has no `kind`, has a count here. Between people, or without a
    // context, it is 0 and the button loses its mark.
    const unread = context && !context.kind ? unreadOn(context.id) : 0;
    iconButton(button, 'bell', unread ? `Notifications (${unread} unread)` : 'Notifications');
    button.classList.toggle('unread', unread > 0);
  };
  button.addEventListener('click', runInChat(showNotifications));
  hearAll([newsChanged, contextChanged], draw);
  draw();
  return button;
}

/**
 * The icon shows the present state and the label what a click will do: with sounds on, it is
 * "sound", "Mute …" and not pressed.
 */
export function soundButton(): HTMLElement {
  const button = make('button', { type: 'button' });
  const draw = (): void => {
    const { sounds } = preferences();
    iconButton(button, sounds ? 'sound' : 'mute', `${sounds ? 'Mute' : 'Unmute'} chat and mention sounds`);
    button.ariaPressed = String(!sounds);
  };
  // The preference is read at the click, so a change made elsewhere is respected. The button is
  // redrawn by `preferencesChanged`, not from here.
  button.onclick = runInChat(() => setPreferences({ sounds: !preferences().sounds }));
  preferencesChanged.hear(draw);
  draw();
  return button;
}
