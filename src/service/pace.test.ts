import { expect, test } from 'vitest';
import { Attempts } from '../cloud/service/passwords.ts';
import { Pace } from './pace.ts';

const day = 24 * 60 * 60 * 1000;

test('whoever did something while the clock was ahead may go on once it is right', () => {
  const pace = new Pace();
  expect([pace.tryTake('Mara', 3 * day), pace.tryTake('Mara', day)]).toEqual([true, true]);

  const attempts = new Attempts();
  for (let nth = 0; nth < 8; nth++) attempts.note('mara', 3 * day);
  expect(() => attempts.check('mara', 3 * day)).toThrow('Too many attempts.');
  expect(() => attempts.check('mara', day)).not.toThrow();
});
