// The core's side of the chat, against a real service, with windows that only write down what they are told.

import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import sharp from 'sharp';
import { afterAll, afterEach, beforeAll, expect, test, vi } from 'vitest';
import { asPage } from '../../../tests/as-page.ts';
import { lineTo, silence } from '../../../tests/line.ts';
import { callAt, startTestService, type TestMember, type TestService } from '../../../tests/service.ts';
import { soon } from '../../../tests/soon.ts';
import { accountEvents } from '../../cloud/core/account-events.ts';
import type { Api } from '../../cloud/core/api.ts';
import { ask } from '../../cloud/core/ask.ts';
import { accountRoutes, boardRoutes } from '../../cloud/routes.ts';
import type { HostWindow, SchemeAnswer, SchemeRequest } from '../../platform/host.ts';
import { chatMembers, directMembers } from '../bridge.ts';
import type { ShownInbox } from '../conversations.ts';
import { emptyPage, extended, refreshed } from '../message-pages.ts';
import type { Attachment, MessagePage } from '../messages.ts';
import type { ChatEvent, ChatProgress, DirectActions, DirectEvent } from '../requests.ts';
import { chatRoutes, conversationRoutes } from '../routes.ts';
import { boardChat } from './board-chat.ts';
import { chatVideo } from './chat-video.ts';
import { directChat } from './direct-chat.ts';
import { placeRequests } from './place-requests.ts';

/**
 * One service runs for the whole file. The tests therefore take members under different names and
 * make conversations of their own, so that one test's messages don't turn up in another's inbox.
 */
let service: TestService;
const folder = mkdtempSync(join(tmpdir(), 'quillfen-chat-'));
/** Where files of messages are saved. */
const saved = join(folder, 'saved');
beforeAll(async () => {
  service = await startTestService();
});
afterAll(async () => {
  await service.stop();
  rmSync(folder, { recursive: true });
});

/**
 * Callbacks for after the current test, pushed by `application` and by tests that open a line.
 * `splice(0)` empties the list as it hands them out, so none runs a second time after a later
 * test.
 */
const ends: (() => void)[] = [];
afterEach(() => {
  for (const end of ends.splice(0)) end();
});

