// Installs what a fresh clone lacks: packages from npm and, where there is apt-get, programs. Needs nothing but
// Node.js, and takes a few milliseconds when everything is there.

import { spawnSync } from 'node:child_process';
import { accessSync, constants, existsSync, readdirSync, readFileSync, statSync, writeFileSync } from 'node:fs';
import { delimiter, join, resolve } from 'node:path';

export const root = resolve(import.meta.dirname, '..');

export function setUpPackages() {
  if (hasPackages()) return;
  console.log('Installing packages from npm. This takes a minute or two, once…');
  let errors = installPackages();
  if (errors) {
    // Where no finished build of a package can be had, it is built here.
    const tools = missing({ make: 'make', 'g++': 'g++', python3: 'python3' });
    if (tools.length && install(tools)) errors = installPackages();
  }
  if (errors) throw new Error(`${errors}\nThe packages could not be installed, for the reason above.`);
}

/** Answers what went wrong, if anything did. */
function installPackages() {
  // The headers for such builds often lie beside Node.js, and then need not be fetched. What npm has been set to may be
  // those of another version.
  const node = resolve(process.execPath, '../..');
  if (existsSync(join(node, 'include/node/node.h'))) process.env.npm_config_nodedir = node;
  const stdio = ['inherit', 'inherit', 'pipe'];
  const { stderr } = start('npm', ['ci', '--no-audit', '--no-fund'], { stdio, encoding: 'utf8' });
  return hasPackages() ? '' : stderr || 'npm has not installed what package-lock.json names.';
}

/** Whether npm has installed what the lock file names, for this version of Node.js. */
function hasPackages() {
  const packages = (file) => JSON.parse(readFileSync(join(root, file), 'utf8')).packages;
  try {
    const installed = packages('node_modules/.package-lock.json');
    const wanted = Object.entries(packages('package-lock.json')).filter(([path, { optional }]) => path && !optional);
    if (wanted.some(([path, { version }]) => installed[path]?.version !== version)) return false;
    // Goes with the folder, which "npm ci" makes anew.
    const known = join(root, 'node_modules/.works-with');
    if (existsSync(known) && readFileSync(known, 'utf8') === process.version) return true;
    // Looked at by another process: one that has met a build for another version can't load the right one any more.
    const look = "new (require('better-sqlite3'))(':memory:').close()";
    if (spawnSync(process.execPath, ['--eval', look], { cwd: root }).status !== 0) return false;
    writeFileSync(known, process.version);
    return true;
  } catch {
    return false;
  }
}

/** `find` throws a sentence that tells what to install. */
export function setUpBrowser(find) {
  try {
    find();
  } catch (error) {
    const packages = ['chromium', 'chromium-l10n', 'chromium-sandbox', 'fonts-liberation'];
    if (process.env.QUILLFEN_BROWSER || !install(packages)) throw error;
    find();
  }
}

/** Programs by name, with the package that brings each; answers whether all are there now. */
export function setUpPrograms(programs) {
  const packages = missing(programs);
  return !packages.length || (install(packages) && !missing(programs).length);
}

/** Whether dist/ is younger than everything it is made of. */
export function isBuilt() {
  const main = join(root, 'dist/core/main.cjs');
  if (!existsSync(main)) return false;
  const { mtimeMs } = statSync(main);
  const sources = readdirSync(join(root, 'src'), { recursive: true }).map((file) => join('src', file));
  const files = ['package-lock.json', 'scripts/build.mjs', ...sources];
  return files.every((file) => statSync(join(root, file)).mtimeMs < mtimeMs);
}

export function buildWhatChanged() {
  // In a process of its own, whose memory and helpers go with it.
  if (!isBuilt() && !run(process.execPath, [join(root, 'scripts/build.mjs')]))
    throw new Error('Quillfen could not be built.');
}

function missing(programs) {
  const folders = (process.env.PATH ?? '').split(delimiter);
  return Object.keys(programs)
    .filter((name) => !folders.some((folder) => isProgram(join(folder, name))))
    .map((name) => programs[name]);
}

function isProgram(path) {
  try {
    accessSync(path, constants.X_OK);
    return true;
  } catch {
    return false;
  }
}

function install(packages) {
  if (process.platform !== 'linux' || !existsSync('/usr/bin/apt-get')) return false;
  const asRoot = process.getuid() === 0;
  if (!asRoot && !isProgram('/usr/bin/sudo')) return false;
  console.log(`Installing ${packages.join(', ')} with apt-get…`);
  const apt = (...args) => {
    const command = ['env', 'DEBIAN_FRONTEND=noninteractive', 'apt-get', '-q', '-y', ...args];
    const [program, ...rest] = asRoot ? command : ['sudo', ...command];
    return start(program, rest, { stdio: ['inherit', 'ignore', 'inherit'] }).status === 0;
  };
  return apt('update') && apt('install', '--no-install-recommends', ...packages);
}

/** Answers whether it succeeded. */
export const run = (program, args) => start(program, args, { stdio: 'inherit' }).status === 0;

// npm is a script on Windows, which only a shell can start.
const start = (program, args, options) =>
  spawnSync(program, args, { cwd: root, shell: process.platform === 'win32', ...options });

/** Ends with the sentence of a failure, not with a list of calls. */
export async function main(work) {
  try {
    await work();
  } catch (error) {
    console.error(error.message);
    process.exit(1);
  }
}
