// The online service of this computer: it starts when it is first needed, is shared by all windows and accounts of the
// user, and ends by itself when nobody uses it. Another user's program may stand at its address, so nothing goes there
// before the answer has proved that it serves this very folder.

import { randomBytes } from 'node:crypto';
import { once } from 'node:events';
import { statSync } from 'node:fs';
import { Agent, get, type IncomingMessage } from 'node:http';
import { join } from 'node:path';
import { json } from 'node:stream/consumers';
import { setImmediate as turn, setTimeout as wait } from 'node:timers/promises';
import { startApart } from '../../core/apart.ts';
import { fileFailure } from '../../core/file-failure.ts';
import { proxyEnvironment } from '../../platform/network.ts';
import { isSecret } from '../../service/cipher.ts';
import {
  endGuest,
  type Introduction,
  makeSettings,
  proof,
  readSettings,
  type Settings,
  usualPort,
} from '../../service/settings.ts';

/** In milliseconds. */
const longestStart = 20_000;
/** After so many minutes without use it ends. */
const restAfter = 10;

const at = (port: number): string => `http://127.0.0.1:${port}`;

export function ownService(program: string, folder: string) {
  const agent = new Agent({ keepAlive: true, maxSockets: 1 });
  /** Holds as long as the connection on which the service has proved itself. */
  let known: Promise<string> | undefined;

  /** Answers what the program at the port says of itself, if it is ours. */
  async function meet({ port, key }: Settings): Promise<Introduction | undefined> {
    const challenge = randomBytes(32).toString('base64url');
    const request = get(`${at(port)}/api/service?challenge=${challenge}`, { agent, timeout: 3000 });
    request.once('timeout', () => request.destroy());
    try {
      const [answer] = (await once(request, 'response')) as [IncomingMessage];
      const { socket } = answer;
      const told = Object(await json(answer)) as Introduction;
      if (!isSecret(String(told.proof), proof({ key }, port, challenge)) || socket.destroyed) return undefined;
      for (const end of ['end', 'error', 'close']) socket.once(end, () => (known = undefined));
      return told;
    } catch {
      return undefined;
    }
  }

  const start = async (): Promise<() => string | undefined> =>
    startApart({
      ...{ program, folder, log: join(folder, 'service.log') },
      args: ['--folder', folder, '--rest-after', String(restAfter)],
      env: await proxyEnvironment(),
    });

  async function find(): Promise<string> {
    let settings = makeSettings(folder);
    let lastWords: () => string | undefined = () => '';
    const ended = new Set<number>();
    const { mtimeMs } = statSync(program);
    const isOlder = ({ guest }: Introduction): boolean => !!guest && guest.built < mtimeMs;
    for (let starts = 0, end = performance.now() + longestStart; performance.now() < end; await wait(25)) {
      const met = await meet(settings);
      if (met && !isOlder(met)) return at(settings.port);
      if (met?.guest) {
        // It knows nothing of what this application may ask of it.
        if (!ended.has(met.guest.pid)) endGuest(met.guest);
        ended.add(met.guest.pid);
      } else if (lastWords() !== undefined) {
        // Another window may have been faster, and its service is on the way.
        if (starts) await wait(500);
        if (starts++ === 4) break;
        lastWords = await start();
      }
      // A start may move the port.
      settings = readSettings(folder) ?? settings;
    }
    const why = lastWords();
    throw new Error(
      [
        'The online service of this computer does not start.',
        ...(why ? [why] : []),
        'You can still work on a local canvas.',
      ].join(' '),
    );
  }

  return {
    expected: () => at(readSettings(folder)?.port ?? usualPort),
    async origin() {
      // Whatever the system knows of that connection is heard before it is relied on.
      if (known) await turn();
      known ??= find().catch((error) => {
        known = undefined;
        throw fileFailure(error, `use the folder ${folder} of the online service`);
      });
      return known;
    },
  };
}
