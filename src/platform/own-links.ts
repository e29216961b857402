// Links that begin with `quillfen://` open this application, where an installer has put it. A copy that was built from
// its sources leaves the system as it is, and on a Mac the application's bundle names them.

import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { runProgram } from './program.ts';

const scheme = 'quillfen';
/** Shows the board. There are no others, and whatever a page makes up does nothing. */
const known = `${scheme}://signin-complete`;

/** Was the application started by a link that means nothing? */
export const isForeignLink = (args: readonly string[]): boolean =>
  args.some((arg) => arg.startsWith(`${scheme}:`) && arg !== known);

/** `app` is the folder of the built scripts, `script` the one that starts the application. */
export async function takeOwnLinks(app: string, script: string): Promise<void> {
  if (existsSync(join(app, '../../../scripts/build.mjs'))) return;
  if (process.platform === 'linux') await takeOnLinux([process.execPath, script]);
  if (process.platform === 'win32') await takeOnWindows([process.execPath, script]);
}

/** In a desktop entry, these have a meaning of their own. Plain words stay: xdg-open itself reads no quotes. */
const quoted = (word: string): string =>
  /^[\w./+-]+$/.test(word) ? word : `"${word.replace(/["`$\\]/g, '\\$&').replaceAll('%', '%%')}"`;

export async function takeOnLinux(command: readonly string[], data = dataFolder()): Promise<void> {
  const folder = join(data, 'applications');
  const file = join(folder, `${scheme}.desktop`);
  const entry = `[Desktop Entry]
Type=Application
Name=Quillfen
Exec=${command.map(quoted).join(' ')} %u
NoDisplay=true
MimeType=x-scheme-handler/${scheme};
`;
  if (existsSync(file) && readFileSync(file, 'utf8') === entry) return;
  mkdirSync(folder, { recursive: true });
  writeFileSync(file, entry);
  await runProgram('xdg-mime', ['default', `${scheme}.desktop`, `x-scheme-handler/${scheme}`], { limit: 10_000 });
}

const dataFolder = (): string => process.env['XDG_DATA_HOME'] || join(homedir(), '.local/share');

async function takeOnWindows(command: readonly string[]): Promise<void> {
  const key = `HKCU\\Software\\Classes\\${scheme}`;
  const set = (place: string, name: readonly string[], value: string) =>
    runProgram('reg.exe', ['add', place, ...name, '/d', value, '/f'], { limit: 10_000 });
  await set(key, ['/ve'], 'URL:Quillfen');
  await set(key, ['/v', 'URL Protocol'], '');
  await set(`${key}\\shell\\open\\command`, ['/ve'], [...command, '%1'].map((word) => `"${word}"`).join(' '));
}
