// Where networks keep the members' computers apart, a server that both reach helps them to find each other, or passes
// everything on. Whoever runs the service for a team may name some:
//   QUILLFEN_CALL_SERVERS="stun:stun.example.com:3478 turn:name:password@turn.example.com:3478"

import type { CallServer } from '../calls.ts';

const form = /^(stun|turn):(?:([^:@]+):([^@]+)@)?([\w.-]+|\[[\da-f:]+\])(:\d+)?$/i;

export function readCallServers(text = process.env['QUILLFEN_CALL_SERVERS'] ?? ''): CallServer[] {
  return text
    .split(/\s+/)
    .filter(Boolean)
    .map((each) => {
      const [, kind, username, credential, host, port = ''] = form.exec(each) ?? [];
      if (!kind || !host || (kind === 'turn' && !credential))
        throw new Error('QUILLFEN_CALL_SERVERS must look like "stun:host:3478 turn:name:password@host:3478".');
      return { urls: `${kind}:${host}${port}`, ...(credential && username && { username, credential }) };
    });
}
