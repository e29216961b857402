// Loaded into the application before its own code, by tests of what happens when something dies or a disk fails.
// The message 'kill-worker' ends the thread that saves, and each save that is done reports the highest number among
// the board's notes. While the file QUILLFEN_FAULTS holds "CODE /folder", writing
// a file below that folder fails with the code, a little way in.

import fs from 'node:fs';
import { syncBuiltinESMExports } from 'node:module';
import threads from 'node:worker_threads';

let worker;
const { Worker } = threads;
threads.Worker = class extends Worker {
  constructor(address, options) {
    const { job, args } = options?.workerData ?? {};
    // The text moves to the thread.
    const notes =
      job === 'save'
        ? Buffer.from(args[0].scene)
            .toString()
            .matchAll(/"text":"(\d+)"/g)
        : [];
    const saved = Math.max(0, ...Array.from(notes, ([, number]) => Number(number)));
    super(address, options);
    worker = this;
    this.on('message', ({ ok }) => ok && saved && process.send?.({ saved }));
  }
};
process.on('message', (message) => message === 'kill-worker' && worker?.terminate());

const left = new Map();
const { openSync, writeSync } = fs;
fs.openSync = (path, flags, ...rest) => {
  const file = openSync(path, flags, ...rest);
  const [code, folder] = fs.readFileSync(process.env.QUILLFEN_FAULTS, 'utf8').split(' ');
  if (flags !== 'r' && folder && String(path).startsWith(folder)) left.set(file, { code, writes: 1 });
  else left.delete(file);
  return file;
};
fs.writeSync = (file, ...rest) => {
  const fault = left.get(file);
  if (fault && !fault.writes--) throw Object.assign(new Error(`${fault.code}: write`), { code: fault.code });
  return writeSync(file, ...rest);
};
syncBuiltinESMExports();
