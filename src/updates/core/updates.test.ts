// Updates from a feed of static files, as scripts/feed.mjs makes it: from the first look to the installer.

import { execFileSync } from 'node:child_process';
import { generateKeyPairSync, sign } from 'node:crypto';
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeEach, expect, test } from 'vitest';
import type { HostWindow } from '../../platform/host.ts';
import { appUpdates } from './app-updates.ts';
import { macUpdateLocation } from './installed.ts';
import { verifyEnvelope, verifyMacEnvelope } from './manifest.ts';
import { SignedUpdateProvider } from './provider.ts';
import { feedUpdater } from './updater.ts';

const folder = mkdtempSync(join(tmpdir(), 'quillfen-updates-'));
/**
 * The path is relative, so the tests have to run from the project's root.
 */
const feed = (...args: string[]) => execFileSync(process.execPath, ['scripts/feed.mjs', ...args]);
// The keys must exist before the next line reads them.
feed('--keys', folder);
const [key, publicKey] = [join(folder, 'private.pem'), readFileSync(join(folder, 'public.pem'), 'utf8')];
const installer = Buffer.alloc(300_000, 'installer ');
writeFileSync(join(folder, 'setup'), installer);
const out = join(folder, 'feed');
// The notes are this very file. A test below looks for words of its opening comment, and the
// manifest check refuses notes of more than 12,000 characters.
feed('--out', out, '--key', key, '--version', '1.8.0', '--installer', join(folder, 'setup'), '--notes', __filename);
const file = 'beta/files/Pelliton-1.8.0-x64.exe';

/** What the server does to a file instead of sending it. */
let fault: { path: string; cutAt?: number; bytes?: Buffer; redirect?: string } | undefined;
/**
 * Each request as its path and the byte it starts from, such as 'beta/latest.json 0'.
 */
const asked: string[] = [];
const server = createServer(({ url = '', headers }, response) => {
  const path = url.slice(1).split('?')[0]!;
  const [, start = '0'] = /^bytes=(\d+)-$/.exec(headers.range ?? '') ?? [];
  asked.push(`${path} ${start}`);
  // A fault strikes one path only, so a manifest can arrive intact while its installer doesn't.
  const own = fault?.path === path ? fault : undefined;
  if (own?.redirect) return response.writeHead(302, { Location: own.redirect }).end();
  const bytes = own?.bytes ?? readFileSync(join(out, path));
  const rest = bytes.subarray(Number(start));
  if (Number(start)) response.writeHead(206, { 'Content-Range': `bytes ${start}-${bytes.length - 1}/${bytes.length}` });
  if (!own?.cutAt) return response.end(rest);
  // The whole length is announced but the connection ends after `cutAt` bytes, so the client sees
  // a broken download and not a short file.
  response.writeHead(200, { 'Content-Length': bytes.length });
  response.write(rest.subarray(0, own.cutAt), () => response.destroy());
});
// Port 0 lets the system choose a free one, which is known only once the server listens.
await new Promise<void>((listening) => server.listen(0, '127.0.0.1', listening));
const url = `http://127.0.0.1:${(server.address() as AddressInfo).port}/beta/files/`;
afterAll(() => {
  server.close();
  rmSync(folder, { recursive: true, force: true });
});

/**
 * The stubs in `application` read these at each call, so a test can change them between two
 * requests.
 */
let busy: string | null;
let installed: string[];
let answers: number[];
beforeEach(() => {
  fault = undefined;
  busy = null;
  installed = [];
  answers = [];
  asked.length = 0;
});

/**
 * Each application gets a profile of its own unless told otherwise, so no download is left over
 * from another case.
 */
