// What the page asks of test users. The owner of the workspace looks after them; within a view, one of them looks after
// himself.

import { openBoard } from '../../boards/core/open-board.ts';
import { writesDone } from '../../boards/core/write-queue.ts';
import type { Api } from '../../cloud/core/api.ts';
import { ask } from '../../cloud/core/ask.ts';
import type { MemberNotification } from '../../cloud/notification.ts';
import { accountRoutes } from '../../cloud/routes.ts';
import type { Handlers } from '../../core/answers.ts';
import { isolated } from '../../model/isolated.ts';
import { goneText } from '../../people/notification-text.ts';
import { notificationRoutes } from '../../people/routes.ts';
import type { Secrets } from '../../platform/host.ts';
import { testUserRoutes } from '../routes.ts';
import type { RecordReference, TestUserActions, ViewState } from '../test-user.ts';
import type { viewProcesses } from './view-process.ts';

/** Shown already, or started in that profile. */
type TestView = { opened: true } & ({ reused: true } | { userId: string; profile: string });

/**
 * Whether this object is given decides which side the handlers take: asOwner refuses when it is
 * there, asTestUser when it is not. `user` is the identity the view is bound to, and state()
 * compares the signed-in account with it.
 */
export type View = {
  /** The identity that the owner has chosen. */
  user: ViewState['user'];
  /** Has the page save everything; true only if it has. */
  isSaved(): Promise<boolean>;
  /** Tells the owner's application, and ends. */
  leave(): void;
};

type Options = {
  /** Its folder. */
  profile: string;
  api: Api;
  secrets: Pick<Secrets, 'available'>;
  /** Nothing outside a view. */
  view: View | undefined;
  processes: ReturnType<typeof viewProcesses>;
  /** Answers false when the canvas stays as it is. */
  showBoard(id: string): Promise<boolean>;
  showRecord(record: RecordReference): void;
  hasPending(): boolean;
};

/**
 * Checks the form alone: exactly 36 characters, each a lowercase hex digit or a hyphen. An empty
 * string, an uppercase id or a value that is no string fails; whether such a user or board exists
 * is left to the service.
 */
const isId = (id: unknown): id is string => typeof id === 'string' && /^[\da-f-]{36}$/.test(id);

