// What the online service answers about calls.

import { type Done, get, post } from '../bridge/route.ts';
import type { CallServer, DirectCall } from './calls.ts';

type Client = { clientId: string };

/** A board has one call. Each window that takes part names itself by an id of its own. */
export const callRoutes = {
  join: post('/api/boards/:board/call/join', 'again')<{
    body: Client;
    answer: { name: string; token: string; canEnd: boolean; servers?: CallServer[] };
  }>(),
  /** Every 20 seconds. */
  heartbeat: post('/api/boards/:board/call/heartbeat', 'again')<{ body: Client; answer: Done }>(),
  leave: post('/api/boards/:board/call/leave', 'again')<{ body: Client; answer: Done }>(),
  /** For everybody. */
  end: post('/api/boards/:board/call/end')<{ answer: Done }>(),
  /** Passed on as it is. */
  signal: post('/api/call-seats/:seat/signals')<{ body: { to: string; signal: unknown }; answer: Done }>(),
};

/** Calls from person to person. */
export const directCallRoutes = {
  calls: get('/api/direct-calls')<{ answer: { calls: DirectCall[] } }>(),
  /** The caller chooses the id. */
  start: post('/api/direct-calls', 'again')<{
    body: { id: string; conversationId: string };
    answer: { call: DirectCall };
  }>(),
  call: get('/api/direct-calls/:call')<{ answer: { call: DirectCall } }>(),
  accept: post('/api/direct-calls/:call/accept', 'again')<{ body: Client; answer: { call: DirectCall } }>(),
  join: post('/api/direct-calls/:call/join', 'again')<{
    body: Client;
    answer: { token: string; servers?: CallServer[] };
  }>(),
  heartbeat: post('/api/direct-calls/:call/heartbeat', 'again')<{ body: Client; answer: Done }>(),
  decline: post('/api/direct-calls/:call/decline', 'again')<{ body: Client; answer: Done }>(),
  cancel: post('/api/direct-calls/:call/cancel', 'again')<{ body: Client; answer: Done }>(),
  end: post('/api/direct-calls/:call/end', 'again')<{ body: Client; answer: Done }>(),
};
