/*
 * Sends two slow bodies to a real server: one client manages 5000 bytes a minute, the other a
 * single byte. A faked clock moves on by a minute whenever both parts have arrived. After sixty of
 * them the first has its answer, and the other has lost its connection without one.
 */
import { once } from 'node:events';
import { createServer } from 'node:http';
import { type AddressInfo, connect, type Socket } from 'node:net';
import { setTimeout as wait } from 'node:timers/promises';
import { expect, test, vi } from 'vitest';
import { readBytes } from './request.ts';
import { takeSteadyRequests } from './steady-requests.ts';

test('a request may take an hour as long as it comes, and who sends a byte now and then goes', async () => {
  // Only the interval that `takeSteadyRequests` looks by is faked; the sockets and `wait` need
  // real time.
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] });
  const server = createServer(async (message, response) => {
    const bytes = await readBytes(message, 1e6).catch(() => undefined);
    response.end(String(bytes?.length));
  });
  const there: Socket[] = [];
  server.on('connection', (socket) => there.push(socket));
  takeSteadyRequests(server);
  server.listen(0, '127.0.0.1');
  await once(server, 'listening');
  // 5000 is above the 4096 bytes that have to come in a minute, and 60 times 5000 is just the
  // announced length.
  const [steady, idle] = [5000, 1].map((size) => {
    const socket = connect((server.address() as AddressInfo).port, '127.0.0.1');
    const heard = { text: '', isOver: false };
    socket.on('data', (part) => (heard.text += part)).on('close', () => (heard.isOver = true));
    socket.on('error', () => {});
    socket.write('POST / HTTP/1.1\r\nHost: a\r\nContent-Length: 300000\r\n\r\n');
    return { socket, heard, part: 'x'.repeat(size) };
  }) as [Sender, Sender];
  // Bytes still under way when the clock moves would be missing from that minute, and the steady
  // client would be cut off too.
  const hasArrived = () =>
    [steady, idle].every(({ socket }) => {
      const other = there.find(({ remotePort }) => remotePort === socket.localPort);
      return !other || other.bytesRead === socket.bytesWritten;
    });
  while (there.length < 2) await wait(5);
  for (let minute = 0; minute < 60; minute++) {
    for (const { socket, part } of [steady, idle]) if (!socket.destroyed) socket.write(part);
    while (!hasArrived()) await wait(5);
    vi.advanceTimersByTime(60_000);
  }
  await expect.poll(() => steady.heard.text).toContain('300000');
  expect(idle.heard).toEqual({ text: '', isOver: true });
  vi.useRealTimers();
  server.close();
  server.closeAllConnections();
});

type Sender = { socket: Socket; heard: { text: string; isOver: boolean }; part: string };
