/*
 * Runs the notification core against a started test service, with the window, the system's notices
 * and the session replaced by recorders that the tests steer. `computer` builds such a core for
 * one member; its timers are never started, so the list is fetched only when a test or a change of
 * account causes it. Service, members, board and profile folder are shared, so what one test
 * leaves there is found by the next, and their order matters.
 */
import { randomUUID } from 'node:crypto';
import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { asPage } from '../../../tests/as-page.ts';
import { startTestService, type TestMember, type TestService } from '../../../tests/service.ts';
import { soon } from '../../../tests/soon.ts';
import type { Api } from '../../cloud/core/api.ts';
import { ask } from '../../cloud/core/ask.ts';
import { boardRoutes } from '../../cloud/routes.ts';
import { notify } from '../../cloud/service/notify.ts';
import { peopleMembers } from '../bridge.ts';
import type { ShownNotifications } from '../requests.ts';
import { taskRoutes } from '../routes.ts';
import { notificationService } from './notifications.ts';

let service: TestService;
let mara: TestMember;
let ilse: TestMember;
let jonas: TestMember;
let board: string;
/**
 * One folder for each `computer`: notices are off by default, and the last test gets its notice
 * only because the first has stored `enabled: true` here.
 */
const profile = mkdtempSync(join(tmpdir(), 'quillfen-people-'));
beforeAll(async () => {
  service = await startTestService();
  [mara, ilse, jonas] = [service.member('Mara'), service.member('Ilse'), service.member('Jonas')];
  const body = { name: 'Kiln', visibility: 'team' } as const;
  board = (await ask(mara, boardRoutes.createBoard, { body })).board.id;
});
afterAll(async () => {
  await service.stop();
  rmSync(profile, { recursive: true, force: true });
});

/** The core of one computer, with the sounds and notices that come from it. */
function computer(first: TestMember) {
  let who: TestMember | undefined = first;
  let switched = (): void => {};
  const heard: string[] = [];
  const notices = new Map<string, (isClicked: boolean) => void>();
  const shown: ShownNotifications[] = [];
  // Reads `who` at the moment of the request, so one already sent keeps its member after a switch.
  // The 401 makes the core forget its list.
  const api: Api = (...request) =>
    who ? who(...request) : Promise.reject(Object.assign(new Error('Sign in.'), { status: 401 }));
  const window = {
    // Lists are kept whole; of other news only the channel's name goes to `heard`, in one row with
    // the dings.
    tell: (channel: string, news: unknown) =>
      channel === peopleMembers.onNotifications.channel ? shown.push(news as ShownNotifications) : heard.push(channel),
  };
  const core = notificationService({
    profile,
    host: {
      notice: ({ body }, signal) =>
        new Promise((resolve) => {
          // Stays open until a test calls this with true for a click. An aborted notice just
          // leaves the map.
          notices.set(body, resolve);
          signal?.addEventListener('abort', () => notices.delete(body));
        }),
    },
    session: {
      api,
      user: () => who as never,
      accountId: async () => who?.id,
      onChange: (listener) => {
        switched = listener;
        return () => {};
      },
    },
    canvas: { window: () => window as never, show: () => true },
    // No team is open here, so opening a notification has to pass through `showBoard`.
    openBoard: () => ({}) as never,
    showBoard: async () => true,
    ring: () => heard.push('ding'),
    boardsChanged: () => {},
  });
  return {
    ...{ core, heard, notices, request: asPage(core.actions) },
    last: () => shown.at(-1),
    /** Resolves when the list has been asked for once more. */
    async look() {
      await core.heard({ type: 'notifications' });
    },
    signIn(next: TestMember | undefined) {
      who = next;
      // Comes after `who` is set, because the core compares the session's user with the owner of
      // its list.
      switched();
    },
  };
}

const task = (to: TestMember, title: string) =>
  ask(mara, taskRoutes.save, {
    board,
    body: {
      ...{ id: randomUUID(), assigneeId: to.id, kind: 'task', title, notes: '', priority: 'normal' },
      ...{ dueDate: '', targetId: 'vase', targetKind: 'item' },
    },
  });
