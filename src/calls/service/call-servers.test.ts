/*
 * Hands settings over as plain objects and sets the clock to 0, so that names and signatures can
 * be compared to the letter.
 */
import { expect, test } from 'vitest';
import { readCallServers } from './call-servers.ts';

test('a server that shares its secret gets a name and password for each member, which end by themselves', () => {
  const servers = readCallServers({
    QUILLFEN_CALL_SERVERS: 'stun:a.example turn:b.example:3478 turn:all:word@c.example',
    QUILLFEN_CALL_SECRET: 'north',
  });
  expect(servers('mara', 0)).toEqual([
    { urls: 'stun:a.example' },
    // As `openssl dgst -sha1 -hmac north` signs it.
    { urls: 'turn:b.example:3478', username: '86400:mara', credential: 'aHuLlKZkU25rg69FFDsGDt+moRQ=' },
    { urls: 'turn:c.example', username: 'all', credential: 'word' },
  ]);
  // Without a secret or a password in the address, reading itself fails, before anyone asks for
  // servers.
  expect(() => readCallServers({ QUILLFEN_CALL_SERVERS: 'turn:b.example' })).toThrow('must look like');
});
