// The application as built for this run of the tests. Runs side by side never share a build.

import { rmSync } from 'node:fs';
import { join } from 'node:path';
// @ts-expect-error: the build is plain JavaScript, so that a fresh clone can run it.
import { buildAll } from '../scripts/build.mjs';

const folder = join(process.cwd(), '.cache', `build-${process.pid}`);
const remove = () => rmSync(folder, { recursive: true, force: true });
let built: Promise<string> | undefined;

/** The folder of the build: one for a whole test run, else one for this process. */
export function builtApp(): Promise<string> {
  const shared = process.env['QUILLFEN_BUILD'];
  if (shared) return Promise.resolve(shared);
  built ??= buildAll(folder).then(() => {
    process.once('exit', remove);
    return folder;
  });
  return built as Promise<string>;
}

/** For vitest: builds once, before the first test that needs the application. */
export default async function setup(): Promise<() => void> {
  await buildAll(folder);
  process.env['QUILLFEN_BUILD'] = folder;
  return remove;
}
