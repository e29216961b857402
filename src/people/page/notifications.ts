// The list of notifications, and what the user wants to see and hear of them.

import type { MemberNotification } from '../../cloud/notification.ts';
import { isolated } from '../../model/isolated.ts';
import { make } from '../../page/elements.ts';
import { call, pressedOnce } from '../../page/results.ts';
import { assignmentCopy, deed } from '../notification-text.ts';
import type { Preferences } from '../requests.ts';
import { type FaultLine, faultLine, fillLater, openPeopleDialog } from './dialog.ts';
import {
  newsChanged,
  notifications,
  openNotification,
  preferences,
  preferencesChanged,
  setPreferences,
} from './news.ts';

export function showNotifications(): void {
  const dialog = openPeopleDialog('Notifications', 'notifications');
  const fault = faultLine();
  // Asks the core to open one notification, while the dialog stays up to show a failure. If the
  // user closes the dialog before the answer is there, `stay` is sent, and a failure of that is
  // dropped, as no dialog is left to show it in.
  const open = async (id: string): Promise<void> => {
    const stay = (): void => void call(board.notifications('stay')).catch(() => {});
    dialog.addEventListener('close', stay);
    const isOpened = await fault.attempt(() => openNotification(id));
    // Before the `close` below, or a successful opening would itself send `stay`.
    dialog.removeEventListener('close', stay);
    if (isOpened) dialog.close();
  };

  // What `list` answers is not used for the entries: they are drawn from `notifications()`, so
  // that later news is drawn in the same way.
  void fillLater(
    dialog,
    'Loading notifications…',
    () => call(board.notifications('list')),
    () => {
      const list = make('div', { className: 'people-list' });
      const draw = entryList(list, open);
      draw();
      const switches = make('div', { className: 'people-checks' }, ...choices.map((each) => choice(each, fault)));
      dialog.append(switches, make('hr'), list, fault);
      // `hear` answers the function that ends the listening, and the closing of the dialog calls
      // it.
      dialog.addEventListener('close', newsChanged.hear(draw));
    },
  );
}

const choices = [
  ['enabled', 'Desktop notifications'],
  ['sounds', 'Notification sounds'],
  ['callSounds', 'Call sounds'],
] as const;

/**
 * The box keeps no state of its own: it shows what `preferences()` holds, whoever changed it.
 */
function choice([name, label]: readonly [keyof Preferences, string], fault: FaultLine): HTMLLabelElement {
  const box = make('input', { type: 'checkbox' });
  const draw = (): void => void (box.checked = preferences()[name]);
  draw();
  // Ends itself at the first change that comes after the box has left the page.
  const stop = preferencesChanged.hear(() => (box.isConnected ? draw() : stop()));
  box.addEventListener('change', async () => {
    await fault.attempt(() => setPreferences({ [name]: box.checked }));
    // Also after a failure, so that the box goes back to the value that still holds.
    draw();
  });
  return make('label', {}, box, label);
}

/** An entry that stays the same keeps its element, and the focus in it. */
function entryList(list: HTMLElement, open: (id: string) => Promise<void>): () => void {
  let entries = new Map<string, HTMLElement>();
  return () => {
    const next = new Map(
      notifications().map((each) => {
        // The whole content is the key. When `read_at` turns from null to 5 the text differs and a
        // new element is made, while entries with the same text keep theirs.
        const text = JSON.stringify(each);
        return [text, entries.get(text) ?? entry(each, () => open(each.id))];
      }),
    );
    // With the same entries nothing is touched, for `replaceChildren` would take even kept
    // elements out and lose the focus. An empty list goes on: at the first draw both maps are
    // empty, and the line for an empty list must still appear.
    if (next.size && next.size === entries.size && [...next.keys()].every((text) => entries.has(text))) return;
    entries = next;
    list.replaceChildren(...(next.size ? next.values() : [make('p', {}, 'You’re all caught up.')]));
  };
}

/**
 * Without a copy for an assignment the whole row is the button. Otherwise it is a card, and only
 * the button in its footer opens something.
 */
function entry(news: MemberNotification, open: () => Promise<void>): HTMLElement {
  const isNew = !news.read_at;
  const press = (button: HTMLButtonElement): HTMLButtonElement => {
    button.onclick = () => pressedOnce(button, open);
    return button;
  };
  const copy = assignmentCopy(news);
  if (!copy)
    return press(
      make(
        'button',
        { type: 'button', className: `people-row${isNew ? ' is-new' : ''}`, title: news.board_name },
        make('span', {}, `${deed(news)}${isNew ? ' · new' : ''}`),
        ' ',
        make(
          'small',
          {},
          [news.board_name, news.text]
            .filter(Boolean)
            .map((each) => isolated(each!))
            .join(' · '),
        ),
      ),
    );

  const { record } = news;
  // Only a record can be out of reach; a task without one can always be pressed.
  const show = make(
    'button',
    { type: 'button', className: 'small', disabled: !!record && !copy.canOpen },
    record ? 'Open record' : 'Open task',
  );
  return make(
    'article',
    { className: 'people-card' },
    make('strong', { dir: 'auto' }, copy.title),
    ...[copy.description, copy.location, copy.schedule]
      .filter(Boolean)
      .map((line) => make('span', { dir: 'auto' }, line)),
    ...(copy.state ? [make('span', { className: 'field-error' }, copy.state)] : []),
    make('footer', {}, make('span', { className: isNew ? 'is-new' : '' }, isNew ? 'Unread' : 'Read'), press(show)),
  );
}