/**
 * Without a due date, schedule and state are empty and drop out of the notice's line.
 */
const told = (title: string) => `${title} · Mara assigned you this task · Kiln`;

test('what is new comes with one sound and one notice, however often and by whichever way it is heard of', async () => {
  const { core, request, heard, notices, look, last } = computer(ilse);
  // "loud" is no flag, so `sounds` keeps its default, true.
  await request('preferences', { enabled: true, sounds: 'loud' });
  await task(ilse, 'Old');
  await look();
  // The first look only notes what is there, so "Old" is neither heard nor shown.
  expect([heard, [...notices.keys()]]).toEqual([[peopleMembers.onSoundSettings.channel], []]);

  const message = randomUUID();
  const event = { type: 'messages', messageId: message, senderId: mara.id, createdAt: Date.now() };
  // The repeated event is declined by its message id, and the third is Ilse's own message.
  await Promise.all([core.heard(event), core.heard(event), core.heard({ ...event, senderId: ilse.id })]);
  notify(service.service, { kind: 'mention', board, by: mara.id, to: [ilse.id], about: message });
  // A failed look leaves the list and the ids already seen untouched, so the mention is still news
  // to a later one.
  await service.diagnose('rules', { method: 'GET', path: '/api/notifications', effect: { hangUp: 'after' } });
  await look();
  await Promise.all([look(), look()]);
  await look();
  expect(heard.filter((sound) => sound === 'ding')).toHaveLength(1);
  expect([...notices.keys()]).toEqual(['Mara mentioned you']);

  notices.get('Mara mentioned you')!(true);
  await soon(() => expect(heard).toContain(peopleMembers.onNotificationOpened.channel));
  // The mention has been marked as read by opening it; "Old" is the one left.
  await soon(() => expect(last()!.notifications.filter(({ read_at }) => !read_at)).toHaveLength(1));
  expect(JSON.parse(readFileSync(join(profile, 'notification-preferences.json'), 'utf8'))).toEqual({
    ...{ enabled: true, sounds: true, callSounds: true },
  });
});

test('a notification that the user has left again, before it has come, doesn’t come', async () => {
  const { request, heard } = computer(ilse);
  notify(service.service, { kind: 'mention', board, by: mara.id, to: [ilse.id], about: randomUUID() });
  const { notifications } = (await request('list')) as { notifications: { id: string }[] };
  for (const isLeft of [true, false]) {
    const opened = request('open', { id: notifications[0]!.id });
    // Comes while `open` still waits for the list; it then finds another wish than its own and
    // ends without telling the window.
    if (isLeft) await request('stay');
    await opened;
    expect(heard.includes(peopleMembers.onNotificationOpened.channel)).toBe(!isLeft);
  }
});

test('after a change of the account, nothing is seen or heard of the last one', async () => {
  const { core, request, heard, notices, look, last, signIn } = computer(ilse);
  await look();
  // Makes `isUnread` true apart from the list, so the switch must clear this count too.
  core.setUnread('direct', 2);
  await task(ilse, 'Glaze');
  await task(jonas, 'Fire');
  await look();
  expect([...notices.keys()]).toEqual([told('Glaze')]);
  heard.length = 0;

  // The answer to the last question in Ilse's name comes when Jonas is there.
  await service.diagnose('rules', { method: 'GET', path: '/api/notifications', effect: { delay: 300 } });
  const late = request('list').catch(() => 'dropped');
  signIn(jonas);
  // Checked without waiting: the switch empties list and counts and aborts the notices before
  // `signIn` returns.
  expect([last(), notices.size]).toEqual([{ notifications: [], me: null, isUnread: false }, 0]);
  await soon(() => expect(last()).toMatchObject({ me: jonas.id, isUnread: true }));
  expect(await late).toBe('dropped');
  expect(last()!.notifications.map(({ task_title }) => task_title)).toEqual(['Fire']);
  // "Fire" is in Jonas's first list, and so makes no sound or notice.
  expect([heard, notices.size]).toEqual([[], 0]);

  signIn(undefined);
  await look();
  expect(last()).toEqual({ notifications: [], me: null, isUnread: false });
});
