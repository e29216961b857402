// Encryption for this user alone. The key lies in the system's key store; where there is none, in a file that only
// the user can read, away from the profile, so that a copied profile gives nothing away.

import { randomBytes } from 'node:crypto';
import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { readdir } from 'node:fs/promises';
import { homedir } from 'node:os';
import { dirname, join } from 'node:path';
import { succeeds } from '../model/succeeds.ts';
import { decrypt, encrypt } from '../service/cipher.ts';
import type { KeyQuestions, Secrets } from './host.ts';
import { type Ended, powershell, runProgram } from './program.ts';

/** Keeps one short text for the user. */
export type KeyStore = {
  /**
   * Answers undefined only if it has none, null if it doesn't answer, and fails while it is locked. It asks the user to
   * open it if it `mayAsk`.
   */
  read(mayAsk: boolean): Promise<string | undefined | null>;
  write(key: string): Promise<void>;
};

const keyFile = (): string => join(process.env['XDG_DATA_HOME'] || join(homedir(), '.local/share'), 'quillfen', 'key');

const unavailable = () => new Error('Secure account storage unavailable.');

/** How long a store that was locked is left alone, in milliseconds. */
const rest = 10_000;

/** `profile` holds what was encrypted so far. */
export function userSecrets(store = systemStore(), profile?: string): Secrets {
  let key: Promise<Buffer> | undefined;
  let refused = 0;

  /** A new key makes all that was encrypted before unreadable for good. */
  async function findKey(mayAsk: boolean, user?: KeyQuestions): Promise<Buffer> {
    let known = await store.read(mayAsk);
    if (!known && profile && (await hasEncrypted(profile))) {
      // One that doesn't answer may have it all the same.
      if (known === null && (await user?.triesAgain())) known = await store.read(mayAsk);
      else if (known === null) throw unavailable();
      if (!known && !(await user?.mayStartAnew())) throw unavailable();
    }
    if (known) return Buffer.from(known, 'hex');
    const made = randomBytes(32);
    await store.write(made.toString('hex'));
    return made;
  }
  function look(mayAsk: boolean, user?: KeyQuestions): Promise<Buffer> {
    const found = findKey(mayAsk, user);
    key = found;
    found.then(
      () => (refused = 0),
      () => (refused = Date.now()),
    );
    return found;
  }
  // Whoever has left the store locked isn't asked by each request to the service. Opened meanwhile, it counts.
  const ready = () => (key && (!refused || Date.now() - refused < rest) ? key : look(!refused));
  return {
    available: () => succeeds(ready()),
    unlock: async (user) => (await succeeds(ready())) || succeeds(look(true, user)),
    encrypt: async (text) => encrypt(await ready(), text),
    decrypt: async (bytes) => decrypt(await ready(), bytes),
    key: ready,
  };
}

/** Is there a file that needs the key, in the profile or in one of its folders? */
async function hasEncrypted(profile: string): Promise<boolean> {
  const isEncrypted = (name: string) => name.endsWith('.enc') || name === 'shared-session.bin';
  const entries = await readdir(profile, { withFileTypes: true }).catch(() => []);
  if (entries.some(({ name }) => isEncrypted(name))) return true;
  for (const folder of entries.filter((entry) => entry.isDirectory()))
    if ((await readdir(join(profile, folder.name)).catch(() => [])).some(isEncrypted)) return true;
  return false;
}

function systemStore(): KeyStore {
  if (process.platform === 'darwin') return keychain;
  if (process.platform === 'win32') return protectedFile;
  return secretService;
}

export const fileStore = (file: string): KeyStore => ({
  read: async () => (existsSync(file) ? readFileSync(file, 'utf8') : undefined),
  async write(key) {
    mkdirSync(dirname(file), { recursive: true, mode: 0o700 });
    writeFileSync(file, key, { mode: 0o600 });
  },
});

const attributes = ['application', 'quillfen'];
/** Answers nothing if no key store can be reached. */
const secretTool = (verb: string, args: string[], input = ''): Promise<Ended | undefined> =>
  runProgram('secret-tool', [verb, ...args], { input, limit: 30_000 }).catch((error: NodeJS.ErrnoException) => {
    if (error.code === 'ENOENT') return undefined;
    throw unavailable();
  });
/** GNOME's and KDE's key stores, if their small program is there and a session is open. Else the file. */
const secretService: KeyStore = {
  async read(mayAsk) {
    const inFile = await fileStore(keyFile()).read(mayAsk);
    if (inFile) return inFile;
    // This alone never asks the user, and shows a key that is locked away without its text.
    const seen = await secretTool('search', attributes);
    if (seen?.code !== 0) return null;
    const [, key] = /^secret = ([\da-f]+)$/m.exec(seen.output.toString()) ?? [];
    if (key) return key;
    if (!mayAsk) throw unavailable();
    const look = async () => (await secretTool('lookup', attributes))?.output.toString().trim() || undefined;
    const found = await look();
    if (found) return found;
    if (seen.output.length) throw unavailable();
    // KDE's shows nothing while it is locked. What takes a text is open.
    const trial = ['application', 'quillfen-trial'];
    if ((await secretTool('store', ['--label=Quillfen', ...trial], 'open'))?.code !== 0) throw unavailable();
    await secretTool('clear', trial);
    return look();
  },
  async write(key) {
    if ((await secretTool('search', attributes))?.code !== 0) return fileStore(keyFile()).write(key);
    if ((await secretTool('store', ['--label=Quillfen', ...attributes], key))?.code !== 0) throw unavailable();
  },
};

/** What that program ends with when it finds nothing. */
const notThere = 44;

const keychain: KeyStore = {
  async read(mayAsk) {
    if (!mayAsk) throw unavailable();
    const { code, output } = await runProgram('/usr/bin/security', ['find-generic-password', '-s', 'Quillfen', '-w']);
    if (code === notThere) return undefined;
    // A new key in the place of one that is only locked away would lose all that was encrypted with that.
    if (code) throw unavailable();
    return output.toString().trim();
  },
  async write(key) {
    // As a command on standard input: arguments can be seen by every program.
    const input = `add-generic-password -U -a quillfen -s Quillfen -w ${key}\n`;
    const { code } = await runProgram('/usr/bin/security', ['-i'], { input });
    if (code) throw unavailable();
  },
};

/** Windows encrypts for the user, and keeps nothing. */
const protectedFile: KeyStore = {
  async read() {
    const file = fileStore(join(process.env['LOCALAPPDATA'] ?? homedir(), 'Quillfen', 'key'));
    const kept = await file.read(false);
    return kept && (await protect('Unprotect', kept));
  },
  async write(key) {
    const file = fileStore(join(process.env['LOCALAPPDATA'] ?? homedir(), 'Quillfen', 'key'));
    await file.write(await protect('Protect', key));
  },
};

async function protect(action: 'Protect' | 'Unprotect', hex: string): Promise<string> {
  const script = `Add-Type -AssemblyName System.Security
    $text = [Console]::In.ReadToEnd()
    $bytes = [byte[]]($text -split '(..)' -ne '' | ForEach-Object { [Convert]::ToByte($_, 16) })
    -join ([System.Security.Cryptography.ProtectedData]::${action}($bytes, $null, 'CurrentUser') | ForEach-Object { $_.ToString('x2') })`;
  const { code, output } = await powershell(script, { input: hex, limit: 15_000 });
  if (code) throw unavailable();
  return output.toString().trim();
}