function application({ current = '1.7.2', program = '/bin/sh', profile = mkdtempSync(join(folder, 'profile-')) } = {}) {
  const updater = feedUpdater({
    provider: new SignedUpdateProvider({ url, publicKey }),
    // The copy in the profile is the proof that the installer has run, and with which bytes.
    installer: (update) => [program, '-c', `cp "${update}" "${profile}/installed"`],
    folder: join(profile, 'updates'),
    current,
  });
  const updates = appUpdates({
    ...{ updater, why: '', current, tell() {}, prepareHomeInstall: async () => {} },
    isBusy: async () => busy,
    // When no answer is left the dialog gives 0, which is 'Later'.
    showDialog: async () => ({ response: answers.shift() ?? 0 }),
    // Both callbacks write to one list, so their order can be checked too.
    allowEnd: (isAllowed) => installed.push(`end ${isAllowed}`),
    quit: () => installed.push('quit'),
  });
  const ask = (action: string) => updates.answer(action, {} as HostWindow, false);
  return { updates, ask, profile };
}

test('a newer version is loaded, continued after a cut, and handed to the installer once nothing speaks against it', async () => {
  const { updates, ask, profile } = application();
  fault = { path: file, cutAt: 100_000 };
  // A check goes on to the download by itself. The cut makes that fail, which leads back to
  // 'available' and not to 'error', as the offer still stands.
  await updates.check();
  expect(updates.state()).toMatchObject({ status: 'available', version: '1.8.0' });
  expect(updates.state().message).toContain('could not finish');
  fault = undefined;
  await ask('download');
  // `answer` doesn't wait for a download, so the state has to be polled.
  await expect.poll(() => updates.state().status).toBe('ready');
  // How much arrived before the cut may vary; what counts is that the last request didn't start at
  // 0.
  expect(asked.at(-1)).toMatch(/exe [1-9]\d*$/);
  expect(updates.state().notes).toContain('from the first look');

  busy = 'Leave your call before installing the update.';
  expect(await ask('install')).toMatchObject({ status: 'ready', message: busy });
  busy = null;
  // Nobody has answered yet, so this is 'Later' and the update stays ready.
  expect((await ask('install')).status).toBe('ready');
  answers = [1];
  // The state stays at 'installing' because `quit` is only noted here and nothing ends.
  expect((await ask('install')).status).toBe('installing');
  expect(installed).toEqual(['end true', 'quit']);
  // The installer runs detached, and `install` waits only for its start, so the copy may come
  // later.
  await expect.poll(() => readFileSync(join(profile, 'installed')).equals(installer)).toBe(true);
});

test('an installer that can not start leaves the application as it was', async () => {
  const { updates, ask } = application({ program: '/no/such/installer' });
  await updates.check();
  answers = [1];
  expect(await ask('install')).toMatchObject({
    ...{ status: 'error', message: 'Could not install the update. Your app has been kept. Try again.' },
  });
  // The start fails before `allowEnd(true)` is reached, so the list has neither that nor 'quit'.
  expect(installed).toEqual(['end false']);
});

test('an installer that was changed after its download is never started, and loaded again', async () => {
  const { updates, ask, profile } = application();
  await updates.check();
  const loaded = join(profile, 'updates', file.split('/').at(-1)!);
  // One byte changes and the length stays, so only the digest can tell.
  writeFileSync(loaded, Buffer.from(installer).fill('x', 5, 6));
  answers = [1];
  expect(await ask('install')).toMatchObject({ status: 'error' });
  expect(installed).toEqual(['end false']);
  // 'error' is a state that a check may start from. The changed file is no longer whole, so it is
  // loaded again and replaced.
  await updates.check();
  expect(updates.state().status).toBe('ready');
  expect(readFileSync(loaded).equals(installer)).toBe(true);
});

