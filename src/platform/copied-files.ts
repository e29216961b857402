// Files on the clipboard, as the system's file manager copies and pastes them.

import { powershell, runProgram } from './program.ts';

const limit = 6000;

/** Empty where the system can't tell. */
export async function readCopiedFiles(platform = process.platform): Promise<string[]> {
  if (platform !== 'win32') return [];
  const script = `Add-Type -AssemblyName System.Windows.Forms
    $files = [System.Windows.Forms.Clipboard]::GetFileDropList()
    if ($files.Count) { ConvertTo-Json -Compress -InputObject @($files) }`;
  const { output } = await powershell(script, { limit, most: 1024 * 1024 });
  const text = output.toString().trim();
  return text ? [JSON.parse(text)].flat() : [];
}

export async function copyFile(path: string, platform = process.platform): Promise<void> {
  const { code, errors } = await copy(path, platform).catch((cause) => {
    throw cause.code === 'ETIMEDOUT' ? new Error('File copy timed out.', { cause }) : cause;
  });
  if (code) throw new Error(errors.trim() || 'Could not copy file.');
}

function copy(path: string, platform: NodeJS.Platform) {
  if (platform === 'win32') {
    const script = `Add-Type -AssemblyName System.Windows.Forms
      $files = New-Object System.Collections.Specialized.StringCollection
      [void]$files.Add([Console]::In.ReadToEnd())
      [System.Windows.Forms.Clipboard]::SetFileDropList($files)`;
    return powershell(script, { limit, input: path });
  }
  if (platform === 'darwin') {
    const script = `function run([path]) {
      ObjC.import('AppKit');
      const board = $.NSPasteboard.generalPasteboard;
      board.clearContents;
      if (!board.writeObjects($.NSArray.arrayWithObject($.NSURL.fileURLWithPath(path)))) throw new Error('Could not copy file');
    }`;
    return runProgram('/usr/bin/osascript', ['-l', 'JavaScript', '-e', script, path], { limit });
  }
  return Promise.reject(new Error('File clipboard is unavailable on this platform.'));
}
