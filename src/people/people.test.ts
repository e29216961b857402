/*
 * Checks the rules about people that need no page: which names a text means, when a sound is due,
 * what a profile links to, how a picture is cut, and how records and dates are told. Most tests
 * give plain values to one function and compare the whole answer, so a changed wording or an added
 * field shows up here. Time is passed in as a number where it matters, so no test waits.
 */
import { expect, test } from 'vitest';
import { tableOf } from '../../tests/example-table.ts';
import { recordNotificationDetails } from '../tables/records/record-details.ts';
import type { Value } from '../tables/table.ts';
import { cropped } from './crop.ts';
import { profileLinks } from './links.ts';
import { mentionFinder } from './mentions-in-text.ts';
import { notificationSchedule } from './notification-text.ts';
import { SoundPolicy } from './sound-policy.ts';

test('a text names those members whom it can only mean', () => {
  // "Bo" and "bo" differ only in case, so neither can be meant for certain. The empty name is
  // there because a bare "@" must not match it.
  const members = ['Ann', 'Ann Lee', 'Bo', 'bo', 'Zoë', ''].map((name, at) => ({ id: `${at}`, name }));
  const find = mentionFinder(members);
  const cases = [
    ['@ann lee, look', '@ann lee'],
    ['Ask @Ann, or @ANN LEE!', '@Ann @ANN LEE'],
    ['mail me at me@ann', ''],
    ['@@Ann @Anna @Ann_2', ''],
    ['@Bo, which Bo?', ''],
    ['(@Zoë)', '@Zoë'],
    ['@ nobody', ''],
  ] as const;
  for (const [text, named] of cases)
    expect(
      find(text).map(({ at, length }) => text.slice(at, at + length)),
      text,
    ).toEqual(named ? named.split(/ (?=@)/) : []);
});

test('something new is heard once, and never two at a time', () => {
  // One policy for all cases: each row depends on those before it, and their order matters.
  const policy = new SoundPolicy();
  // Id, whether sounds are on, the time in milliseconds, and whether it is heard. "c" stays silent
  // at 9000 because it was already offered at 7000. "a" is heard again at 300,001, though it was
  // offered in between at 5000.
  const cases = [
    ['a', true, 0, true],
    ['a', true, 5000, false],
    ['b', true, 6000, true],
    ['c', true, 7000, false], // too soon after the last
    ['c', true, 9000, false],
    ['d', false, 10_000, false],
    ['d', true, 20_000, false], // it was offered while sounds were off
    ['', true, 30_000, false],
    ['a', true, 300_001, true],
  ] as const;
  for (const [id, enabled, now, isHeard] of cases)
    expect(policy.accept(id, enabled, now), `${id} ${now}`).toBe(isHeard);
});

test('a profile offers plain addresses only', () => {
  const links = (profile: { email?: string; website?: string; socials?: string }) =>
    profileLinks({ email: '', website: '', socials: '', ...profile }).map(({ name, url }) => `${name} ${url}`);
  // The "?" and "=" are encoded, so "bcc" remains part of the address instead of becoming a field
  // of the mail. The `javascript:` address yields no link.
  expect(links({ email: 'ann@kiln.example?bcc=all@kiln.example', website: 'javascript:alert(1)' })).toEqual([
    'Email mailto:ann@kiln.example%3Fbcc%3Dall%40kiln.example',
  ]);
  // `socials` may also be a bare address instead of JSON; it is then offered as an additional
  // website.
  expect(links({ website: 'https://kiln.example', socials: 'https://kiln.example/old' })).toEqual([
    'Website https://kiln.example/',
    'Additional website https://kiln.example/old',
  ]);
  // "YouTube" falls out for its `data:` address. "Mail" falls out although its address is a web
  // address like that of "X".
  expect(
    links({ socials: '{"X":"https://x.example/ann","YouTube":"data:text/html,1","Mail":"https://no.example"}' }),
  ).toEqual(['X https://x.example/ann']);
});

