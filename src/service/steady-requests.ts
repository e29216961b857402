// A request may take as long as it comes, since a film takes its time on a slow line. Who says nothing, or a byte now and
// then, holds no connection.

import type { Server } from 'node:http';

/** In milliseconds, and the bytes that have to come in each. */
const stretch = 60_000;
const least = 4096;

export function takeSteadyRequests(server: Server): void {
  // Node.js would end each after five minutes.
  server.requestTimeout = 0;
  server.on('request', (message) => {
    const { socket } = message;
    let before = socket.bytesRead;
    const look = setInterval(() => {
      if (message.complete) return clearInterval(look);
      // What has to wait for its turn isn't read, and can't come.
      const isRead = message.readableFlowing || message.listenerCount('readable') > 0;
      if (isRead && socket.bytesRead - before < least) message.destroy();
      before = socket.bytesRead;
    }, stretch).unref();
    message.once('close', () => clearInterval(look));
  });
}
