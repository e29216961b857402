/*
 * Runs the dialogs and cards for people in a real page, against a fake `board` that notes every
 * request and answers from a table. A test sets the answers, works the page as a user would, and
 * then compares what is shown with what was asked. News goes the other way, through the listeners
 * that the page has registered. All tests share the one page: the requests are forgotten before
 * each, but answers and open dialogs are not, so a test has to close what it opens.
 */
import { beforeEach, expect, test } from 'vitest';
import { openPage, prepare } from '../../../tests/page.ts';
import type { MemberNotification } from '../../cloud/notification.ts';

/**
 * These names are globals of the page, so they can be used only within `page.evaluate`. Here they
 * are declared for their types.
 */
declare const list: typeof import('./notifications.ts');
declare const tasks: typeof import('./tasks.ts');
declare const profiles: typeof import('./profile.ts');
declare const cards: typeof import('./person-card.ts');
declare const mentions: typeof import('./mention-buttons.ts');
declare const dialogs: typeof import('../../chrome/page/dialogs.ts');

/** The core: `answers` says what an action answers, or the sentence that it fails with. */
type Core = {
  answers: Record<string, unknown>;
  /**
   * Without the method of `board` that was used: `profile` asked of a board and of a conversation
   * look the same here.
   */
  asked: [action: string, data: Record<string, unknown>][];
  /**
   * By the name of the method that registered the listener, such as `onNotifications`. A second
   * registration replaces the first.
   */
  tell: Record<string, (news: unknown) => void>;
};
declare const core: Core;

const page = await openPage(
  import.meta.url,
  {
    list: './notifications.ts',
    tasks: './tasks.ts',
    profiles: './profile.ts',
    cards: './person-card.ts',
    mentions: './mention-buttons.ts',
    dialogs: '../../chrome/page/dialogs.ts',
  },
  {
    markup: '<p id="text"></p><button id="author">Ann</button>',
    before: () => {
      const settings = { enabled: false, sounds: true, callSounds: true };
      const core: Core = { answers: { settings }, asked: [], tell: {} };
      const ask = async (action: string, data: Record<string, unknown>) => {
        core.asked.push([action, data]);
        const value = core.answers[action];
        // A text is always a failure, so no action can succeed with one. An action without an
        // entry succeeds with `undefined`.
        return typeof value === 'string' ? { ok: false, error: value } : { ok: true, value };
      };
      // Methods whose name starts with `on` take a listener; any other is a request.
      const member = (name: string) =>
        name.startsWith('on') ? (listener: (news: unknown) => void) => (core.tell[name] = listener) : ask;
      // The proxy has every method that is looked up, and says so to `in` as well, so nothing
      // needs to be listed here.
      Object.assign(globalThis, {
        core,
        board: new Proxy({}, { get: (_, name: string) => member(name), has: () => true }),
      });
    },
  },
);
await prepare(page, () => {
  // The writer below is what gives the card of a person its "Direct message", which the last test
  // expects.
  dialogs.installDialogDismiss();
  // As the chat does.
  profiles.writers.add(async () => () => {});
});
beforeEach(() => page.evaluate(() => void (core.asked.length = 0)));

/**
 * Answers the data of each request for this action, in the order asked. The array around `data` is
 * what `flatMap` takes off again.
 */
const asked = (action: string) =>
  page.evaluate((action) => core.asked.flatMap(([name, data]) => (name === action ? [data] : [])), action);
/**
 * Merged into what is there: an answer from an earlier test holds until it is replaced.
 */
const answer = (answers: Record<string, unknown>) =>
  page.evaluate((answers) => void Object.assign(core.answers, answers), answers);

/**
 * Taken as HTML it would add elements and change the title of the page. The tests expect to read
 * it letter by letter.
 */
const markup = '<img src=x onerror="document.title=1"><b>Ann</b>';
/**
 * Unread unless `fields` says otherwise, because it is spread last.
 */
