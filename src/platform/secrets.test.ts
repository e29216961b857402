import { chmodSync, existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { userSecrets } from './secrets.ts';

let folder: string;
const at = (...names: string[]) => join(folder, ...names);

/** A key store as GNOME's: a question opens it if there is a file `opens`. */
const program = `#!/bin/sh
cd "$(dirname "$0")"
case "$*" in *quillfen-trial*) key=trial ;; *) key=key ;; esac
ask() { [ ! -f locked ] || { echo asked >> questions; [ -f opens ] && rm locked; }; }
case $1 in
  search) [ ! -f $key ] || { echo 'label = Quillfen'; [ -f locked ] || echo "secret = $(cat $key)"; } ;;
  lookup) [ -f $key ] && ask && cat $key ;;
  store) ask && cat > $key ;;
  clear) rm -f $key ;;
esac
`;

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'secrets-'));
  mkdirSync(at('profile'));
  writeFileSync(at('secret-tool'), program);
  chmodSync(at('secret-tool'), 0o755);
  vi.stubEnv('PATH', `${folder}:${process.env['PATH']}`);
  vi.stubEnv('XDG_DATA_HOME', at('data'));
  vi.useFakeTimers({ toFake: ['Date'] });
});
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllEnvs();
  rmSync(folder, { recursive: true });
});

const start = () => userSecrets(undefined, at('profile'));
const questions = () =>
  existsSync(at('questions')) ? readFileSync(at('questions'), 'utf8').split('\n').length - 1 : 0;
const never = vi.fn(async () => false);
const user = { triesAgain: never, mayStartAnew: never };

async function encryptSomething(): Promise<() => Promise<string>> {
  const bytes = await start().encrypt('Mara');
  writeFileSync(at('profile', 'cloud-account.enc'), bytes);
  return () => start().decrypt(bytes);
}

test('a start with a locked key store asks once, changes nothing, and asks again when the user wants to', async () => {
  const read = await encryptSomething();
  const key = readFileSync(at('key'), 'utf8');
  writeFileSync(at('locked'), '');

  const secrets = start();
  expect(await Promise.all([secrets.available(), secrets.available()])).toEqual([false, false]);
  vi.setSystemTime(Date.now() + 60_000);
  expect(await secrets.available()).toBe(false);
  expect(questions()).toBe(1);

  writeFileSync(at('opens'), '');
  expect(await secrets.unlock(user)).toBe(true);
  expect(never).not.toHaveBeenCalled();
  expect(readFileSync(at('key'), 'utf8')).toBe(key);
  expect(await read()).toBe('Mara');
});

test('a key store that was opened elsewhere counts without a question', async () => {
  await encryptSomething();
  writeFileSync(at('locked'), '');
  const secrets = start();
  expect(await secrets.available()).toBe(false);
  rmSync(at('locked'));
  vi.setSystemTime(Date.now() + 60_000);
  expect(await secrets.available()).toBe(true);
  expect(questions()).toBe(1);
});

test('a new key takes the place of one that is gone only if the user agrees', async () => {
  const read = await encryptSomething();
  rmSync(at('key'));
  const secrets = start();
  expect(await secrets.available()).toBe(false);
  expect(await secrets.unlock(user)).toBe(false);
  expect(existsSync(at('key'))).toBe(false);
  expect(await secrets.unlock({ ...user, mayStartAnew: async () => true })).toBe(true);
  await expect(read()).rejects.toThrow();
  expect(await start().decrypt(await secrets.encrypt('Ilse'))).toBe('Ilse');
});

test('a key store that doesn’t answer is asked again before there is any talk of a new key', async () => {
  const read = await encryptSomething();
  const away = () => writeFileSync(at('secret-tool'), '#!/bin/sh\nexit 1');
  const back = async () => {
    writeFileSync(at('secret-tool'), program);
    return true;
  };
  away();
  const secrets = start();
  expect(await secrets.available()).toBe(false);
  expect(await secrets.unlock(user)).toBe(false);
  expect(await secrets.unlock({ ...user, triesAgain: back })).toBe(true);
  expect(await read()).toBe('Mara');

  // Whoever has none any more can still go on.
  away();
  const mayStartAnew = vi.fn(async () => true);
  expect(await start().unlock({ triesAgain: never, mayStartAnew })).toBe(false);
  expect(mayStartAnew).not.toHaveBeenCalled();
  expect(await start().unlock({ triesAgain: async () => true, mayStartAnew })).toBe(true);
  expect(existsSync(at('data', 'quillfen', 'key'))).toBe(true);
});

test('a locked key store gets no rival in a file, also when nothing is encrypted yet', async () => {
  writeFileSync(at('locked'), '');
  expect(await start().available()).toBe(false);
  expect(existsSync(at('data'))).toBe(false);
  // Without any key store there is the file.
  writeFileSync(at('secret-tool'), '#!/bin/sh\nexit 1');
  expect(await start().available()).toBe(true);
  expect(existsSync(at('data', 'quillfen', 'key'))).toBe(true);
});
