// Loaded into the application before its own code, by tests of what happens when something dies or a disk fails.
// The message 'kill-worker' ends the thread that saves, 'cut-line' the line to the browser, and each save that is done reports the highest number among
// the board's notes. While the file QUILLFEN_FAULTS holds "CODE /folder", writing a file below that folder fails with the
// code, halfway. With the code HANG whoever touches such a file waits for as long as that stands there.

import programs from 'node:child_process';
import fs from 'node:fs';
import { syncBuiltinESMExports } from 'node:module';
import threads from 'node:worker_threads';

let worker;
const { Worker } = threads;
threads.Worker = class extends Worker {
  constructor(address, options) {
    // A thread that is given its code doesn't load this by itself.
    super(options?.eval ? `import(${JSON.stringify(import.meta.url)}).then(() => { ${address} })` : address, options);
  }
  postMessage(message, moved) {
    if (message.job === 'save') {
      worker = this;
      // The text moves to the thread.
      const notes = Buffer.from(message.args[0].scene)
        .toString()
        .matchAll(/"text":"(\d+)"/g);
      const saved = Math.max(0, ...Array.from(notes, ([, number]) => Number(number)));
      this.on('message', ({ ok }) => ok && saved && process.send?.({ saved }));
    }
    super.postMessage(message, moved);
  }
};
process.on('message', (message) => message === 'kill-worker' && worker?.terminate());

const { spawn } = programs;
programs.spawn = (program, args, options) => {
  const child = spawn(program, args, options);
  if (args.includes('--remote-debugging-pipe'))
    process.on('message', (message) => {
      // Longer than the browser reads.
      if (message === 'cut-line') child.stdio[3].write(Buffer.alloc(101 * 2 ** 20, ' '));
    });
  return child;
};

const failing = new Map();
const { openSync, statSync, writeSync, readFileSync } = fs;
const fault = () => readFileSync(process.env.QUILLFEN_FAULTS, 'utf8').split(' ');
const hangs = (path) => {
  const [code, folder] = fault();
  return code === 'HANG' && String(path).startsWith(folder);
};
const wait = (path) => {
  while (hangs(path)) Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, 100);
};
for (const name of ['access', 'copyFile', 'open', 'readdir', 'readFile', 'realpath', 'rm', 'stat', 'writeFile']) {
  const real = fs.promises[name];
  fs.promises[name] = async (path, ...rest) => {
    while (hangs(path)) await new Promise((resolve) => setTimeout(resolve, 100));
    return real(path, ...rest);
  };
}
fs.statSync = (path, ...rest) => {
  wait(path);
  return statSync(path, ...rest);
};
fs.openSync = (path, flags, ...rest) => {
  wait(path);
  const file = openSync(path, flags, ...rest);
  const [code, folder] = fault();
  if (flags !== 'r' && folder && String(path).startsWith(folder)) failing.set(file, code);
  else failing.delete(file);
  return file;
};
fs.writeSync = (file, bytes, offset, length, at) => {
  const code = failing.get(file);
  const written = writeSync(file, bytes, offset, code ? length >> 1 : length, at);
  if (code) throw Object.assign(new Error(`${code}: write`), { code });
  return written;
};
syncBuiltinESMExports();