const news = (fields: Partial<MemberNotification>): MemberNotification => ({
  ...{ id: 'n', kind: 'mention', board_id: 'b', board_name: 'Kiln', actor: 'Ann', message_id: 'm', parent_id: '' },
  ...{ read_at: null, ...fields },
});

test('notifications are texts, and open what they are about', async () => {
  const notifications = [
    news({ id: '1', actor: markup }),
    news({ id: '2', kind: 'task', task_title: markup, read_at: 5 }),
    news({
      ...{ id: '3', kind: 'table-assignment' },
      record: {
        ...{ name: 'Crates', tableName: 'Deliveries', schedule: null, historical: true },
        ...{ available: false, state: 'deleted-record', tableId: 't', recordId: 'r' },
      },
    }),
  ];
  // Both fail at first, so that the retry and the repeated press are tried too.
  await answer({ list: 'Sign in through Your boards first.', open: 'This notification is no longer available.' });
  await page.evaluate((notifications) => {
    core.tell['onNotifications']!({ notifications, me: 'me', isUnread: true });
    list.showNotifications();
  }, notifications);
  await page.waitForSelector('text=Sign in through Your boards first.');
  await answer({ list: {} });
  await page.click('text=Retry');
  await page.waitForSelector('.people-list');
  // A row is read as one text, a card part by part. The second was read at 5 and says "Read"; the
  // others have null, and so are new or unread.
  expect(await page.locator('.people-row, .people-card :is(strong, span, button)').allInnerTexts()).toEqual([
    `${markup} mentioned you · new Kiln`,
    ...[markup, 'Ann assigned you this task', 'Kiln', 'Read', 'Open task'],
    ...['Crates', 'Ann assigned you this record', 'Deliveries · Kiln', 'Record deleted', 'Unread', 'Open record'],
  ]);
  expect(await page.locator('.people-list :is(img, b)').count()).toBe(0);
  expect(await page.locator('text=Open record').isDisabled()).toBe(true);

  await page.click('.people-row');
  await page.waitForSelector('text=This notification is no longer available.');
  // Null is no text and so counts as success: this time the dialog closes.
  await answer({ open: null });
  await page.click('.people-row');
  await page.waitForSelector('dialog', { state: 'detached' });
  // The failed press and the one after it each asked once, with the same id.
  expect(await asked('open')).toEqual([{ id: '1' }, { id: '1' }]);
});

test('a task that is sent again after a failure is the same task', async () => {
  await answer({
    members: { members: [{ id: 'ann', name: 'Ann' }], me: 'me' },
    ...{ tasks: { tasks: [] }, 'task-save': 'The service could not be reached.' },
  });
  await page.evaluate(() => {
    const target = { id: 'vase', kind: 'item', name: 'Vase' } as const;
    tasks.taskPanel({ boardId: 'b', target, canEdit: true, onLocate: () => {} });
  });
  // Counted from zero: the first choice is the person, the second the action. The due date is
  // hidden until "task" is chosen.
  await page.selectOption('select >> nth=1', 'task');
  // The month comes first: this is expected below as 2027-01-08.
  await page.getByLabel('Due date').fill('1/8/27');
  await page.click('text=Send');
  await page.waitForSelector('text=The service could not be reached.');
  await answer({ 'task-save': {} });
  await page.click('text=Send');
  // After the task is sent, the panel opens again without its target. As `tasks` still answers an
  // empty list, this hint is what shows.
  await page.waitForSelector('text=Select a board item, then use @');
  const [first, second, ...more] = await asked('task-save');
  // Equal in every field, the id included, by which a repeated request can be known.
  expect(second).toEqual(first);
  expect(more).toEqual([]);
  expect(first).toMatchObject({
    title: 'Vase',
    kind: 'task',
    dueDate: '2027-01-08',
    targetId: 'vase',
    priority: 'normal',
  });
  // The next test waits until no dialog is left, so this one must not stay open.
  await page.keyboard.press('Escape');
});

