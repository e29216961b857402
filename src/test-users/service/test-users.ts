// Test users are accounts without a password: only the owner of the workspace can be them, for half a day at a time.

import { createAccount } from '../../cloud/service/accounts.ts';
import { roleOn } from '../../cloud/service/board-access.ts';
import { member, workspaceOwner } from '../../cloud/service/guards.ts';
import { setRole } from '../../cloud/service/members.ts';
import { openSession } from '../../cloud/service/sessions.ts';
import { isText } from '../../model/reading.ts';
import { memberNotifications } from '../../people/service/notifications.ts';
import { Refusal } from '../../service/refusal.ts';
import { on, type Service, type Subject } from '../../service/subject.ts';
import { testUserRoutes } from '../routes.ts';
import type { InvitedBoard, TestUser, TestUsers } from '../test-user.ts';
import { assignedWork } from './assigned-work.ts';

/**
 * 'Ada' becomes the account "Test Ada". Changing this list has no effect where test users exist
 * already, because creating is skipped there.
 */
const names = ['Ada', 'Bruno', 'Cleo', 'Dario', 'Esme', 'Farah'];
/**
 * In milliseconds: 43,200,000.
 */
const halfDay = 12 * 60 * 60 * 1000;

/**
 * Has no tables of its own: test users live in `accounts`, marked by is_test, and their
 * invitations in `board_members`, like those of other members.
 */
export const testUsers: Subject = {
  name: 'test-users',
  tables: [],
  handlers(service) {
    const { store } = service;
    const inbox = memberNotifications(service);

    // Offers the boards that the given owner owns and that aren't deleted. The memberships are not
    // narrowed in this way and may name a board that is missing from `boards`.
    function all(owner: string): TestUsers {
      const users = store.all<Omit<TestUser, 'memberships'>>(
        'SELECT id, name, avatar FROM accounts WHERE is_test = 1 ORDER BY created_at, name',
      );
      const boards = store.all<{ id: string; name: string }>(
        'SELECT id, name FROM boards WHERE owner = ? AND deleted_at IS NULL ORDER BY name COLLATE NOCASE',
        owner,
      );
      return {
        users: users.map((user) => ({
          ...user,
          memberships: store.all<TestUser['memberships'][0]>(
            'SELECT board AS boardId, role FROM board_members WHERE account = ?',
            user.id,
          ),
        })),
        boards,
      };
    }

    /** The test user that the path names. */
    function named(id: string): { id: string; name: string; avatar: string } {
      // The condition on is_test keeps the routes that use this to test users. Without it, the
      // owner could read the inbox of an ordinary member or get a session in his name, just by
      // putting his id in the path.
      const user = store.get<{ id: string; name: string; avatar: string }>(
        'SELECT id, name, avatar FROM accounts WHERE id = ? AND is_test = 1',
        id,
      );
      if (!user) throw new Refusal(404, 'There is no such test user.');
      return user;
    }

    return [
      on(testUserRoutes.all, workspaceOwner, ({ account }) => all(account.id)),
      on(testUserRoutes.create, workspaceOwner, ({ account }) => {
        store.write(() => {
          // Looks and creates within the same write, so a repeated request finds the first one's
          // users and makes none. A single existing test user is enough to skip all six.
          if (!all(account.id).users.length) for (const name of names) createTestUser(service, name);
        });
        return all(account.id);
      }),
      on(testUserRoutes.setMembership, workspaceOwner, async ({ account, path, body }) => {
        const { boardId, role } = await body();
        // The body is whatever was sent. A boardId that is no text ends in the same refusal as an
        // unknown board or one owned by somebody else, so the answer doesn't tell these apart.
        const found = isText(boardId) ? roleOn(store, boardId, account.id) : undefined;
        if (found?.role !== 'owner') throw new Refusal(404, 'Choose one of your boards.');
        const user = named(path.user);
        // For setRole no role is null, whereas the page says 'remove'; the word itself must not be
        // stored as a role.
        store.write(() => setRole(service, found.board, user.id, role === 'remove' ? null : String(role)));
        return {};
      }),
      on(testUserRoutes.inbox, workspaceOwner, ({ path }) => ({ notifications: inbox.of(named(path.user).id) })),
      on(testUserRoutes.read, workspaceOwner, async ({ path, body }) => {
        inbox.read(named(path.user).id, await body());
        return {};
      }),
      on(testUserRoutes.view, workspaceOwner, ({ path }) => {
        // named() comes before openSession, so an id that isn't a test user's is refused before
        // any session exists. Each request opens a new session of twelve hours.
        const user = named(path.user);
        return { user: { ...user, isTest: true }, token: openSession(service, user.id, { lasts: halfDay }) };
      }),
      on(testUserRoutes.assignments, member, ({ account }) => assignedWork(store, account.id), 'large'),
      on(testUserRoutes.boards, member, ({ account }) => ({
        boards: store.all<InvitedBoard>(
          `SELECT id, name, role AS access FROM board_members JOIN boards ON id = board
           WHERE account = ? AND deleted_at IS NULL ORDER BY name COLLATE NOCASE`,
          account.id,
        ),
      })),
    ];
  },
};

/**
 * Makes an ordinary account first and marks it afterwards. all() and named() find test users by
 * that mark, so both steps belong in the caller's one write. The top-level domain `.invalid` is
 * reserved and can't belong to anybody, so no mail reaches a real person.
 */
function createTestUser(service: Service, name: string): void {
  const id = createAccount(service, { name: `Test ${name}`, email: `${name.toLowerCase()}@test.invalid` });
  service.store.run('UPDATE accounts SET is_test = 1 WHERE id = ?', id);
}
