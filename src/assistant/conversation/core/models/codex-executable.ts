// Finds the Codex tool that the user has installed. One that is named is taken, or refused: nothing else runs in its
// place.

import { readdirSync, statSync } from 'node:fs';
import { homedir } from 'node:os';
import { posix, win32 } from 'node:path';

/**
 * Each field falls back to the running process, so `resolveCodex({ executable })` searches this
 * computer, and a caller may put any part of it in another's place.
 */
type Place = { executable?: string; platform?: string; env?: NodeJS.ProcessEnv; home?: string; arch?: string };

export function resolveCodex({
  executable = 'codex',
  platform = process.platform,
  env = process.env,
  home = homedir(),
  arch = process.arch,
}: Place = {}): string {
  const isWindows = platform === 'win32';
  // Tests play Windows on other systems, whose files lie elsewhere.
  const { join, isAbsolute } = isWindows && process.platform === 'win32' ? win32 : posix;
  // Takes off one pair of quotes around the whole path: `"C:\Tools"` becomes `C:\Tools`. A path
  // without them stays as it is.
  const clean = (path: string) => path.replace(/^"(.*)"$/, '$1');
  // On Windows only an .exe counts, since script wrappers such as codex.cmd need a command shell.
  // A path where nothing lies gives undefined instead of an error, and so false.
  const isUsable = (path: string) =>
    isAbsolute(path) && (!isWindows || /\.exe$/i.test(path)) && !!statSync(path, { throwIfNoEntry: false })?.isFile();

  if (executable !== 'codex') {
    const named = clean(executable);
    if (isUsable(named)) return named;
    throw new Error(
      'The configured Codex executable was not found. Check QUILLFEN_CODEX_PATH or use the automatic local installation.',
    );
  }
  const name = isWindows ? 'codex.exe' : 'codex';
  // Windows may spell the variable `Path`, and a copied environment object tells the cases apart,
  // hence the comparison in lower case. Without the variable there are no folders to search.
  const [, path = ''] = Object.entries(env).find(([key]) => key.toLowerCase() === 'path') ?? [];
  // Relative and empty entries are dropped, so what is found doesn't depend on the current folder.
  const folders = path
    .split(isWindows ? ';' : ':')
    .map(clean)
    .filter(isAbsolute);
  // The order of PATH decides here, not the age of the files. The known places below are searched
  // only when this finds nothing.
  const onPath = folders.map((folder) => join(folder, name)).find(isUsable);
  if (onPath) return onPath;

  const within = (folder: string) => list(folder).map((entry) => join(folder, entry));
  const windows = () => {
    const local = join(env['LOCALAPPDATA'] ?? join(home, 'AppData', 'Local'), 'OpenAI', 'Codex', 'bin');
    const roaming = join(env['APPDATA'] ?? join(home, 'AppData', 'Roaming'), 'npm');
    const packages = [...folders, roaming].flatMap((folder) => {
      const publisher = join(folder, 'node_modules', '@openai');
      return ['codex', `codex-win32-${arch}`].map((known) => join(publisher, known));
    });
    // Names that mark the other processor's builds. `programsIn` doesn't enter such folders: on
    // arm64 one named codex-win32-x64 is passed over.
    const others = arch === 'arm64' ? /x86_64|x64/ : /aarch64|arm64/;
    return [
      ...[local, ...within(local)].map((folder) => join(folder, name)),
      ...packages.flatMap((folder) => programsIn(folder, others, within)),
    ];
  };
  const known = isWindows
    ? windows()
    : [
        join(home, '.local/bin/codex'),
        '/opt/homebrew/bin/codex',
        '/usr/local/bin/codex',
        ...(platform === 'darwin' ? ['/Applications/Codex.app/Contents/Resources/codex'] : []),
      ];
  const age = (file: string) => statSync(file).mtimeMs;
  // The file changed last wins. Of two with the same time the alphabetically first path is taken,
  // so the order of the list above doesn't matter.
  const [newest] = known.filter(isUsable).sort((a, b) => age(b) - age(a) || (a < b ? -1 : 1));
  if (newest) return newest;
  throw new Error(
    'Codex was not found in this computer’s local installations. Install Codex, then Refresh connections. Chat with an API key is still available.',
  );
}

/**
 * A folder that is missing or can't be read counts as empty, as does a plain file. The search
 * relies on this: it tries places that may not exist and descends into every entry without asking
 * what it is.
 */
function list(folder: string): string[] {
  try {
    return readdirSync(folder);
  } catch {
    return [];
  }
}

/** What a package manager's wrapper would start, without starting that: it needs a command shell. */
function programsIn(folder: string, others: RegExp, within: (folder: string) => string[], depth = 6): string[] {
  // Both kinds of slash separate names, as `join` may be the posix one while Windows is played.
  // `depth` falls by one with each level: starting from 6, seven levels of folders are listed, and
  // the last is only looked through for the program itself.
  return within(folder).flatMap((path) => {
    const name = path.split(/[\\/]/).at(-1)!;
    if (/^codex\.exe$/i.test(name)) return path;
    return depth === 0 || others.test(name) ? [] : programsIn(path, others, within, depth - 1);
  });
}
