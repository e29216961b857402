/*
 * Checks how senderOf shortens an address to what counts as one sender, in several spellings of
 * the same address.
 */
import { expect, test } from 'vitest';
import { senderOf } from './request.ts';

test.each([
  ['203.0.113.7', '203.0.113.7', '203.0.113.7'],
  ['2001:db8:1:2:3:4:5:6', '2001:db8:1:2', '2001:db8:1'],
  ['2001:db8:1:2::6', '2001:db8:1:2', '2001:db8:1'],
  ['2001:db8::6', '2001:db8:0:0', '2001:db8:0'],
  ['[2001:0DB8:0001:2::6]:50000', '2001:db8:1:2', '2001:db8:1'],
  ['203.0.113.7:50000', '203.0.113.7', '203.0.113.7'],
  ['::ffff:203.0.113.7', '203.0.113.7', '203.0.113.7'],
  ['::ffff:cb00:7107', '203.0.113.7', '203.0.113.7'],
  ['64:ff9b::203.0.113.7', '203.0.113.7', '203.0.113.7'],
])('%s counts as one with its household %s, and as one with its site %s', (address, household, site) => {
  const message = { headers: { 'x-forwarded-for': `10.0.0.1, ${address}` }, socket: {} } as never;
  const service = { origin: 'https://boards.example.com' };
  expect([senderOf(message, service), senderOf(message, service, 'site')]).toEqual([household, site]);
});
