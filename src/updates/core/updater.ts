// Checks, loads and installs new versions. Tests and studios with installers of their own bring another one.

import { spawn } from 'node:child_process';
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { downloadFile, isWhole } from './download.ts';
import type { Release } from './manifest.ts';
import { type Feed, SignedMacUpdateProvider, SignedUpdateProvider } from './provider.ts';

export type Updater = {
  /** The newest version, if it is higher than the one that runs. */
  check(): Promise<{ version: string; notes: string } | undefined>;
  download(onProgress: (percent: number) => void): Promise<void>;
  /** Starts the installer, which waits for the application to end, and starts it again. */
  install(): Promise<void>;
};

/** A program, and what it is told; `file` is what was downloaded. */
export type Installer = (file: string) => readonly [program: string, ...args: string[]];

type Options = { provider: SignedUpdateProvider; installer: Installer; folder: string; current: string };

export function feedUpdater({ provider, installer, folder, current }: Options): Updater {
  let release: Release | undefined;
  let file: string | undefined;
  return {
    async check() {
      const latest = await provider.getLatestVersion();
      if (!isNewer(latest.version, current)) return undefined;
      release = latest;
      return { version: latest.version, notes: latest.releaseNotes };
    },
    async download(onProgress) {
      if (!release) throw new Error('There is nothing to download.');
      file = await downloadFile(release.files[0], provider.feed.url, folder, onProgress);
    },
    async install() {
      if (!file || !release) throw new Error('There is nothing to install.');
      // It may have waited for days where other programs write as well.
      if (!(await isWhole(file, release.files[0]))) throw new Error('The update has been changed.');
      const [program, ...args] = installer(file);
      const started = spawn(program, args, { detached: true, stdio: 'ignore' });
      await new Promise((resolve, reject) => {
        started.once('spawn', resolve);
        started.once('error', reject);
      });
      started.unref();
    },
  };
}

function isNewer(version: string, than: string): boolean {
  const [a, b] = [version, than].map((text) => text.split('.').map(Number)) as [number[], number[]];
  const at = a.findIndex((part, at) => part !== (b[at] ?? 0));
  return at >= 0 && a[at]! > (b[at] ?? 0);
}

/** The installer is silent, and starts the new version by itself. */
const windowsInstaller: Installer = (file) => [file, '--updated', '/S', '--force-run'];

/** Puts the new bundle in the old one's place once this process has ended; if anything fails, the old one starts again. */
const macInstaller =
  (executable: string): Installer =>
  (file) => [
    ...(['/bin/sh', '-c', macScript, 'update'] as const),
    ...[String(process.pid), file, executable.replace(/\/Contents\/MacOS\/[^/]+$/, '')],
  ];
const macScript = `
new=$(mktemp -d "$3.XXXXXX") && /usr/bin/ditto -x -k "$2" "$new"
unpacked=$?
while kill -0 "$1" 2>/dev/null; do sleep 0.2; done
[ $unpacked = 0 ] && mv "$3" "$new/old" && { mv "$new"/*.app "$3" || mv "$new/old" "$3"; }
/usr/bin/open "$3"
rm -rf "$new"`;

type Place = { app: string; profile: string; executable: string; platform: NodeJS.Platform; current: string };

/** By the release's own settings, which lie beside the application's scripts. */
export function releaseUpdater({ app, profile, executable, platform, current }: Place): Updater {
  const isMac = platform === 'darwin';
  const settings = readFileSync(join(app, isMac ? 'mac-release-config.json' : 'release-config.json'), 'utf8');
  const { url, publicKey } = JSON.parse(settings) as Feed;
  return feedUpdater({
    provider: isMac
      ? new SignedMacUpdateProvider({ url, publicKey })
      : new SignedUpdateProvider({ url: `${url}beta/files/`, publicKey, releaseChannel: 'beta' }),
    installer: isMac ? macInstaller(executable) : windowsInstaller,
    folder: join(profile, 'updates'),
    current,
  });
}

/** By a file that names a feed, its key and a program that installs what it is given. */
export function suppliedUpdater(file: string, profile: string, current: string): Updater {
  const { url, publicKey, installer } = JSON.parse(readFileSync(file, 'utf8')) as Feed & { installer: string };
  return feedUpdater({
    provider: new SignedUpdateProvider({ url: `${url}beta/files/`, publicKey }),
    installer: (update) => [installer, update],
    folder: join(profile, 'updates'),
    current,
  });
}
