// Where networks keep the members' computers apart, a server that both reach helps them to find each other, or passes
// everything on. Whoever runs the service for a team may name some:
//   QUILLFEN_CALL_SERVERS="stun:stun.example.com:3478 turn:turn.example.com:3478" QUILLFEN_CALL_SECRET="…"
// With the secret that such a server shares, each member gets a name and password that end by themselves. Those that stand
// in an address, "turn:name:password@turn.example.com", everybody gets, and keeps after leaving the team.

import { createHmac } from 'node:crypto';
import type { CallServer } from '../calls.ts';

const form = /^(stun|turn):(?:([^:@]+):([^@]+)@)?([\w.-]+|\[[\da-f:]+\])(:\d+)?$/i;
/** In seconds: longer than any call. */
const lifetime = 24 * 60 * 60;

export type CallServersFor = (account: string, now: number) => CallServer[];

export function readCallServers(
  { QUILLFEN_CALL_SERVERS: text = '', QUILLFEN_CALL_SECRET: secret = '' }: NodeJS.ProcessEnv = process.env,
): CallServersFor {
  const servers = text
    .split(/\s+/)
    .filter(Boolean)
    .map((each) => {
      const [, kind, username, credential, host, port = ''] = form.exec(each) ?? [];
      const isOwn = kind?.toLowerCase() === 'turn' && !credential;
      if (!kind || !host || (isOwn && !secret))
        throw new Error(
          'QUILLFEN_CALL_SERVERS must look like "stun:host:3478 turn:name:password@host:3478", or "turn:host:3478" beside a QUILLFEN_CALL_SECRET.',
        );
      return {
        isOwn,
        server: { urls: `${kind}:${host}${port}`, ...(credential && username && { username, credential }) },
      };
    });
  return (account, now) => {
    const username = `${Math.floor(now / 1000) + lifetime}:${account}`;
    return servers.map(({ isOwn, server }) =>
      isOwn
        ? { ...server, username, credential: createHmac('sha1', secret).update(username).digest('base64') }
        : server,
    );
  };
}