test('a feed that lies changes nothing', async () => {
  const manifest = JSON.parse(readFileSync(join(out, 'beta/latest.json'), 'utf8'));
  const changed = Buffer.from(manifest.payload, 'base64');
  // One flipped bit in the payload is enough: the old signature no longer fits, and the payload
  // isn't even parsed.
  changed[changed.length - 3]! ^= 1;
  const forged = JSON.stringify({ ...manifest, payload: changed.toString('base64') });
  for (const lie of [{ bytes: Buffer.from(forged) }, { redirect: '/beta/latest.json?elsewhere' }]) {
    fault = { path: 'beta/latest.json', ...lie };
    const { updates } = application();
    await updates.check();
    expect(updates.state()).toMatchObject({ status: 'error', version: null });
  }
  const other = Buffer.from(installer).fill('x', 5, 6);
  // The first sends more than was announced, the second has the right size but a wrong digest, the
  // third leads elsewhere. The manifest was good each time, so the version is still offered.
  for (const lie of [{ bytes: Buffer.concat([installer, other]) }, { bytes: other }, { redirect: '/other.exe' }]) {
    fault = { path: file, ...lie };
    const { updates } = application();
    await updates.check();
    expect(updates.state().status).toBe('available');
  }
  fault = undefined;
  // '1.10.0' shows that the parts compare as numbers: as text it would come before '1.8.0'.
  for (const current of ['1.8.0', '1.10.0', '2.0.0']) {
    const { updates } = application({ current });
    await updates.check();
    expect(updates.state()).toMatchObject({ status: 'current', version: null });
  }
});

test('only what is signed and complete is an update', () => {
  const { publicKey, privateKey } = generateKeyPairSync('ed25519');
  const pem = String(publicKey.export({ type: 'spki', format: 'pem' }));
  // No such file exists; the manifest check looks only at the form of the digest.
  const [sha512, size] = [`${'a'.repeat(86)}==`, 5];
  const envelope = (release: object) => {
    const payload = Buffer.from(JSON.stringify(release));
    return JSON.stringify({
      payload: payload.toString('base64'),
      signature: sign(null, payload, privateKey).toString('base64'),
    });
  };
  const windows = {
    ...{ channel: 'beta', version: '1.2.3', releaseNotes: '' },
    files: [{ url: 'Pelliton-1.2.3-x64.exe', sha512, size }],
  };
  const mac = {
    ...{ ...windows, platform: 'darwin', arch: 'arm64' },
    files: [{ url: 'Quillfen-1.2.3-arm64.zip', sha512, size }],
  };
  expect(verifyEnvelope(envelope(windows), pem)).toEqual(windows);
  expect(verifyMacEnvelope(envelope(mac), pem)).toEqual(mac);

  const fileWith = (change: object) => ({ ...windows, files: [{ ...windows.files[0], ...change }] });
  // Each differs from the accepted release in one point, and the notes and the size exceed their
  // limits by just one.
  const refused: [string, object][] = [
    ['Invalid update details.', { ...windows, channel: 'alpha' }],
    ['Invalid update details.', { ...windows, version: '1.2.3-beta' }],
    ['Invalid update details.', { ...windows, releaseNotes: 'n'.repeat(12_001) }],
    ['Invalid update details.', { ...windows, files: [...windows.files, ...windows.files] }],
    ['Invalid update file.', fileWith({ url: 'Pelliton-1.2.4-x64.exe' })],
    ['Invalid update file.', fileWith({ sha512: `${'-'.repeat(86)}==` })],
    ['Invalid update file.', fileWith({ size: 2_000_000_001 })],
  ];
  for (const [sentence, release] of refused)
    expect(() => verifyEnvelope(envelope(release), pem), JSON.stringify(release).slice(0, 80)).toThrow(sentence);
  expect(() => verifyMacEnvelope(envelope({ ...mac, arch: 'x64' }), pem)).toThrow('Invalid Mac update details.');
  // The length is checked before parsing, which would fail on mere spaces with another message.
  expect(() => verifyEnvelope(' '.repeat(96_001), pem)).toThrow('Invalid update manifest.');
  expect(() => verifyEnvelope('{}', pem)).toThrow('Unsigned update.');
});

test('a Mac’s copy is updated only among the applications', () => {
  // The bundle lies three levels above the executable. The last two places do end in
  // 'Applications', so they are refused only for the rest of their path.
  const at = (place: string) => macUpdateLocation(`${place}/Quillfen Beta.app/Contents/MacOS/Quillfen Beta`);
  expect(
    [
      '/Applications',
      '/Users/m/Applications',
      '/Users/m/Downloads',
      '/Volumes/Applications',
      '/p/AppTranslocation/Applications',
    ].map(at),
  ).toEqual([true, true, false, false, false]);
});
