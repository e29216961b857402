// Makes one file of what a page's script needs before it can begin. esbuild itself splits that into dozens, since what
// is loaded later uses some of it, too.

import { rm } from 'node:fs/promises';
import { join, resolve } from 'node:path';
import { build } from 'esbuild';

/** The files that the page's script needs before it can begin, each with what it exports. */
function firstParts(outputs) {
  const found = new Map();
  const follow = ({ imports }) => {
    for (const { path, kind } of imports)
      if (kind === 'import-statement' && !found.has(path)) {
        found.set(path, outputs[path].exports);
        follow(outputs[path]);
      }
  };
  follow(outputs[Object.keys(outputs).find((path) => path.endsWith('/page.js'))]);
  return found;
}

/**
 * Puts those into the script itself: fetched one by one, they hold up the start by a tenth of a second. What is loaded
 * later takes its share from there. The module `before` comes first of all.
 */
export async function joinFirstParts({ outputs }, folder, pageBuild, before) {
  const whole = (path) => resolve(pageBuild.absWorkingDir, path);
  const first = firstParts(outputs);
  if (!first.size) return;
  const later = Object.keys(outputs).filter((path) => /\/parts\/[^/]+\.js$/.test(path) && !first.has(path));
  // Parts may give different things the same name.
  const shares = new Map(
    [...first].map(([path, names], number) => [whole(path), names.map((name) => [name, `${name}_${number}`])]),
  );
  const joined = { ...pageBuild, allowOverwrite: true, external: later.map(whole) };
  const contents = [
    ...(before ? [`import ${JSON.stringify(whole(before))};`] : []),
    `import './page.js';`,
    ...[...shares].map(
      ([path, names]) => `export { ${names.map((pair) => pair.join(' as '))} } from ${JSON.stringify(path)};`,
    ),
  ];
  await build({
    ...joined,
    stdin: { contents: contents.join('\n'), resolveDir: folder },
    outfile: join(folder, 'page.js'),
  });
  const taken = {
    name: 'taken',
    setup({ onResolve, onLoad }) {
      onResolve({ filter: /^\.\.\/page\.js$/ }, ({ path }) => ({ path, external: true, sideEffects: false }));
      // One by one, so that only what is used comes along.
      onLoad({ filter: /./ }, ({ path }) => {
        const list = shares.get(path)?.map(([name, share]) => `export { ${share} as ${name} } from '../page.js';`);
        return list && { contents: list.join('\n') };
      });
    },
  };
  await build({ ...joined, entryPoints: later, outdir: join(folder, 'parts'), plugins: [taken] });
  for (const path of shares.keys()) for (const file of [path, `${path}.map`]) await rm(file);
}
