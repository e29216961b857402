// The process that hosts boards. The application starts it with the folder of its data, and a port.

import { keepOwnBuild } from '../../service/own-build.ts';
import { portIsTaken } from '../wire.ts';
import { start } from './server.ts';

// Nobody else on this computer reads what the host writes.
process.umask(0o077);
keepOwnBuild();

const [directory = '.', port] = process.argv.slice(2);
try {
  const host = await start({ directory, ...(port && { port: Number(port) }) });
  console.log(`Quillfen host ready on 127.0.0.1:${host.port}`);
  // The computer is switched off, for instance.
  process.once('SIGTERM', host.close);
  // One failure that nobody has thought of is no reason to send everybody away.
  process.on('uncaughtException', (error) => console.error(error));
} catch (error) {
  const { code, message } = error as NodeJS.ErrnoException;
  console.error(code === 'EADDRINUSE' ? portIsTaken : message);
  process.exitCode = 1;
}
