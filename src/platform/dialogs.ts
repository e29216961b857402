// The system's own file dialogs, through the helper program that each system brings along. The browser has such
// dialogs too, but never tells where the chosen file lies.

import type { ChildProcess } from 'node:child_process';
import { dirname } from 'node:path';
import type { Dialogs, FileFilter, HostWindow } from './host.ts';
import { powershell, runProgram } from './program.ts';

export type Ask = {
  kind: 'open' | 'save';
  title: string;
  filters: FileFilter[];
  several?: boolean;
  /** Folder and name to start with. The folder has to be there. */
  path?: string;
};
/** Puts the dialog of a process over its window. */
type Attach = (program: ChildProcess) => void;
/**
 * Gives whole paths, or null when the user cancels; a dialog that couldn't be shown rejects
 * instead.
 */
type Chooser = (ask: Ask, attach: Attach) => Promise<string[] | null>;

export function fileDialogs(attach: (parent: HostWindow | undefined) => Attach): Dialogs {
  const { platform } = process;
  const choose = platform === 'win32' ? onWindows : platform === 'darwin' ? onMac : onLinux;
  // `attach` is called with the parent before the helper starts, and what it returns is called
  // once there is a process to place. The same moment ties that process to ours.
  const over = (parent: HostWindow | undefined): Attach => {
    const put = attach(parent);
    return (program) => {
      put(program);
      endWithUs(program);
    };
  };
  return {
    open: ({ parent, ...ask }) => choose({ kind: 'open', ...ask }, over(parent)),
    save: async ({ parent, ...ask }) => (await choose({ kind: 'save', ...ask }, over(parent)))?.[0] ?? null,
  };
}

/** A dialog that stayed on the screen would have nobody left to answer to. */
function endWithUs(program: ChildProcess): void {
  const end = () => void program.kill();
  process.once('exit', end);
  // Once the dialog is gone its listener goes too, else each one opened would leave another on
  // `process`.
  program.once('exit', () => process.off('exit', end));
}

const onLinux: Chooser = async ({ kind, title, filters, several, path }, attach) => {
  const args = ['--file-selection', '--modal', `--title=${title}`];
  if (kind === 'save') args.push('--save', '--confirm-overwrite');
  if (several) args.push('--multiple', '--separator=//');
  if (path) args.push(`--filename=${path}`);
  // Patterns tell capitals from small letters, so each ending is given twice: `png` becomes `*.png
  // *.PNG`.
  for (const { name, extensions } of filters)
    args.push(
      `--file-filter=${name} | ${extensions.flatMap((each) => [`*.${each}`, `*.${each.toUpperCase()}`]).join(' ')}`,
    );
  // ENOENT means that the program itself isn't there, so the user is told how to get it; other
  // failures pass on unchanged.
  const { code, output, errors } = await runProgram('zenity', args, { started: attach }).catch((cause) => {
    if (cause.code !== 'ENOENT') throw cause;
    throw new Error('Install "zenity" to choose files (on Debian: apt install zenity).', { cause });
  });
  // Both a cancel and a missing display end with 1; only the second one says why.
  if (code && /display/i.test(errors)) throw new Error('The file dialog found no display to open on.');
  return code ? null : chosen(output.toString());
};

/** Paths are told apart by "//", which none of them holds, and each starts with "/". */
export function chosen(output: string): string[] {
  // `/a/x///b/y` is cut after `/a/x`: the two slashes that match must be followed by a third,
  // which stays with `/b/y`. The line break that ends the output goes first, while one within a
  // name stays.
  return output.replace(/\n$/, '').split(/\/\/(?=\/)/);
}

const onMac: Chooser = async ({ kind, title, filters, several, path }, attach) => {
  // The request comes as an argument and is parsed, so quotes in a title can't break the script. A
  // cancel is error -128 and is returned as `null`, not thrown, so it doesn't count as a failure
  // below. A single file may come without an array, hence the `flat`.
  const script = `function run([text]) {
    const ask = JSON.parse(text), app = Application.currentApplication();
    app.includeStandardAdditions = true;
    // Else the dialog may open behind the board; better there than not at all.
    try { app.activate(); } catch {}
    const options = { withPrompt: ask.title };
    if (ask.folder) options.defaultLocation = Path(ask.folder);
    try {
      if (ask.kind === 'save') return JSON.stringify([String(app.chooseFileName({ ...options, defaultName: ask.name }))]);
      const types = ask.types.length ? { ofType: ask.types } : {};
      const files = app.chooseFile({ ...options, ...types, multipleSelectionsAllowed: ask.several });
      return JSON.stringify([files].flat().map(String));
    } catch (error) { if (error.errorNumber === -128) return 'null'; throw error; }
  }`;
  // `/home/a/b.pdf` gives the folder `/home/a` and the name `b.pdf`. Without a path the folder is
  // undefined, which JSON leaves out, and the script sets no location.
  const folder = path && dirname(path);
  const name = path?.replace(/^.*\//, '') ?? '';
  const types = filters.flatMap(({ extensions }) => extensions);
  const ask = JSON.stringify({ kind, title, types, several: several ?? false, folder, name });
  const { code, output, errors } = await runProgram('/usr/bin/osascript', ['-l', 'JavaScript', '-e', script, ask], {
    started: attach,
  });
  if (code) throw new Error(errors.trim() || 'The file dialog could not be opened.');
  return JSON.parse(output.toString());
};

const onWindows: Chooser = async ({ kind, title, filters, several, path }, attach) => {
  // The request comes by standard input, so nothing in it is read as PowerShell. The topmost form,
  // as owner, keeps the dialog above other windows. `@()` and `-InputObject` keep a single file an
  // array in the JSON; through a pipe it would come out as bare text.
  const script = `$ask = [Console]::In.ReadToEnd() | ConvertFrom-Json
    Add-Type -AssemblyName System.Windows.Forms
    $dialog = if ($ask.kind -eq 'save') { New-Object System.Windows.Forms.SaveFileDialog } else { New-Object System.Windows.Forms.OpenFileDialog }
    $dialog.Title = $ask.title
    $dialog.Filter = $ask.filter
    if ($ask.kind -eq 'open') { $dialog.Multiselect = $ask.several }
    if ($ask.folder) { $dialog.InitialDirectory = $ask.folder }
    $dialog.FileName = $ask.name
    $owner = New-Object System.Windows.Forms.Form -Property @{ TopMost = $true }
    if ($dialog.ShowDialog($owner) -eq 'OK') { ConvertTo-Json -Compress -InputObject @($dialog.FileNames) } else { 'null' }`;
  // Names and patterns alternate, all parted by `|` once joined: `Images|*.png;*.jpg|Text|*.txt`.
  const filter = filters.map(({ name, extensions }) => `${name}|${extensions.map((each) => `*.${each}`).join(';')}`);
  // Only a save starts with a name; for opening, the path gives just the folder.
  const ask = {
    kind,
    title,
    several: several ?? false,
    filter: filter.join('|'),
    folder: path ? dirname(path) : '',
    name: (kind === 'save' && path?.replace(/^.*[\\/]/, '')) || '',
  };
  const { code, output, errors } = await powershell(script, { input: JSON.stringify(ask), started: attach });
  if (code) throw new Error(errors.trim() || 'The file dialog could not be opened.');
  // The script's `null` for a cancel parses to null, the same answer as on the other systems.
  return JSON.parse(output.toString());
};