test('a picture always fills the square that is cut out of it', () => {
  const wide = { w: 600, h: 300 };
  // The shorter side is brought to 240, so 600 by 300 becomes 480 by 240. That leaves 240 to spare
  // in width, 120 to each side: the offset 500 is held at 120, and the 50 in height at 0.
  expect(cropped(wide, 1, { x: 500, y: 50 })).toEqual({ x: 0, y: 0, w: 480, h: 240, offset: { x: 120, y: 0 } });
  // Twice as large, there are 480 in height and again 120 to each side, so -500 is held at -120
  // and the upper edge lies at -120 - 120 = -240.
  expect(cropped(wide, 2, { x: 0, y: -500 })).toEqual({ x: -360, y: -240, w: 960, h: 480, offset: { x: 0, y: -120 } });
  // A picture smaller than the square is enlarged to 240.
  expect(cropped({ w: 20, h: 20 }, 1, { x: 9, y: 9 })).toMatchObject({ w: 240, h: 240, offset: { x: 0, y: 0 } });
});

test('a record is told by names that people can read', () => {
  // The id of the one member that is known here. In a name it is replaced by what that member is
  // called.
  const id = '0f8fad5b-d9cb-469f-a165-70867728950e';
  // "$&" has a meaning in the replacement text of `replace`; it has to come out unchanged.
  const name = (value: Value) =>
    recordNotificationDetails(...firstOf({ Name: 'text' }, value), [{ id, name: '$& Ann' }]).name;
  // An id that belongs to nobody known makes the whole name unavailable, so it is not shown raw. A
  // long name is cut at 500.
  expect([`${id} paints`, ' ', `Ask ${id.replace('0', '1')}`, 'x'.repeat(600)].map(name)).toEqual([
    '$& Ann paints',
    'Untitled record',
    'Record name unavailable',
    'x'.repeat(500),
  ]);
});

test('a record is due when its first range says so, or else its first date', () => {
  const due = (fields: Parameters<typeof tableOf>[1], ...values: Value[]) =>
    recordNotificationDetails(...firstOf(fields, ...values), []).schedule;
  const days = { start: '2027-01-11', end: '2027-01-12' };
  const timeZone = 'UTC';
  // The range wins, although the single date stands before it.
  expect(due({ Name: 'text', Day: 'date', Days: 'daterange' }, 'a', '2027-03-01', days)).toEqual({
    type: 'daterange',
    ...days,
    timeZone,
  });
  // Two date fields make one schedule when the name of the second marks it as the end.
  expect(due({ Name: 'text', Begin: 'date', 'End of it': 'date' }, 'a', days.start, days.end)).toEqual({
    type: 'date',
    ...days,
    timeZone,
  });
  // "Endless" only begins like "End", so it is not taken for one.
  expect(due({ Name: 'text', Day: 'date', Endless: 'date' }, 'a', days.start, days.end)).toEqual({
    type: 'date',
    start: days.start,
    timeZone,
  });
  expect(due({ Name: 'text', Day: 'date' }, 'a', '')).toBeNull();
});

test('a schedule names the day as its board has it, and its end only if there is one', () => {
  const day = notificationSchedule({ type: 'date', start: '2027-01-11' });
  expect(day).toContain('11');
  // An end on the day of the start adds nothing, and the text is the same as for a single date.
  expect(notificationSchedule({ type: 'daterange', start: '2027-01-11', end: '2027-01-11' })).toBe(day);
  expect(notificationSchedule({ type: 'daterange', start: '2027-01-11', end: '2027-01-12' })).toContain(`${day} – `);
  expect(notificationSchedule({ type: 'datetime', start: 'soon' })).toBe('Schedule unavailable');
  // The start is fine here; the unknown time zone alone makes the schedule unavailable.
  expect(notificationSchedule({ type: 'datetime', start: '2027-01-11T09:00:00.000Z', timeZone: 'Nowhere' })).toBe(
    'Schedule unavailable',
  );
});

/**
 * Answers a pair, to be spread as the first two arguments of `recordNotificationDetails`: the
 * table and its only row.
 */
function firstOf(fields: Parameters<typeof tableOf>[1], ...values: Value[]) {
  const table = tableOf('plan', fields, values);
  return [table, table.rows[0]!] as const;
}