/** The core of somebody's application. `signIn` changes the account; nobody is signed in without one. */
function application(first: TestMember) {
  // `api` and `accountId` look at this variable at the moment of a call. Changing it therefore
  // switches the account beneath the same chat objects, as a new sign-in does in a running
  // application.
  let member: TestMember | undefined = first;
  // Does nothing until `accountEvents` hands over its listener. `signIn` sets `member` first and
  // calls this second, because the listener may ask for the account at once.
  let changed = (): void => {};
  // With nobody signed in, a call fails with status 401, which is what `look` in the direct chat
  // takes for a sign-out.
  const api: Api = (route, options) =>
    member
      ? member(route, options)
      : Promise.reject(Object.assign(new Error('Sign in through Your boards first.'), { status: 401 }));
  const events = accountEvents({
    api,
    accountId: async () => member?.id,
    onChange: (listener) => {
      changed = listener;
      return () => {};
    },
  });
  // Everything told to the window, and every progress record, in the order of arrival. The readers
  // below filter this one list by channel, so a test can count what came and compare later.
  const told: { channel: string; news: unknown }[] = [];
  let hearEvent = (): void => {};
  const window = {
    id: 'canvas',
    // The news is written down before the listener is called, so a listener that looks at
    // `events()` finds it there already.
    tell(channel: string, news: unknown) {
      told.push({ channel, news });
      if (channel === directMembers.onDirectEvent.channel) hearEvent();
    },
    // The direct chat calls what `on` returns once its stream ends, so this has to give back a
    // function even though the window never closes.
    on: () => () => {},
  } as unknown as HostWindow;
  const canvas = () => window;
  // `chatVideo` calls `host.serve` while it is being set up, so the handler is in place as soon as
  // the next line has run. That is what makes the `!` hold.
  let serve!: (request: SchemeRequest) => Promise<SchemeAnswer>;
  const video = chatVideo({ serve: (_, handler) => (serve = handler) });
  // `notice` answers false, as if the user had not clicked. `announce` then stops there, and no
  // `open` event gets mixed into the events that the tests count.
  const notifications = { heard: vi.fn(), setUnread: vi.fn(), notice: vi.fn(async () => false) };
  const requests = placeRequests({
    ...{
      api,
      events,
      video,
      canvas,
      dialogs: { save: async () => saved } as never,
      clipboard: {} as never,
      // No test here asks for a window to be brought up, so this may do nothing.
      demandOpen: () => {},
    },
    progress: (record) => told.push({ channel: chatMembers.onChatProgress.channel, news: record }),
  });
  const answer = asPage(directChat({ api, events, canvas, requests, notifications }), window);
  let board = '';
  // Reads `board` when it is called, so the board that `listenOn` chose last counts as the open
  // one.
  const openBoard = () => ({ team: { id: board } as never });
  const onBoard = asPage(boardChat({ api, events, requests, openBoard }), window);
  const signIn = (next?: TestMember): void => {
    member = next;
    changed();
  };
  events.start();
  // Signs out after the test. Whatever polls are still to come then fail with 401 in `api` instead
  // of reaching the service for this member.
  ends.push(() => signIn());
  const heard = <News>(channel: string): News[] =>
    told.filter((each) => each.channel === channel).map(({ news }) => news as News);
  // `conversationId` comes after the spread and so wins over a field of that name in `data`. The
  // rest parameter lets `data` be left out for actions that take none, such as `subscribe`.
  const ask = <Action extends keyof DirectActions>(
    action: Action,
    conversationId: string,
    ...[data]: Parameters<DirectActions[Action]>
  ) => answer(action, { ...data, conversationId }) as Promise<ReturnType<DirectActions[Action]>>;
  return {
    ...{ ask, answer, signIn, notifications },
    serve: (request: SchemeRequest) => serve(request),
    // The assignment within the argument is done before `onBoard` is called, so `openBoard`
    // already names this board when the request is handled.
    listenOn: (id: string) => onBoard('subscribe', { boardId: (board = id) }),
    boardEvents: () => heard<ChatEvent>(chatMembers.onChatEvent.channel).map(({ type }) => type),
    hear(listener: () => void) {
      hearEvent = listener;
    },
    inboxes: () => heard<ShownInbox>(directMembers.onDirectInbox.channel),
    events: () => heard<DirectEvent>(directMembers.onDirectEvent.channel),
    progress: () => heard<ChatProgress>(chatMembers.onChatProgress.channel),
  };
}

/**
 * The id serves as the text too, so a test can look for the same word in `lastId` of an inbox and
 * in the texts of a page.
 */
const send = (from: ReturnType<typeof application>, conversation: string, id: string) =>
  from.ask('send', conversation, { id, text: id });

/**
 * Two people with a conversation between them. It returns only when the second one's inbox shows
 * it: by then that chat has had its first look, and a message sent afterwards counts as news
 * instead of as something that was there before.
 */
async function two(names: readonly [string, string]) {
  const members = [service.member(names[0]), service.member(names[1])] as const;
  const [a, b] = [application(members[0]), application(members[1])];
  const made = (await a.answer('create', { users: [members[1].id], name: '' })) as { conversation: { id: string } };
  await soon(() => expect(b.inboxes().at(-1)?.conversations).toHaveLength(1));
  return { a, b, members, id: made.conversation.id };
}

