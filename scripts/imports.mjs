// Part of npm run lint: what a module may import, beyond what biome.json says of where it runs.

import { readdirSync, readFileSync } from 'node:fs';
import { dirname, join, relative, resolve } from 'node:path';
import { fileURLToPath } from 'node:url';

/**
 * The subjects, which are the folders of src/, from the ground to the roof. Each uses only what stands below it. Where a
 * lower one must reach a higher one, it announces (src/page/announcement.ts) or has a list to which the higher one adds;
 * a type that both need belongs to the lower one.
 */
const subjects = [
  'bridge',
  'model',
  'service',
  'page',
  'platform',
  'core',
  'media',
  'chrome',
  'boards',
  'text',
  'canvas',
  'widgets',
  'updates',
  'cloud',
  'imports',
  'reports',
  'hosting',
  'review',
  'tables',
  'people',
  'chat',
  'calls',
  'assistant',
  'test-users',
  'shell',
];

/** Nothing but tests calls these yet. Whatever else only tests use stands in tests/. */
const awaited = ['tables/page/preview/', 'assistant/legacy/'];
/** Neither does the product need these by name today. Others may rely on them. */
const agreed = ['isToolCallForm', 'codexAccountDisplay', 'renderLinks', 'shiftRuns'];

/** The one way up: what a board may be includes the tables that it carries. */
const wayUp = { from: 'model/scene-validation.ts', to: 'tables/changes/local-tables.ts' };

const root = resolve(dirname(fileURLToPath(import.meta.url)), '..');
const isTest = (file) => /\.(test|bench)\.ts$/.test(file);
const modules = readdirSync(join(root, 'src'), { recursive: true })
  .map((file) => file.replaceAll('\\', '/'))
  .filter((file) => file.endsWith('.ts') && !file.endsWith('.d.ts'));

const faults = [];
const used = new Set();
const onlyTested = new Set();
/** In how many modules each word stands, tests apart, and who exports it. */
const places = new Map();
const offers = [];
for (const file of modules) {
  const [subject] = file.split('/');
  const height = subjects.indexOf(subject);
  if (height < 0) faults.push(`src/${subject} has no place among the subjects in scripts/imports.mjs.`);
  const text = readFileSync(join(root, 'src', file), 'utf8');
  if (!isTest(file)) {
    const words = text.match(/[\w$]+/g);
    for (const word of new Set(words)) places.set(word, (places.get(word) ?? 0) + 1);
    for (const [, name] of text.matchAll(/^export (?:async )?(?:function\*?|const|let|class) (\w+)/gm))
      if (words.indexOf(name) === words.lastIndexOf(name)) offers.push({ file, name });
  }
  for (const [whole, path] of text.matchAll(/\b(?:from|import\(|import) ?'(\.[^']+)'/g)) {
    const target = relative(join(root, 'src'), resolve(root, 'src', dirname(file), path)).replaceAll('\\', '/');
    const [other] = target.split('/');
    (isTest(file) ? onlyTested : used).add(target);
    if (isTest(file) || subjects.indexOf(other) <= height || (file === wayUp.from && target === wayUp.to)) continue;
    const line = text.slice(0, text.indexOf(whole)).split('\n').length;
    faults.push(`src/${file}:${line} takes something from src/${other}, which stands above src/${subject}.`);
  }
}
for (const file of onlyTested)
  if (modules.includes(file) && !used.has(file) && !awaited.some((place) => file.startsWith(place)))
    faults.push(`src/${file} is used by tests alone: it belongs to tests/.`);
for (const { file, name } of offers)
  if (places.get(name) === 1 && !agreed.includes(name) && !awaited.some((place) => file.startsWith(place)))
    faults.push(`src/${file} exports ${name}, which the product doesn't use.`);

if (faults.length) {
  console.error(`${faults.join('\n')}\n\nscripts/imports.mjs says what may import what.`);
  process.exitCode = 1;
}
