// Encryption for this user alone. The key lies in the system's key store; where there is none, in a file that only
// the user can read, away from the profile, so that a copied profile gives nothing away.

import { randomBytes } from 'node:crypto';
import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { dirname, join } from 'node:path';
import { decrypt, encrypt } from '../service/cipher.ts';
import type { Secrets } from './host.ts';
import { powershell, runProgram } from './program.ts';

/** Keeps one short text for the user; answers nothing when it has none. */
type KeyStore = { read(): Promise<string | undefined>; write(key: string): Promise<void> };

const keyFile = (): string => join(process.env['XDG_DATA_HOME'] || join(homedir(), '.local/share'), 'quillfen', 'key');

export function userSecrets(store = systemStore()): Secrets {
  let key: Promise<Buffer> | undefined;
  const ready = () => {
    key ??= findKey(store);
    // A key store that is locked now may be open the next time.
    key.catch(() => (key = undefined));
    return key;
  };
  return {
    available: () =>
      ready().then(
        () => true,
        () => false,
      ),
    encrypt: async (text) => encrypt(await ready(), text),
    decrypt: async (bytes) => decrypt(await ready(), bytes),
    key: ready,
  };
}

async function findKey(store: KeyStore): Promise<Buffer> {
  const known = await store.read();
  if (known) return Buffer.from(known, 'hex');
  const key = randomBytes(32);
  await store.write(key.toString('hex'));
  return key;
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
/** GNOME's and KDE's key stores, if their small program is there and a session is open. Else the file. */
const secretService: KeyStore = {
  async read() {
    const inFile = await fileStore(keyFile()).read();
    if (inFile) return inFile;
    const found = await runProgram('secret-tool', ['lookup', ...attributes], { limit: 30_000 }).catch(() => undefined);
    return found?.code === 0 ? found.output.toString().trim() || undefined : undefined;
  },
  async write(key) {
    const args = ['store', '--label=Quillfen', ...attributes];
    const stored = await runProgram('secret-tool', args, { input: key, limit: 30_000 }).catch(() => undefined);
    if (stored?.code !== 0) await fileStore(keyFile()).write(key);
  },
};

/** What that program ends with when it finds nothing. */
const notThere = 44;

const keychain: KeyStore = {
  async read() {
    const { code, output } = await runProgram('/usr/bin/security', ['find-generic-password', '-s', 'Quillfen', '-w']);
    if (code === notThere) return undefined;
    // A new key in the place of one that is only locked away would lose all that was encrypted with that.
    if (code) throw new Error('Secure account storage unavailable.');
    return output.toString().trim();
  },
  async write(key) {
    // As a command on standard input: arguments can be seen by every program.
    const input = `add-generic-password -U -a quillfen -s Quillfen -w ${key}\n`;
    const { code } = await runProgram('/usr/bin/security', ['-i'], { input });
    if (code) throw new Error('Secure account storage unavailable.');
  },
};

/** Windows encrypts for the user, and keeps nothing. */
const protectedFile: KeyStore = {
  async read() {
    const file = fileStore(join(process.env['LOCALAPPDATA'] ?? homedir(), 'Quillfen', 'key'));
    const kept = await file.read();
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
  if (code) throw new Error('Secure account storage unavailable.');
  return output.toString().trim();
}