test('a message from somebody else is announced once, one’s own never', async () => {
  const { a, b, id } = await two(['Mara', 'Ilse']);
  await send(a, id, 'hello');
  // Waits until the message is unread for the other side before the answer is written, so that the
  // two messages are seen as two changes.
  await soon(() => expect(b.inboxes().at(-1)?.conversations[0]).toMatchObject({ unread: 1 }));
  await send(b, id, 'hi');
  await soon(() => expect(a.inboxes().at(-1)?.conversations[0]).toMatchObject({ lastId: 'hi' }));
  await soon(() => expect(b.inboxes().at(-1)?.conversations[0]).toMatchObject({ lastId: 'hi' }));
  const notices = (app: typeof a) => app.notifications.notice.mock.calls;
  // The notice comes about a second after the inbox, as `announce` waits before it looks whether
  // the message is still unread.
  await soon(() => expect(notices(b)).toEqual([[{ title: 'Mara', body: 'New direct message' }]]));
  await soon(() => expect(notices(a)).toEqual([[{ title: 'Ilse', body: 'New direct message' }]]));
  // What is read at once needs no notice.
  await send(a, id, 'seen');
  await soon(async () => expect((await b.ask('list', id, {})).messages.at(-1)?.id).toBe('seen'));
  // Reading must be reported within the second that `announce` waits. The `seq` comes from a fresh
  // list, so it covers the message just sent.
  await b.ask('read', id, { seq: (await b.ask('list', id, {})).messages.at(-1)!.seq });
  // Longer than the 1000 ms of `glance`: a notice for "seen" would have been given by now, so the
  // count that follows means something.
  await wait(1500);
  expect(notices(b)).toHaveLength(1);
  // Whoever starts now finds nothing new in what was there before.
  await send(a, id, 'later');
  const late = application((await two(['Jonas', 'Kim'])).members[0]);
  await soon(() => expect(late.inboxes()).not.toEqual([]));
  expect(late.notifications.notice).not.toHaveBeenCalled();
});

test('after a switch nothing of the other account comes any more', async () => {
  const { a, b, members, id } = await two(['Noor', 'Olaf']);
  await b.ask('subscribe', id);
  await soon(() => expect(b.events()).toMatchObject([{ type: 'connected', boardId: id }]));
  // Home has confirmed who this is.
  b.signIn(members[1]);
  // Signing in as the same member must not end the open conversation, so this message still has to
  // come through the stream opened above.
  await send(a, id, 'still-for-Olaf');
  await soon(() => expect(b.events().at(-1)).toMatchObject({ type: 'messages', boardId: id }));
  b.signIn(service.member('Pia'));
  await soon(() => expect(b.inboxes().at(-1)?.conversations).toEqual([]));
  // Counted after the new member's inbox has arrived. From here on, whatever is added belongs to
  // the time after the switch.
  const [inboxes, events] = [b.inboxes().length, b.events().length];
  await send(a, id, 'for-Olaf-alone');
  // The new member is no part of the conversation, and the service answers as if it did not exist.
  await expect(b.ask('list', id, {})).rejects.toMatchObject({ status: 404 });
  expect(b.events()).toHaveLength(events);
  // Further inboxes may well be told after the switch, so what they hold is checked and not their
  // number: no conversation may be in them.
  expect(
    b
      .inboxes()
      .slice(inboxes)
      .flatMap(({ conversations }) => conversations),
  ).toEqual([]);
  b.signIn();
  // The next look fails with 401, and `signedOut` tells the windows this empty inbox, with `me` as
  // null.
  await soon(() => expect(b.inboxes().at(-1)).toEqual({ me: null, conversations: [], online: [] }));
  b.signIn(members[1]);
  // Both messages wait for the returning member: the one that came through the stream, and the one
  // sent during the absence. Hearing a message doesn't mark it as read.
  await soon(() => expect(b.inboxes().at(-1)?.conversations[0]).toMatchObject({ unread: 2 }));
});

test('whoever signs in again hears of the open board as before', async () => {
  const vera = service.member('Vera');
  const { board } = await ask(vera, boardRoutes.createBoard, { body: { name: 'Chairs', visibility: 'private' } });
  const app = application(vera);
  await app.listenOn(board.id);
  await soon(() => expect(app.boardEvents()).toEqual(['connected']));
  // The sign-in has expired.
  app.signIn();
  // Gives the sign-out time to take effect. Without the pause, both changes could pass as one, and
  // no stream would have to begin anew.
  await wait(50);
  app.signIn(vera);
  // The second `connected` comes without another `listenOn`: the board is taken up again by
  // itself.
  await soon(() => expect(app.boardEvents()).toEqual(['connected', 'connected']));
});