export function testUserHost(options: Options): Handlers<TestUserActions> {
  const { profile, api, secrets, view, processes, showBoard, showRecord, hasPending } = options;
  /** Views that are on their way: asking twice starts one. */
  const starting = new Map<string, Promise<TestView>>();

  // Outside a view a failure is passed on to the caller. Within one it becomes an answer with
  // `unavailable`, built from the identity the view was given, so that the page can still draw its
  // banner and offer the way back.
  async function state(): Promise<ViewState> {
    try {
      const { user } = await ask(api, accountRoutes.me, {});
      if (!view) return { isView: false, user, isOwner: user.isWorkspaceOwner === true };
      // The throw is caught a few lines below. As `view` is set here, a wrong account comes out as
      // `unavailable` and not as a rejection, and the name shown is that of the chosen identity,
      // not of the account that answered.
      if (!user.isTest || user.id !== view.user.id)
        throw new Error('Test view identity did not match its isolated profile.');
      return { isView: true, user, isOwner: false };
    } catch (error) {
      if (!view) throw error;
      const user = { ...view.user, name: `${isolated(view.user.name)} · Test user` };
      return { isView: true, user, isOwner: false, unavailable: (error as Error).message };
    }
  }

  // Within a view `user` goes unused, since that route is asked without naming anybody; the
  // owner's route carries the id in its path. mark() makes the same choice.
  const inboxOf = async (user: string): Promise<MemberNotification[]> =>
    (await (view ? ask(api, notificationRoutes.notifications, {}) : ask(api, testUserRoutes.inbox, { user })))
      .notifications;
  const mark = (user: string, body: { id: string; unread: boolean }): Promise<unknown> =>
    view ? ask(api, notificationRoutes.read, { body }) : ask(api, testUserRoutes.read, { user, body });

  // Reads the inbox anew instead of relying on what the page has listed, so a notification or
  // record that has gone since then is refused with a text saying so.
  async function openNotification(user: string, id: string): Promise<{ opened: boolean }> {
    const found = (await inboxOf(user)).find((each) => each.id === id);
    if (!found?.record?.available) throw new Error(goneText(found?.record));
    // Marking comes last. If the canvas stays on its board, the record isn't shown and the
    // notification remains unread; if marking fails, the call rejects although the record is
    // already on screen.
    if (!(await showBoard(found.board_id))) return { opened: false };
    const { tableId, recordId } = found.record;
    showRecord({ tableId, recordId });
    await mark(user, { id, unread: false });
    return { opened: true };
  }

  // Tries a running view first, because every grant opens another session on the service. The new
  // process is started only after the grant has come and credential storage has answered that it
  // is available.
  async function look(user: string, wanted: unknown): Promise<TestView> {
    // A missing wish falls back to the board now open. If that has no team id either, boardId
    // stays undefined, which is allowed: the view then starts without a board. An empty string is
    // no missing wish and is refused.
    const boardId = wanted ?? openBoard().team?.id;
    if (boardId !== undefined && !isId(boardId)) throw new Error('Choose a current board.');
    if (processes.focus(user, boardId)) return { opened: true, reused: true };
    const grant = await ask(api, testUserRoutes.view, { user, body: {} });
    if (!(await secrets.available())) throw new Error('Secure credential storage is required.');
    return { opened: true, userId: grant.user.id, profile: await processes.start(grant, boardId) };
  }

  // Relies on asTestUser having run before, hence the `view!`. A page that fails to answer counts
  // as unsaved, so doubt keeps the view open.
  async function leave(): Promise<{ ok: true }> {
    const isSaved = await view!.isSaved().catch(() => false);
    // The queue is awaited before hasPending() is asked; the other way round, writes still on
    // their way could be taken for unsaved edits and block the return.
    await writesDone();
    if (!isSaved || hasPending())
      throw new Error('Finish saving test-user edits before returning. Your drafts are kept in this test profile.');
    view!.leave();
    return { ok: true };
  }

  // Tells a view from the owner's application and no more. Whether the account owns the workspace
  // is decided by the service, which puts its workspaceOwner guard on those routes.
  function asOwner(): void {
    if (view) throw new Error('Return to your account to manage test users.');
  }
  function asTestUser(): void {
    if (!view) throw new Error('Unknown test-user action.');
  }
  /** Within a view, everything is about its own user. */
  function userOf({ userId }: { userId?: string }): string {
    // An id sent by the page is ignored here, so a view can't ask about another test user.
    if (view) return view.user.id;
    if (!isId(userId)) throw new Error('Choose a test user.');
    return userId;
  }

  return {
    state: async () => ({ ...(await state()), profile }),
    async list() {
      asOwner();
      return ask(api, testUserRoutes.all, {});
    },
    async create() {
      asOwner();
      return ask(api, testUserRoutes.create, { body: {} });
    },
    async membership({ boardId, role, ...of }) {
      asOwner();
      return ask(api, testUserRoutes.setMembership, { user: userOf(of), body: { boardId, role } });
    },
    async view({ boardId, ...of }) {
      asOwner();
      const user = userOf(of);
      // There is no await between get and set, so two calls can't both miss. A second call during
      // the start shares the first one's promise, and its own boardId is dropped. The entry goes
      // on success and on failure alike: later calls reach the running view through focus(), and a
      // failed start can be tried again.
      const known = starting.get(user) ?? look(user, boardId).finally(() => starting.delete(user));
      starting.set(user, known);
      return known;
    },
    inbox: async (of) => ({ notifications: await inboxOf(userOf(of)) }),
    // Anything but a true `unread` marks the notification as read.
    read: async ({ id, unread, ...of }) => mark(userOf(of), { id, unread: unread === true }),
    'open-notification': async ({ id, ...of }) => openNotification(userOf(of), id),
    async assignments() {
      asTestUser();
      return ask(api, testUserRoutes.assignments, {});
    },
    async boards() {
      asTestUser();
      return ask(api, testUserRoutes.boards, {});
    },
    async open({ boardId, tableId, recordId }) {
      asTestUser();
      if (!isId(boardId)) throw new Error('Choose a current board.');
      // The record needs both of its ids and a board that was really shown. With a boardId alone,
      // as the list of invited boards sends it, the board is all that opens.
      if ((await showBoard(boardId)) && tableId && recordId) showRecord({ tableId, recordId, boardId });
      return undefined;
    },
    async return() {
      asTestUser();
      return leave();
    },
  };
}