test('a profile is saved without its picture, unless that was changed', async () => {
  const picture = await page.evaluate(() => document.createElement('canvas').toDataURL());
  const profile = { id: 'me', name: 'Me', avatar: picture, email: '', website: '', socials: '{}' };
  await answer({ profile: { profile }, 'profile-save': {} });
  // Each round starts from the same stored profile, since saving does not change what `profile`
  // answers. An address typed in the first round is therefore gone in the second.
  const edit = async (change: () => Promise<unknown>) => {
    await page.evaluate(() => {
      // Sets who is signed in: only for that id does `openProfile` show the form instead of the
      // profile to read.
      core.tell['onNotifications']!({ notifications: [], me: 'me', isUnread: false });
      profiles.openProfile('me', { id: 'b' });
    });
    await page.waitForSelector('text=Save profile');
    await change();
    await page.click('text=Save profile');
    await page.waitForSelector('dialog', { state: 'detached' });
  };
  await edit(() => page.fill('input[type="email"]', ' me@kiln.example '));
  await edit(() => page.click('text=Remove image'));
  const buffer = Buffer.from(picture.slice(picture.indexOf(',') + 1), 'base64');
  // The picture is loaded after it is chosen; saving before the hint appears could miss it.
  await edit(() =>
    page
      .setInputFiles('input[type="file"]', { name: 'me.png', mimeType: 'image/png', buffer })
      .then(() => page.waitForSelector('text=Drag to reposition.')),
  );
  // A missing picture becomes the text "undefined", which tells it from an empty one. Fifteen
  // characters are just enough for `data:image/webp`.
  const sent = (await asked('profile-save')).map(({ avatar, email }) => [email, `${avatar}`.slice(0, 15)]);
  // Left alone, the picture is not sent; removed, it is sent empty; replaced, it is sent as a new
  // image.
  expect(sent).toEqual([
    ['me@kiln.example', 'undefined'],
    ['', ''],
    ['', 'data:image/webp'],
  ]);
});

test('the names of members in a text lead to them, and to nothing else', async () => {
  const html = await page.evaluate(() => {
    const text = document.getElementById('text')!;
    // `append` takes the string as text, so `<b>` stays visible characters. The name within the
    // code element must be left alone.
    text.append('Ask @ann, <b>@Bo</b>', Object.assign(document.createElement('code'), { textContent: '@Ann' }));
    const open = (id: string) => (document.title = id);
    const members = [
      { id: '1', name: 'Ann' },
      { id: '2', name: 'Bo' },
    ];
    // The second time must find nothing left to do, or names would be wrapped twice.
    for (let time = 0; time < 2; time++) mentions.decorateMentions(text, members, open);
    return [...text.childNodes].map(({ nodeName, textContent }) => `${nodeName} ${textContent}`);
  });
  expect(html).toEqual(['#text Ask ', 'SPAN @ann', '#text , <b>', 'SPAN @Bo', '#text </b>', 'CODE @Ann']);
  await page.click('text=@Bo');
  expect(await page.title()).toBe('2');
});

test('the card of a person opens beside the pointer, and leaves with it or with Escape', async () => {
  await page.evaluate(() =>
    cards.bindPersonCard(document.getElementById('author')!, { id: 'ann', name: 'Ann' }, { id: 'b' }),
  );
  await page.hover('#author');
  await page.waitForSelector('.person-card');
  expect(await page.locator('.person-card > *').allInnerTexts()).toEqual(['Ann', 'View profile', 'Direct message']);
  // The pointer crosses from the name to the card, which must survive that. Only the move far away
  // lets it go.
  await page.hover('text=Direct message');
  await page.mouse.move(900, 700);
  await page.waitForSelector('.person-card', { state: 'detached' });
  await page.hover('#author');
  await page.waitForSelector('.person-card');
  await page.keyboard.press('Escape');
  // Not waited for: Escape removes the card at once, without the delay that a leaving pointer has.
  expect(await page.locator('.person-card').count()).toBe(0);
});
