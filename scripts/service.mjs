// npm run service: sets up what is missing, builds what has changed and starts the online service.

import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { buildWhatChanged, main, root, setUpPackages } from './setup.mjs';

await main(async () => {
  setUpPackages();
  buildWhatChanged();
  // npm starts it, and whoever stops npm means the service.
  const parent = process.ppid;
  if (process.env.npm_lifecycle_event)
    setInterval(() => process.ppid !== parent && process.kill(process.pid, 'SIGTERM'), 1000).unref();
  // What it prints of an error names our own files and lines.
  process.setSourceMapsEnabled(true);
  await import(pathToFileURL(join(root, 'dist/service/main.js')));
});