test('a message arrives although the stream was cut, and nobody asked', async () => {
  const { a, b, id } = await two(['Quin', 'Rosa']);
  await b.ask('subscribe', id);
  await soon(() => expect(b.events()).toHaveLength(1));
  // Ends the streams of this conversation at the service, so the message below is sent while the
  // other side may not be listening.
  await service.diagnose('streams', { place: `conversation:${id}` });
  await send(a, id, 'while-nobody-heard');
  // The page reads anew whenever the stream begins.
  await soon(() => expect(b.events()[1]).toMatchObject({ type: 'connected' }));
});

test('a new picture shows at once, and is sent once', async () => {
  const { a, b, members, id } = await two(['Yara', 'Zeno']);
  const png = await sharp({ create: { width: 8, height: 8, channels: 3, background: '#1d3557' } })
    .png()
    .toBuffer();
  const avatar = `data:image/png;base64,${png.toString('base64')}`;
  await ask(members[0], accountRoutes.changeProfile, { body: { avatar } });
  const shown = () => b.inboxes().at(-1)?.conversations[0];
  // Looks the sender up by id in the newest inbox, as the page would to draw the picture.
  const picture = () => shown()?.members.find((member) => member.id === members[0].id)?.avatar;
  // The other side sees the picture without having asked for anything: the change of profile alone
  // leads to a new inbox.
  await soon(() => expect(picture()).toBe(avatar));
  await send(a, id, 'look');
  await soon(() => expect(shown()?.lastId).toBe('look'));
  // A message has led to another inbox since. The picture has to be in that one too, although the
  // service leaves out pictures it is told are known, as the next lines show.
  expect(picture()).toBe(avatar);
  // Asks the service directly, past the inbox reader. The first answer says in `pictures` what it
  // has sent. Handed back with the second request, this keeps the image data out of that answer.
  const { pictures } = await ask(members[1], conversationRoutes.inbox, { query: {} });
  const again = await ask(members[1], conversationRoutes.inbox, { query: { pictures } });
  expect(JSON.stringify(again)).not.toContain('data:image');
});

test('messages keep the order in which they were written', async () => {
  const { a, b, id } = await two(['Wim', 'Xenia']);
  const path = `/api/conversations/${id}/chat/messages`;
  // Holds a POST to this path up by 200 ms. If the three messages were sent side by side, a later
  // one could reach the service before the delayed one.
  await service.diagnose('rules', { method: 'POST', path, effect: { delay: 200 } });
  // All three are started without waiting for one another, so their order depends on the chat and
  // not on the test.
  await Promise.all(['first', 'second', 'third'].map((text) => send(a, id, text)));
  const { messages } = await b.ask('list', id, {});
  expect(messages.map(({ text }) => text)).toEqual(['first', 'second', 'third']);
});

test('after a change of network, what was on its way goes once more, and nothing overtakes it', async () => {
  const line = await lineTo(service.origin);
  ends.push(line.close);
  const near = service.member('Yngve');
  const far = service.member('Zora');
  // `callAt` gives a function that calls through the line with this member's token.
  // `Object.assign` puts the member's own fields on it, such as the `id` that `application` reads.
  const a = application(Object.assign(callAt(line.origin, far.token), far));
  const made = await a.answer('create', { users: [near.id], name: '' });
  const { id } = (made as { conversation: { id: string } }).conversation;
  await send(a, id, 'before');
  // Asks as the other member, whose calls go straight to the service. This shows what has been
  // stored, whatever state the line is in.
  const texts = async () => {
    const { messages } = await ask(near, chatRoutes.messages, { kind: 'conversations', place: id, query: {} });
    return messages.map(({ text }) => text);
  };
  line.lose();
  const all = Promise.all(['first', 'second', 'third'].map((text) => send(a, id, text)));
  await silence(() => all);
  // Each text is there once and in its place, so sending again neither doubled a message nor let a
  // later one pass an earlier one.
  expect(await texts()).toEqual(['before', 'first', 'second', 'third']);
  // Nobody answers at all: what waits comes back together.
  line.cut(true);
  // `allSettled` waits for both. With `all`, the first failure would end the wait while the other
  // message was still on its way.
  const failed = await Promise.allSettled(['fourth', 'fifth'].map((text) => send(a, id, text)));
  expect(failed.map(({ status }) => status)).toEqual(['rejected', 'rejected']);
  line.cut(false);
  // The same ids go out again, one after the other. `slice(4)` passes over "before" and the three
  // messages that follow it, so a doubled or swapped message would show in the rest.
  for (const text of ['fourth', 'fifth']) await send(a, id, text);
  expect((await texts()).slice(4)).toEqual(['fourth', 'fifth']);
});

