// A thread that keeps one user's conversations as text, and encrypts and writes them.

import { parentPort, workerData } from 'node:worker_threads';
import { spoken } from '../../../core/file-failure.ts';
import { StateFile, type StateNews, type StoredState } from './state-file.ts';

export type StateWorkerData = { path: string; key: Uint8Array };
export type StateWorkerAnswer = { state: StoredState | undefined } | { saved: true } | { error: string };

const { path, key } = workerData as StateWorkerData;
const file = new StateFile(path, key);
const tell = (answer: StateWorkerAnswer) => parentPort!.postMessage(answer);

parentPort!.on('message', async (news: StateNews | 'read') => {
  try {
    if (news !== 'read') {
      await file.write(news);
      return tell({ saved: true });
    }
    // Both threads look at the same pictures, so nothing long is copied.
    tell({ state: await file.read() });
  } catch (error) {
    tell({ error: spoken(error, 'save this conversation') });
  }
});
