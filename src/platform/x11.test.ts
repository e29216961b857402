import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { setTimeout as wait } from 'node:timers/promises';
import { expect, test } from 'vitest';
import type { Client } from 'x11';
import { startDesktop } from '../../tests/desktop.ts';
import { openDisplay, X11 } from './x11.ts';

type Windows = {
  AllocID(): number;
  CreateWindow(id: number, parent: number, ...place: [...place: number[], values: { backgroundPixel: number }]): void;
};

/** A program with windows of one colour each. */
async function startProgram(display: string): Promise<{ client: Client; open(color: number): number }> {
  const { client, screen } = await openDisplay(display);
  const open = (color: number): number => {
    const { AllocID, CreateWindow } = client as unknown as Windows;
    const window = AllocID.call(client);
    CreateWindow.call(client, window, screen[0].root, 100, 100, 200, 150, 0, 0, 0, 0, { backgroundPixel: color });
    return window;
  };
  return { client, open };
}

async function showAll(desktop: X11, client: Client, windows: number[]): Promise<void> {
  await expect
    .poll(async () => {
      // The window manager takes no notice of those that were there before it.
      for (const window of windows) {
        client.UnmapWindow(window);
        client.MapWindow(window);
      }
      await wait(300);
      return (await desktop.programs()).length;
    })
    .toBe(windows.length);
}

test.runIf(process.platform === 'linux')('a window is found, in the frame of the window manager, too', async () => {
  const { display } = await startDesktop();
  const { client, open } = await startProgram(display);
  const desktop = (await X11.connect(display))!;
  const window = open(0xff0000);
  await expect.poll(() => desktop.windowOf(process.pid)).toBe(window);
  client.MapWindow(window);
  await expect.poll(async () => (await desktop.programs()).length).toBe(1);
  expect(await desktop.windowOf(process.pid)).toBe(window);
  desktop.close();
});

test.runIf(process.platform === 'linux')('a new window shows nothing until it is revealed, and no frame', async () => {
  const { display, pointsOf } = await startDesktop();
  const { client, open } = await startProgram(display);
  const desktop = (await X11.connect(display))!;
  const points = () => pointsOf([255, 0, 0]);
  const window = open(0xff0000);
  void desktop.dress(window, { frame: false, hidden: false, inTaskbar: true, onTop: false });
  await showAll(desktop, client, [window]);
  expect(await points()).toBe(0);
  await desktop.reveal(window, '#ff0000');
  await expect.poll(points).toBe(200 * 150);
  client.terminate();
  desktop.close();
});

test.runIf(process.platform === 'linux')('a window that nobody has asked for leaves the keyboard alone', async () => {
  const { display } = await startDesktop();
  const { client, open } = await startProgram(display);
  const desktop = (await X11.connect(display))!;
  const atom = await new Promise<number>((done) =>
    client.InternAtom(false, '_NET_ACTIVE_WINDOW', (_, atom) => done(atom)),
  );
  const active = () =>
    new Promise<number>((done) =>
      client.GetProperty(0, desktop.root, atom, 0, 0, 1, (_, { data }) => done(data.length ? data.readUInt32LE(0) : 0)),
    );
  const written = open(0xff0000);
  client.MapWindow(written);
  // A window manager that has only just begun gives the keyboard to none that is there already.
  await expect
    .poll(async () => {
      await desktop.activate(written);
      return active();
    })
    .toBe(written);
  const look = { frame: true, hidden: false, inTaskbar: true, onTop: false };
  const unasked = open(0x0000ff);
  const dressed = desktop.dress(unasked, { ...look, isUnasked: true });
  await wait(50);
  client.MapWindow(unasked);
  await dressed;
  await desktop.reveal(unasked, '#0000ff');
  expect(await active()).toBe(written);
  // From now on it is a window like any other.
  await desktop.activate(unasked);
  await expect.poll(active).toBe(unasked);
  client.terminate();
  desktop.close();
});

test.runIf(process.platform === 'linux')('Escape is heard before any window has the keyboard', async () => {
  const { display, press } = await startDesktop();
  const desktop = (await X11.connect(display))!;
  let pressed = 0;
  const leave = desktop.onEscape(() => pressed++);
  await expect
    .poll(async () => {
      await press('Escape');
      return pressed;
    })
    .toBeGreaterThan(0);
  leave();
  await desktop.pointer();
  const before = pressed;
  await press('Escape');
  await desktop.pointer();
  expect(pressed).toBe(before);
  desktop.close();
});

/** Another program that passes everything on, as a network does: the server takes it for the one that opens windows. */
async function startNetwork(display: string): Promise<{ display: string; end(): void }> {
  const script = `const { connect, createServer } = require('node:net');
    const server = createServer((near) => {
      const far = connect('/tmp/.X11-unix/X${display.slice(1)}');
      near.pipe(far).pipe(near).on('error', () => {});
      far.on('error', () => {});
    });
    server.listen(0, '127.0.0.1', () => console.log(server.address().port));`;
  const program = spawn(process.execPath, ['-e', script], { stdio: ['ignore', 'pipe', 'inherit'] });
  const [port] = await once(program.stdout, 'data');
  return { display: `127.0.0.1:${Number(port) - 6000}`, end: () => program.kill() };
}

test.runIf(process.platform === 'linux')('over a network, a window is found by what its program says', async () => {
  const network = await startNetwork((await startDesktop()).display);
  const desktop = (await X11.connect(network.display))!;
  const found: number[] = [];
  desktop.watch((window, program) => program === process.pid && found.push(window));
  const { client, open } = await startProgram(network.display);
  const window = open(0xff0000);
  await wait(100);
  const name = await new Promise<number>((done) => client.InternAtom(false, '_NET_WM_PID', (_, atom) => done(atom)));
  client.ChangeProperty(0, window, name, 6, 32, Buffer.from(Uint32Array.of(process.pid).buffer));
  await expect.poll(() => found).toEqual([window]);
  desktop.close();
  network.end();
});

test.runIf(process.platform === 'linux')('a window is seen whole, whatever lies upon it', async () => {
  const { display } = await startDesktop();
  const { client, open } = await startProgram(display);
  const [below, above] = [open(0xff0000), open(0x0000ff)] as const;
  const desktop = (await X11.connect(display))!;
  await showAll(desktop, client, [below, above]);
  const { width, height, colours } = await desktop.see(below);
  const red = Array.from({ length: width * height }, (_, at) => colours[at * 3] === 255 && colours[at * 3 + 2] === 0);
  expect([width, height, red.every(Boolean)]).toEqual([200, 150, true]);
  desktop.close();
});