test('whatever the network does, everybody ends with the same messages, each once', async () => {
  const names = ['Ann', 'Ben', 'Cleo'];
  const members = names.map((name) => service.member(name));
  const apps = members.map(application);
  const users = members.slice(1).map((member) => member.id);
  const made = await apps[0]!.answer('create', { users, name: 'Chairs' });
  const { id } = (made as { conversation: { id: string } }).conversation;
  const path = `/api/conversations/${id}/chat`;

  /** As a page keeps what it has loaded. */
  const pages = await Promise.all(
    apps.map(async (app) => {
      let loaded = emptyPage;
      const read = async (): Promise<void> => {
        // A read may fail because of the trouble below. It then gives undefined, what was loaded
        // stays as it is, and another read is queued 20 ms later.
        const newest = await app.ask('list', id, {}).catch(() => undefined);
        if (newest) loaded = refreshed(loaded, newest);
        else setTimeout(refresh, 20);
      };
      // One after the other: an answer that comes late knows less.
      let last = Promise.resolve();
      const refresh = (): void => void (last = last.then(read));
      // Set before `subscribe`, so that the first event of the stream already leads to a read.
      app.hear(refresh);
      await app.ask('subscribe', id);
      // Fills the page up backwards: as long as there is more, it asks for what comes before the
      // oldest message it has. The result is the whole conversation, oldest first.
      return async (): Promise<string[]> => {
        while (loaded.hasMore)
          loaded = extended(loaded, await app.ask('list', id, { before: loaded.messages[0]!.seq }));
        return loaded.messages.map(({ text }) => text);
      };
    }),
  );

  let isOver = false;
  const trouble = (async () => {
    // `before` and `after` say on which side of the handling the connection is dropped. After it,
    // the message may be stored although the sender sees a failure, which is the case that could
    // double one.
    const effects = [{ hangUp: 'before' }, { hangUp: 'after' }, { status: 503 }, { delay: 30 }] as const;
    for (let round = 0; !isOver; round++) {
      // Writing and reading are disturbed in different ways at a time. In round 0 a POST gets
      // effect 0 and a GET effect 1; in round 3 they get effects 3 and 0. The streams are cut in
      // rounds 0, 5, 10 and so on.
      await service.diagnose('rules', { method: 'POST', path: `${path}/messages`, effect: effects[round % 4]! });
      await service.diagnose('rules', { method: 'GET', path, effect: effects[(round + 1) % 4]! });
      if (round % 5 === 0) await service.diagnose('streams', { place: `conversation:${id}` });
      await wait(10);
    }
  })();
  // Thirty texts for each of three names, from "Ann-0" to "Cleo-29", which makes the 90 messages
  // expected at the end.
  const written = names.map((name) => Array.from({ length: 30 }, (_, at) => `${name}-${at}`));
  await Promise.all(
    apps.map(async (app, who) => {
      // Each writer stays with one text until it is accepted, always under the same id, and only
      // then goes on to the next. The three writers run at the same time.
      for (const text of written[who]!)
        while (
          (await send(app, id, text).then(
            () => true,
            () => false,
          )) === false
        )
          await wait(5);
    }),
  );
  // Set once everything has been written. Waiting for `trouble` lets its last round finish, so no
  // new rule is made while the result is checked.
  isOver = true;
  await trouble;

  await soon(async () => {
    // Tried repeatedly, as reads may still be queued in the pages. They must agree on the order
    // across the writers too, not just on the set of messages.
    const [first, ...others] = await Promise.all(pages.map((read) => read()));
    expect(first).toHaveLength(90);
    for (const other of others) expect(other).toEqual(first);
    // Picks out one writer's texts by the name they start with. Equality demands that each is
    // there once, and in the order written.
    for (const [who, texts] of written.entries())
      expect(first!.filter((text) => text.startsWith(names[who]!))).toEqual(texts);
  });
});

