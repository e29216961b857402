// What a data folder keeps about the service itself. Links contain the port, so it stays the same for good; and whoever
// can read the folder can ask the program behind that port to prove that it serves this very folder.

import { createHmac, randomBytes } from 'node:crypto';
import { mkdirSync, readFileSync, renameSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';

export type Settings = {
  port: number;
  key: string;
  /** Where others reach the service, since somebody has named it. The port stays the same then, whoever holds it. */
  address?: string;
};

export const usualPort = 43190;
export const usualFolder = (): string => join(homedir(), 'Quillfen Service');
const settingsFile = (folder: string): string => join(folder, 'service.json');

/** Undefined while no service has worked on the folder. */
export function readSettings(folder: string): Settings | undefined {
  const file = settingsFile(folder);
  try {
    return JSON.parse(readFileSync(file, 'utf8'));
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return undefined;
    if (!(error instanceof SyntaxError)) throw error;
    throw new Error(
      `The file ${file} is damaged. Take it from a backup: without its key, everybody has to sign in anew.`,
      {
        cause: error,
      },
    );
  }
}

export const writeSettings = (folder: string, settings: Settings): void =>
  writeForOwner(settingsFile(folder), settings);

/** A small JSON file that nobody else on this computer can read. */
export function writeForOwner(file: string, value: object): void {
  writeFileSync(`${file}.new`, JSON.stringify(value), { mode: 0o600, flush: true });
  renameSync(`${file}.new`, file);
}

export function makeSettings(folder: string): Settings {
  // Nobody else on this computer may look into it.
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  const known = readSettings(folder);
  if (known) return known;
  const settings = { port: usualPort, key: randomBytes(32).toString('base64url') };
  writeSettings(folder, settings);
  return settings;
}

/** The answer to a challenge. The port is part of it, so that no other program can pass the question on. */
export const proof = ({ key }: Pick<Settings, 'key'>, port: number, challenge: string): string =>
  createHmac('sha256', Buffer.from(key, 'base64url')).update(`proof ${port} ${challenge}`).digest('base64url');

/** How the program behind the port answers a challenge. */
export type Introduction = {
  proof: string;
  /** Only of a service that the application has started for itself: it may be ended by its process, and goes on later. */
  guest?: { built: number; pid: number };
};

export function endGuest({ pid }: { pid: number }): void {
  try {
    process.kill(pid);
  } catch {
    // It has ended by itself in this moment.
  }
}
