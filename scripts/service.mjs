// npm run service: sets up what is missing, builds what has changed and starts the online service.

import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { buildWhatChanged, main, root, setUpPackages } from './setup.mjs';

await main(async () => {
  setUpPackages();
  await buildWhatChanged();
  // What it prints of an error names our own files and lines.
  process.setSourceMapsEnabled(true);
  await import(pathToFileURL(join(root, 'dist/service/main.js')));
});