test('a file goes into a message although answers are lost, and a video plays from any place in it', async () => {
  const { a, b, id } = await two(['Sami', 'Tove']);
  // Big enough to need several reads in `remote`: a first one of 262,144 bytes, then stretches of
  // up to 2,097,152, which makes six if each comes back full.
  const bytes = Buffer.alloc(9_000_000, 'film ');
  const path = join(folder, 'take.mp4');
  writeFileSync(path, bytes);
  // The answer to a PUT of the upload is lost after the service has handled it, so the upload has
  // to cope with a part that may have arrived already.
  await service.diagnose('rules', { method: 'PUT', path: '/api/media-uploads/*', effect: { hangUp: 'after' } });
  const [file] = (await a.ask('upload', id, { requestId: 'r', paths: [path] })) as [Attachment];
  // The first record shows the file under a passing id. The second names that id in `replaces`, so
  // the page can exchange the entry instead of showing the file twice.
  const [first, second] = a.progress() as { pending: Attachment; replaces?: string }[];
  expect(second).toMatchObject({ boardId: id, requestId: 'r', replaces: first!.pending.id });
  expect(a.progress().at(-1)).toMatchObject({ completed: { id: file.id, size: bytes.length } });
  await a.ask('send', id, { id: 'take', text: '', files: [file.id] });
  const { messages } = (await b.ask('list', id, {})) as MessagePage;
  const url = await b.ask('video', id, { id: messages[0]!.files[0]!.id });
  // Plays the part of the player: it draws the body to its end, since `remote` reads a further
  // stretch only when the next part is asked for.
  const read = async (range?: string) => {
    const { status, headers, body } = await b.serve({ method: 'GET', url, ...(range && { range }) });
    const parts: Uint8Array[] = [];
    for await (const part of (body ?? []) as AsyncIterable<Uint8Array>) parts.push(part);
    return { status, range: headers['Content-Range'], bytes: Buffer.concat(parts) };
  };
  expect((await read()).bytes.equals(bytes)).toBe(true);
  // An open range. The first stretch ends at 8,762,143, a second one brings the remaining 237,856
  // bytes, and the end in the header is the size less one.
  const rest = await read('bytes=8500000-');
  expect(rest).toMatchObject({ status: 206, range: 'bytes 8500000-8999999/9000000' });
  expect(rest.bytes.equals(bytes.subarray(8_500_000))).toBe(true);
  // No video was registered under this name, so the answer is a plain 404.
  expect((await b.serve({ method: 'GET', url: 'vqchat://nothing/video' })).status).toBe(404);
  // The file dialog in `application` always answers with `saved`, so that is where the download is
  // written.
  expect(await b.ask('download', id, { id: file.id, name: 'take.mp4' })).toBe(true);
  expect(readFileSync(saved).equals(bytes)).toBe(true);
});

test('nothing is sent when one of the files is empty', async () => {
  const { a, id } = await two(['Uma', 'Vito']);
  // One file holds a single byte and the other none. The good one comes first in `paths`, so an
  // upload that checked files one by one would have begun with it.
  for (const name of ['a.txt', 'b.txt']) writeFileSync(join(folder, name), name === 'a.txt' ? 'a' : '');
  const paths = ['a.txt', 'b.txt'].map((name) => join(folder, name));
  await expect(a.ask('upload', id, { requestId: 'r', paths })).rejects.toThrow('Choose a nonempty file.');
  // No progress was told at all: the files are refused together, before the first is shown as on
  // its way.
  expect(a.progress()).toEqual([]);
});
