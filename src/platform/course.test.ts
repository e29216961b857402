/*
 * Checks with a single Course that has a site: landing on one of our own pages leaves the wanted
 * page allowed, while once the window has landed on the site, that same page is refused.
 */
import { expect, test } from 'vitest';
import { addressOf } from './addresses.ts';
import { Course } from './course.ts';

test('a page that was on its way keeps no other of ours from coming, and the site none but the wanted one', () => {
  const site = { origin: 'https://boards.example.com', partition: 'x' };
  const course = new Course({ page: 'loading', site });
  const home = course.set('home');
  course.went(addressOf({ page: 'loading' }));
  expect([course.shown, course.allows(home, undefined)]).toEqual(['loading', true]);
  course.went(home);
  course.went('https://boards.example.com/account');
  expect([course.shown, course.allows(home, undefined)]).toEqual(['https://boards.example.com/account', false]);
});
