// What the owner does with test users, and what one of them finds in his own view.

import type { MemberNotification } from '../../cloud/notification.ts';
import { isolated, pathOf } from '../../model/isolated.ts';
import { cancelButton, openDialog } from '../../page/dialog.ts';
import { make } from '../../page/elements.ts';
import { choicesOf, selectOf } from '../../page/inputs.ts';
import { call } from '../../page/results.ts';
import { assignmentCopy } from '../../people/notification-text.ts';
import { avatar } from '../../people/page/avatar.ts';
import { type FaultLine, faultLine } from '../../people/page/dialog.ts';
import { type BoardAccess, boardAccess, type TestUser, type TestUsers } from '../test-user.ts';

/**
 * The dialogs of this module that are on screen. They can lie on top of each other, as an inbox
 * does on the list of test users, and closeAll needs to reach them all.
 */
const open = new Set<HTMLDialogElement>();

type Dialog = {
  readonly element: HTMLDialogElement;
  fill(...content: (Node | string)[]): void;
} & Pick<FaultLine, 'attempt' | 'button'>;

/**
 * fill() replaces the content element's children and nothing else, so the fault line and the
 * footer outlast each redraw, and a message about a failed action isn't wiped by drawing.
 */
function openPart(title: string): Dialog {
  const content = make('div', { className: 'test-user-content' });
  const fault = faultLine();
  const element = openDialog(
    { title, className: 'medium test-users' },
    content,
    fault,
    make('footer', {}, cancelButton('Close')),
  );
  // Listens to the element's own close event, so the entry goes however the dialog was closed, be
  // it by button, key or closeAll.
  element.addEventListener('close', () => open.delete(element));
  open.add(element);
  return {
    element,
    attempt: fault.attempt,
    button: fault.button,
    fill: (...nodes) => content.replaceChildren(...nodes),
  };
}

const closeAll = (): void => {
  for (const dialog of open) dialog.close();
};

/**
 * Listing and creating answer with the same full TestUsers, so one draw() serves both, and
 * creating needs no second request. Each draw makes new cards, which start with no board chosen.
 */
export async function openTestUsers(): Promise<void> {
  const dialog = openPart('Desktop test users');
  const intro = make(
    'p',
    {},
    'Six persistent test identities. Their labels stay visible on invited boards. Viewing opens a separate profile; your session and drafts stay here.',
  );
  const draw = ({ users, boards }: TestUsers): void => {
    const create = async (): Promise<void> => draw(await call(board.testUsers('create')));
    const cards = users.map((user) => card(dialog, user, boards));
    // With no users at all the button takes the place of the cards; once the six exist it is not
    // offered again.
    dialog.fill(intro, ...(users.length ? cards : [dialog.button('Create six test users', create)]));
  };
  // The introduction is there while the list is loading, and stays if loading fails.
  dialog.fill(intro);
  await dialog.attempt(async () => draw(await call(board.testUsers('list'))));
}

/**
 * The card works on the `memberships` array of the user it was given: show() reads it, and save()
 * changes it once the service has agreed.
 */
function card(dialog: Dialog, user: TestUser, boards: TestUsers['boards']): HTMLElement {
  const { id: userId, memberships } = user;
  const place = selectOf(choicesOf(boards, 'Choose a board'));
  place.ariaLabel = 'Board';
  const access = selectOf(Object.entries(boardAccess));
  access.ariaLabel = 'Access';
  const status = make('span', { role: 'status' });
  // A function and not a value, as both the chosen board and the memberships change during the
  // card's life.
  const current = () => memberships.find(({ boardId }) => boardId === place.value);
  // Sets the controls to what is saved. A board with the role 'viewer' selects Viewer and says
  // "Saved: Viewer"; one without a membership selects 'remove' and says "Not invited"; with no
  // board chosen the status is empty. It isn't run when just the access changes, so the status
  // keeps telling the saved role until save() is through.
  const show = (): void => {
    const role = current()?.role;
    access.value = role ?? 'remove';
    status.textContent = !place.value ? '' : role ? `Saved: ${boardAccess[role]}` : 'Not invited';
  };
  place.addEventListener('change', show);

  const save = async (): Promise<void> => {
    // Both values are taken before the request. If the owner picks another board while it runs,
    // the answer is still booked on the board that was sent, and show() then describes the one now
    // chosen.
    const [boardId, role] = [place.value, access.value as BoardAccess];
    if (!boardId) throw new Error('Choose a board.');
    await call(board.testUsers('membership', { userId, boardId, role }));
    const others = memberships.filter((one) => one.boardId !== boardId);
    // Changes the array in place, because current() holds on to this very one. From [A viewer, B
    // editor], saving A as 'assigned' gives [B editor, A assigned]; saving A as 'remove' leaves [B
    // editor], since no invitation is the absence of an entry, not a role.
    memberships.splice(0, Infinity, ...others, ...(role === 'remove' ? [] : [{ boardId, role }]));
    show();
  };
  const picture = avatar(user);
  picture.role = 'img';
  picture.ariaLabel = `${isolated(user.name)} avatar`;
  return make(
    'article',
    {},
    make('header', {}, picture, make('strong', { dir: 'auto' }, user.name), make('small', {}, 'Test user')),
    make('div', {}, place, access, status),
    make(
      'footer',
      {},
      dialog.button('Save board access', save),
      dialog.button('Inspect inbox', () => openInbox(user)),
      dialog.button('View as test user', () =>
        call(board.testUsers('view', { userId, ...(place.value && { boardId: place.value }) })),
      ),
    ),
  );
}

