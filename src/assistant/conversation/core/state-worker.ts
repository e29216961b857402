// A thread that keeps one user's conversations as text, and encrypts and writes them.

import { parentPort, workerData } from 'node:worker_threads';
import { sentence } from '../../../bridge/bridge.ts';
import type { StoredConversation } from '../conversation.ts';
import { StateFile, type StateNews } from './state-file.ts';

export type StateWorkerData = { path: string; key: Uint8Array };
export type StateWorkerAnswer =
  { session: StoredConversation } | { rest: object | undefined } | { saved: true } | { error: string };

const { path, key } = workerData as StateWorkerData;
const file = new StateFile(path, key);
const tell = (answer: StateWorkerAnswer) => parentPort!.postMessage(answer);

parentPort!.on('message', async (news: StateNews | 'read') => {
  try {
    if (news !== 'read') {
      await file.write(news);
      return tell({ saved: true });
    }
    const state = await file.read();
    if (!state) return tell({ rest: undefined });
    const { sessions, ...rest } = state;
    // One by one: each message holds up whoever gets it.
    for (const session of sessions) tell({ session });
    tell({ rest });
  } catch (error) {
    tell({ error: sentence(error) });
  }
});
