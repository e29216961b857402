// What the page asks of test users. The owner of the workspace looks after them; within a view, one of them looks after
// himself.

import { openBoard } from '../../boards/core/open-board.ts';
import { writesDone } from '../../boards/core/write-queue.ts';
import type { Api } from '../../cloud/core/api.ts';
import { ask } from '../../cloud/core/ask.ts';
import type { MemberNotification } from '../../cloud/notification.ts';
import { accountRoutes } from '../../cloud/routes.ts';
import { isOneOf } from '../../model/reading.ts';
import { notificationRoutes } from '../../people/routes.ts';
import type { Secrets } from '../../platform/host.ts';
import { testUserRoutes } from '../routes.ts';
import type { RecordReference, TestUserRequests, ViewState } from '../test-user.ts';
import type { viewProcesses } from './view-process.ts';

export type View = {
  /** The identity that the owner has chosen. */
  user: ViewState['user'];
  /** Has the page save everything; true only if it has. */
  isSaved(): Promise<boolean>;
  /** Tells the owner's application, and ends. */
  leave(): void;
};

type Options = {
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

type Action = keyof TestUserRequests;
const inView: readonly Action[] = [
  ...(['state', 'inbox', 'read', 'open-notification', 'assignments', 'boards', 'open', 'return'] as const),
];
const outside: readonly Action[] = [
  ...(['state', 'list', 'create', 'membership', 'inbox', 'read', 'open-notification', 'view'] as const),
];
type Data = TestUserRequests['membership'][0] & TestUserRequests['read'][0] & Required<TestUserRequests['open'][0]>;
const isId = (id: unknown): id is string => typeof id === 'string' && /^[\da-f-]{36}$/.test(id);

export function testUserHost(options: Options) {
  const { profile, api, secrets, view, processes, showBoard, showRecord, hasPending } = options;
  /** Views that are on their way: asking twice starts one. */
  const starting = new Map<string, Promise<unknown>>();

  async function state(): Promise<ViewState> {
    try {
      const { user } = await ask(api, accountRoutes.me, {});
      if (!view) return { isView: false, user, isOwner: user.isWorkspaceOwner === true };
      if (!user.isTest || user.id !== view.user.id)
        throw new Error('Test view identity did not match its isolated profile.');
      return { isView: true, user, isOwner: false };
    } catch (error) {
      if (!view) throw error;
      const user = { ...view.user, name: `${view.user.name} · Test user` };
      return { isView: true, user, isOwner: false, unavailable: (error as Error).message };
    }
  }

  const inboxOf = async (user: string): Promise<MemberNotification[]> =>
    (await (view ? ask(api, notificationRoutes.notifications, {}) : ask(api, testUserRoutes.inbox, { user })))
      .notifications;
  const mark = (user: string, body: { id: string; unread: boolean }): Promise<unknown> =>
    view ? ask(api, notificationRoutes.read, { body }) : ask(api, testUserRoutes.read, { user, body });

  async function openNotification(user: string, id: string): Promise<{ opened: boolean }> {
    const found = (await inboxOf(user)).find((each) => each.id === id);
    if (!found?.record?.available)
      throw new Error(
        found?.record?.state === 'deleted-table'
          ? 'This table has been deleted.'
          : 'This record has been deleted or is no longer available.',
      );
    if (!(await showBoard(found.board_id))) return { opened: false };
    const { tableId, recordId } = found.record;
    showRecord({ tableId, recordId });
    await mark(user, { id, unread: false });
    return { opened: true };
  }

  async function look(user: string, wanted: unknown): Promise<unknown> {
    const boardId = wanted ?? openBoard().team?.id;
    if (boardId !== undefined && !isId(boardId)) throw new Error('Choose a current board.');
    if (processes.focus(user, boardId)) return { opened: true, reused: true };
    const grant = await ask(api, testUserRoutes.view, { user, body: {} });
    if (!(await secrets.available())) throw new Error('Secure credential storage is required.');
    return { opened: true, userId: grant.user.id, profile: await processes.start(grant, boardId) };
  }

  async function leave(): Promise<{ ok: true }> {
    const isSaved = await view!.isSaved().catch(() => false);
    await writesDone();
    if (!isSaved || hasPending())
      throw new Error('Finish saving test-user edits before returning. Your drafts are kept in this test profile.');
    view!.leave();
    return { ok: true };
  }

  return async (action: string, data: unknown): Promise<unknown> => {
    const { userId = '', id = '', unread, boardId, role, tableId, recordId } = Object(data) as Data;
    if (view && !isOneOf(action, inView)) throw new Error('Return to your account to manage test users.');
    if (!view && !isOneOf(action, outside)) throw new Error('Unknown test-user action.');
    if (!view && !isOneOf(action, ['state', 'list', 'create']) && !isId(userId)) throw new Error('Choose a test user.');
    switch (action as Action) {
      case 'state':
        return { ...(await state()), profile };
      case 'list':
        return ask(api, testUserRoutes.all, {});
      case 'create':
        return ask(api, testUserRoutes.create, { body: {} });
      case 'membership':
        return ask(api, testUserRoutes.setMembership, { user: userId, body: { boardId, role } });
      case 'inbox':
        return { notifications: await inboxOf(userId) };
      case 'read':
        return mark(userId, { id, unread: unread === true });
      case 'open-notification':
        return openNotification(userId, id);
      case 'view': {
        const known = starting.get(userId) ?? look(userId, boardId).finally(() => starting.delete(userId));
        starting.set(userId, known);
        return known;
      }
      case 'assignments':
        return ask(api, testUserRoutes.assignments, {});
      case 'boards':
        return ask(api, testUserRoutes.boards, {});
      case 'open': {
        if (!isId(boardId)) throw new Error('Choose a current board.');
        if ((await showBoard(boardId)) && recordId) showRecord({ tableId, recordId, boardId });
        return undefined;
      }
      case 'return':
        return leave();
    }
  };
}
