// Each system's own program is played by a script that prints what the real one does.

import { once } from 'node:events';
import { chmodSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { type Office, startOffice } from '../../tests/office.ts';
import { soon } from '../../tests/soon.ts';
import { network } from './network.ts';

const folder = mkdtempSync(join(tmpdir(), 'quillfen-programs-'));
const real = process.platform;
let office: Office;
beforeAll(() => void vi.useFakeTimers({ toFake: ['Date'] }));
beforeEach(async () => {
  office = await startOffice({});
  for (const name of ['http_proxy', 'https_proxy', 'all_proxy', 'no_proxy'])
    for (const each of [name, name.toUpperCase()]) vi.stubEnv(each, '');
  vi.stubEnv('PATH', `${folder}:${process.env['PATH']}`);
});
afterEach(() => {
  office.close();
  vi.unstubAllEnvs();
  Object.defineProperty(process, 'platform', { value: real });
});
afterAll(() => rmSync(folder, { recursive: true, force: true }));

const gnome = (mode: string, port: number): string => `org.gnome.system.proxy autoconfig-url ''
org.gnome.system.proxy ignore-hosts ['localhost', '127.0.0.0/8', "files.example"]
org.gnome.system.proxy mode '${mode}'
org.gnome.system.proxy.http authentication-password 'sesame open'
org.gnome.system.proxy.http authentication-user 'mara'
org.gnome.system.proxy.http host ''
org.gnome.system.proxy.http use-authentication true
org.gnome.system.proxy.https host '127.0.0.1'
org.gnome.system.proxy.https port ${port}
`;
const windows = (enabled: number, port: number): string =>
  `\r\nHKEY_CURRENT_USER\\Software\\Microsoft\\Windows\\CurrentVersion\\Internet Settings\r
    ProxyEnable    REG_DWORD    0x${enabled}\r
    ProxyServer    REG_SZ    http=other:80;https=127.0.0.1:${port}\r
    ProxyOverride    REG_SZ    files.*;<local>\r\n`;
const macos = (enabled: number, port: number): string => `<dictionary> {
  ExceptionsList : <array> {
    0 : *.local
    1 : files.example
  }
  HTTPSEnable : ${enabled}
  HTTPSPort : ${port}
  HTTPSProxy : 127.0.0.1
  __SCOPED__ : <dictionary> {
    en0 : <dictionary> {
      HTTPSEnable : 1
      HTTPSProxy : elsewhere
    }
  }
}
`;

function play(program: string, said: string, passed = 61_000): void {
  writeFileSync(join(folder, 'said'), said);
  writeFileSync(join(folder, program), `#!/bin/sh\ncat "${folder}/said"\n`);
  chmodSync(join(folder, program), 0o755);
  vi.setSystemTime(Date.now() + passed);
}

test.each([
  ['linux', 'gsettings', (on: boolean, port: number) => gnome(on ? 'manual' : 'none', port)],
  ['win32', 'reg', (on: boolean, port: number) => windows(Number(on), port)],
  ['darwin', 'scutil', (on: boolean, port: number) => macos(Number(on), port)],
])(
  'what is set on the desktop counts within a minute, or as soon as something fails (%s)',
  async (platform, program, settings) => {
    Object.defineProperty(process, 'platform', { value: platform });
    const say = (on: boolean, passed?: number): void => play(program, settings(on, office.port), passed);
    /** The proxy asks for a password, which only GNOME's settings have. */
    const reach = (host: string) =>
      network.tunnel(new URL(`tunnel://${host}:443`)).then(
        (line) => line && !!line.destroy(),
        ({ message }) => message,
      );
    say(false);
    expect(await reach('boards.example')).toBe(undefined);
    say(true);
    expect(await reach('boards.example')).toBe(platform === 'linux' ? true : 'The proxy has answered 407.');
    expect(await reach('files.example')).toBe(undefined);
    expect(office.asked()).toEqual(['CONNECT boards.example:443']);
    say(false, 0);
    await expect(network.fetch('https://boards.example')).rejects.toThrow('fetch failed');
    expect(await reach('boards.example')).toBe(undefined);

    // The environment goes before, and its exceptions count for both.
    vi.stubEnv('no_proxy', 'boards.example');
    expect(await reach('boards.example')).toBe(undefined);
    vi.stubEnv('no_proxy', '');
    vi.stubEnv('https_proxy', office.address);
    expect(await reach('files.example')).toBe(true);
  },
);

test('a script of the network says which proxy leads where, and learns nothing', async () => {
  const script = `function FindProxyForURL(url, host) {
    while (host === 'endless.example');
    if (typeof process + typeof require + typeof fetch !== 'undefined'.repeat(3)) return 'PROXY 127.0.0.1:1';
    return dnsDomainIs(host, '.team.example') ? 'DIRECT' : 'SOCKS 127.0.0.1:1; PROXY 127.0.0.1:${office.port}; DIRECT';
  }`;
  const server = createServer((_, response) => response.end(script)).listen(0, '127.0.0.1');
  await once(server, 'listening');
  const address = `http://127.0.0.1:${(server.address() as AddressInfo).port}/proxy.pac`;
  const find = async (host: string) => (await network.proxy(new URL(host)))?.port;
  // A busy computer may not read the settings in time, and tries again after a minute.
  await soon(async () => {
    play('gsettings', gnome('auto', 1).replace("url ''", `url '${address}'`));
    expect(
      await Promise.all(['https://boards.example/a', 'wss://desk.example', 'tunnel://desk.example:443'].map(find)),
    ).toEqual(Array(3).fill(String(office.port)));
  });
  expect(await Promise.all(['https://a.team.example', 'https://endless.example'].map(find))).toEqual([
    undefined,
    undefined,
  ]);
  expect(await find('https://boards.example')).toBe(String(office.port));
  server.close();
});