/**
 * A kind that isn't listed here is shown by its raw name, so a new one needs no change to be
 * displayed.
 */
const kinds: Partial<Record<string, string>> = {
  'table-assignment': 'Record assignment',
  task: 'Task assignment',
  'board-added': 'Added to board',
  'board-mention': 'Board mention',
  mention: 'Mention',
  call: 'Call invitation',
};

/** Of one of the test users for the owner; within a view, one's own. */
export async function openInbox(user?: TestUser): Promise<void> {
  const dialog = openPart(user ? `${isolated(user.name)} inbox · Test user` : 'My notifications · Test user');
  // Undefined within a view. Spreading it then adds no userId, and the core takes the view's own
  // user.
  const whose = user && { userId: user.id };
  // Fetches the inbox and rebuilds every row. Each row gets this function too, so that marking one
  // shows the state the service has, not a guess made in the page.
  const refresh = async (): Promise<void> => {
    const { notifications } = await call(board.testUsers('inbox', { ...whose }));
    const rows = notifications.map((each) => notificationRow(dialog, each, whose, refresh));
    dialog.fill(dialog.button('Refresh', refresh), ...(rows.length ? rows : [make('p', {}, 'No notifications yet.')]));
  };
  await dialog.attempt(refresh);
}

function notificationRow(
  dialog: Dialog,
  news: MemberNotification,
  whose: { userId: string } | undefined,
  refresh: () => Promise<void>,
): HTMLElement {
  const { id, kind, read_at, board_name, actor, record } = news;
  const copy = assignmentCopy(news);
  // Parts that the copy lacks or leaves empty are dropped, so they make no blank lines.
  const lines = copy && [copy.title, copy.description, copy.location, copy.schedule, copy.state].filter(Boolean);
  const footer = make('footer', {});
  // Without a copy or a record there is nothing to open, and the button is left out. Where there
  // is a record that can't be opened, the button stays visible but disabled.
  if (copy && record) {
    const show = dialog.button('Open record', async () => {
      const { opened } = await call(board.testUsers('open-notification', { ...whose, id }));
      // Closes the list of test users beneath as well, which would otherwise still cover the
      // record. No refresh is needed: the core has marked the notification as read. If the canvas
      // stayed as it was, the dialogs stay too.
      if (opened) closeAll();
    });
    show.disabled = !copy.canOpen;
    footer.append(show);
  }
  footer.append(
    dialog.button(read_at ? 'Mark unread' : 'Mark read', async () => {
      // Turns the state round: with a `read_at` it sends unread true, without one unread false,
      // matching the button's label.
      await call(board.testUsers('read', { ...whose, id, unread: !!read_at }));
      await refresh();
    }),
  );
  return make(
    'article',
    {},
    make('strong', {}, `${kinds[kind] ?? kind} · ${read_at ? 'Read' : 'Unread'}`),
    make('span', { dir: 'auto' }, `${isolated(board_name)} · ${isolated(actor)}`),
    ...(lines ?? []).map((line) => make('span', { dir: 'auto' }, line)),
    footer,
  );
}

export async function openAssignments(): Promise<void> {
  const dialog = openPart('My assignments · Test user');
  await dialog.attempt(async () => {
    const { records, tasks, truncated } = await call(board.testUsers('assignments'));
    // Records become buttons, as they carry the ids that opening needs; tasks come with no ids and
    // are plain lines. The empty strings stand for notes that don't apply and show nothing.
    dialog.fill(
      ...records.map(({ boardId, boardName, tableId, tableName, recordId, title }) =>
        dialog.button(pathOf(boardName, tableName, title), async () => {
          // The dialog closes after the core has answered; a call that rejects leaves it open.
          await call(board.testUsers('open', { boardId, tableId, recordId }));
          dialog.element.close();
        }),
      ),
      ...tasks.map(({ boardName, title, completed }) =>
        make('p', { dir: 'auto' }, `${pathOf(boardName, title)} · ${completed ? 'Completed' : 'Open'}`),
      ),
      records.length + tasks.length ? '' : 'No assignments yet.',
      truncated ? make('p', {}, 'Showing the first 200 assignments of each kind.') : '',
    );
  });
}

export async function openInvitedBoards(): Promise<void> {
  const dialog = openPart('Invited boards · Test user');
  await dialog.attempt(async () => {
    const { boards } = await call(board.testUsers('boards'));
    dialog.fill(
      ...boards.map(({ id, name, access }) =>
        dialog.button(`${isolated(name)} · ${access}`, async () => {
          // Sends no table or record, so the core goes no further than showing the board.
          await call(board.testUsers('open', { boardId: id }));
          dialog.element.close();
        }),
      ),
      boards.length ? '' : 'You have not been invited to any boards.',
    );
  });
}
