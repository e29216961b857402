// A display for computers that have none: nobody sees it on a screen, but a VNC viewer shows it.

import { spawn } from 'node:child_process';
import { randomBytes } from 'node:crypto';
import { rmSync, writeFileSync } from 'node:fs';
import { hostname, tmpdir } from 'node:os';
import { join } from 'node:path';
import { setUpPrograms } from './setup.mjs';

/** Makes a display for this process and those that it starts, and says how to look at it. */
export async function showOnOwnDisplay() {
  if (!setUpPrograms({ Xvfb: 'xvfb', openbox: 'openbox', x11vnc: 'x11vnc' }))
    throw new Error(
      'There is no display. Start Quillfen on a desktop, or install xvfb, openbox and x11vnc to have one made.',
    );
  process.env.DISPLAY = await startDisplay('1600x1000');
  console.log(`There is no display here, so Quillfen runs on one of its own, ${process.env.DISPLAY}.`);
  // The window need not wait for the viewer.
  void startViewer();
}

/** A screen with a window manager; answers its name. Both end with this process, however that happens. */
export async function startDisplay(size) {
  const script = `Xvfb -displayfd 3 -screen 0 ${size}x24 -nolisten tcp 2>/dev/null & read -r end; kill $!`;
  // Away from the terminal, whose Ctrl+C would otherwise end it before the application.
  const server = spawn('sh', ['-c', script], { stdio: ['pipe', 'ignore', 'inherit', 'pipe'], detached: true });
  server.unref();
  server.stdin.unref();
  const display = `:${await firstLine(server.stdio[3])}`;
  const env = { ...process.env, DISPLAY: display };
  spawn('openbox', { env, stdio: 'ignore', detached: true }).unref();
  return display;
}

async function startViewer() {
  const password = randomBytes(6).toString('base64url');
  const file = join(tmpdir(), `quillfen-${password}`);
  writeFileSync(file, password, { mode: 0o600 });
  const viewer = spawn('x11vnc', ['-localhost', '-forever', '-shared', '-quiet', '-passwdfile', `rm:${file}`], {
    stdio: ['ignore', 'pipe', 'ignore'],
    detached: true,
  });
  viewer.unref();
  const port = (await firstLine(viewer.stdout)).replace('PORT=', '');
  rmSync(file, { force: true });
  console.log(`To look at it, connect a VNC viewer to localhost:${port} with the password ${password}
From another computer, first run there:  ssh -L ${port}:localhost:${port} ${hostname()}`);
}

/** Keeps the stream open, but not this process. */
function firstLine(stream) {
  return new Promise((resolve, reject) => {
    let text = '';
    stream.on('data', (chunk) => {
      text += chunk;
      if (!text.includes('\n')) return;
      resolve(text.trim());
      stream.unref();
    });
    stream.once('end', () => reject(new Error('The display could not be started.')));
  });
}
