// Builds the application into dist/: the core and its workers for Node, and each page as one document with
// one script and one style sheet. Markup stands beside its module and is joined here, because pages may not
// parse markup themselves: <!-- include ./panels/layers.html --> is replaced by that file, and buttons get their pictures:
// alone with icon-button="fit" title="Show all", before the title with menu-row="home" title="Home".
//
// What runs still reads from its build, days later. So each build is a folder of its own, to which dist/ leads, and
// stays for as long as a process says that it runs from there (src/service/own-build.ts).

import { existsSync } from 'node:fs';
import { cp, mkdir, open, readdir, readFile, rm, stat, symlink, writeFile } from 'node:fs/promises';
import { basename, dirname, join, relative, resolve } from 'node:path';
import { fileURLToPath } from 'node:url';
import { build } from 'esbuild';
import { joinFirstParts } from './join-first-parts.mjs';
import { writeSounds } from './sounds.mjs';

const root = resolve(dirname(fileURLToPath(import.meta.url)), '..');

/** Scripts that run in Node, by their place in dist/. */
const core = {
  'core/application': 'src/shell/core/application.ts',
  'core/save-worker': 'src/boards/core/save-worker.ts',
  'core/open-already': 'src/platform/open-already.ts',
  'core/profile': 'src/shell/core/profile.ts',
  'core/state-worker': 'src/assistant/conversation/core/state-worker.ts',
  'core/mcp': 'src/assistant/conversation/core/mcp.ts',
  'core/screen-worker': 'src/platform/screen-worker.ts',
  'platform/find-browser': 'src/platform/find-browser.ts',
  'service/main': 'src/shell/service/main.ts',
  'host/main': 'src/hosting/service/main.ts',
};

/** Pages by name: a folder and the stem of its .html, .ts and .css. One that nobody sees has a script alone. */
const pages = {
  assistant: 'src/assistant/conversation/page/assistant',
  board: 'src/shell/page/board',
  'chat-window': 'src/shell/page/chat-window',
  call: 'src/calls/page/call',
  'direct-call': 'src/calls/page/direct-call',
  dialog: 'src/chrome/page/message-box',
  'file-review': 'src/assistant/page/file-review/file-review',
  'film-reader': 'src/assistant/page/unseen/film-reader',
  home: 'src/cloud/page/home/home',
  loading: 'src/shell/page/loading',
  'pdf-reader': 'src/assistant/page/unseen/pdf-reader',
  'pdf-trial': 'src/media/page/pdf-trial',
  snip: 'src/shell/page/snip',
};

/** What a page's script begins with. */
const beginnings = { board: 'src/page/first-picture.ts' };

/** Scripts that run beside a page's own. */
export const workers = {
  board: {
    'still-worker': 'src/media/page/still-worker.ts',
    'vendor/build/pdf-worker': 'src/media/page/pdf-worker.ts',
  },
};

/** Style sheets that a page loads later, with `laterStyle`. */
export const laterStyles = {
  board: {
    chat: 'src/chat/page/chat.css',
    tables: 'src/tables/page/tables.css',
    emoji: 'src/chat/page/emoji/emoji.css',
    'projects-preview': 'src/tables/page/preview/preview.css',
    people: 'src/people/page/people.css',
    'assistant-panel': 'src/assistant/legacy/page/panel.css',
    assistant: 'src/assistant/page/board/dock.css',
  },
  'chat-window': { emoji: 'src/chat/page/emoji/emoji.css' },
  call: { chat: 'src/calls/page/call-chat.css', emoji: 'src/chat/page/emoji/emoji.css' },
};

/** Scripts that a page never loads by itself, with the style sheets of `laterStyles`; tests do. */
const unasked = {
  board: {
    'parts/assistant-panel': 'src/assistant/legacy/page/panel.ts',
    'parts/projects-preview': 'src/tables/page/preview/preview.ts',
  },
};

/** What each page lets be heard. */
const sounds = { board: ['notification'], 'direct-call': ['calling', 'ringing'] };

/** Pictures that a page's markup names, at assets/. */
const assets = { assistant: 'src/assistant/page/assets', board: 'src/assistant/page/assets' };

const unseen = 'src/assistant/page/unseen/unseen.html';

const exists = (file) => existsSync(join(root, file));

/** A file's markup as the browser takes it. */
export async function markup(file) {
  const text = await readFile(file, 'utf8');
  const parts = text.split(/[ \t]*<!-- include (\S+) -->\n?/);
  for (let i = 1; i < parts.length; i += 2) parts[i] = await markup(join(dirname(file), parts[i]));
  return parts.join('').replace(buttonPictures, withPicture);
}

const buttonPictures = /(icon-button|menu-row)="(\w+)" title="([^"]*)"([^>]*)>/g;

/** The title also names a picture that stands alone, and is what a menu's row says. */
function withPicture(_, kind, icon, title, more) {
  const isRow = kind === 'menu-row';
  const usual = isRow ? { class: 'vq-menu-row', role: 'menuitem' } : { class: 'icon-button', 'aria-label': title };
  const attributes = Object.entries({ title, ...usual })
    .filter(([name]) => !more.includes(` ${name}=`))
    .map(([name, value]) => `${name}="${value}"`);
  const drawing = `<svg class="vq-icon" aria-hidden="true"><use href="#icon-${icon}" /></svg>`;
  const words = isRow ? `<span class="vq-menu-label">${title}</span>` : '';
  return `${attributes.join(' ')}${more}>${drawing}${words}`;
}

const shared = { bundle: true, absWorkingDir: root, logLevel: 'warning', sourcemap: 'linked', legalComments: 'none' };

/** Of the installed typefaces the Latin letters, which all pages are written in. */
const typefaces = (display) => ({
  name: 'typefaces',
  setup: ({ onLoad }) =>
    onLoad({ filter: /@fontsource.*\.css$/ }, async ({ path }) => {
      const faces = (await readFile(path, 'utf8')).split(/(?=\/\*)/);
      const latin = faces.filter((face) => /-latin(-ext)?-/.test(face)).join('');
      return {
        contents: latin
          .replaceAll(' Variable', '')
          .replaceAll('font-display: swap', `font-display: ${display}`)
          .replaceAll(/, url\(\S+\.woff\) format\('woff'\)/g, ''),
        loader: 'css',
      };
    }),
});

const pageBuild = { ...shared, platform: 'browser', target: 'chrome120', format: 'esm', minify: true };
/** For scripts that run beside those of a page. */
const besideBuild = { ...pageBuild, format: 'iife', sourcemap: false };

async function buildPage(name, stem, out) {
  const folder = join(out, 'pages', name);
  await mkdir(folder, { recursive: true });
  const page = { ...pageBuild, outdir: folder };
  const [{ metafile }, text] = await Promise.all([
    build({
      ...page,
      entryPoints: {
        page: `${stem}.ts`,
        ...(exists(`${stem}.css`) && { style: `${stem}.css` }),
        ...laterStyles[name],
        ...unasked[name],
      },
      loader: { '.svg': 'dataurl', '.woff2': 'file' },
      plugins: [typefaces('block')],
      assetNames: 'fonts/[name]-[hash]',
      // What the page loads later stands in files of its own.
      splitting: true,
      chunkNames: 'parts/[name]-[hash]',
      metafile: true,
    }),
    markup(join(root, exists(`${stem}.html`) ? `${stem}.html` : unseen)),
    workers[name] && build({ ...page, entryPoints: workers[name] }),
    sounds[name] && writeSounds(folder, sounds[name]),
    assets[name] && cp(join(root, assets[name]), join(folder, 'assets'), { recursive: true }),
  ]);
  await joinFirstParts(metafile, folder, pageBuild, beginnings[name]);
  await checkFirstScript(join(folder, 'page.js'));
  await writeFile(join(folder, 'index.html'), withFonts(compact(text), Object.keys(metafile.outputs)));
}

/** One page alone, for tests. */
export const buildOnePage = (name, out) => buildPage(name, pages[name], out);

/** In bytes. A page can do nothing before it has read its first script. */
const firstScriptLimit = 280_000;

async function checkFirstScript(file) {
  const { size } = await stat(file);
  if (size <= firstScriptLimit) return;
  const [is, may] = [size, firstScriptLimit].map((bytes) => Math.round(bytes / 1000));
  throw new Error(
    `${relative(root, file)} has ${is} kB and may have ${may}: something has slipped into the page's first script that it only needs later. Load that with "later" (src/page/later.ts).`,
  );
}

/** Without comments and indentation. */
const compact = (text) => text.replace(/<!--.*?-->/gs, '').replace(/\s*\n\s*/g, '\n');

/** What most texts are written in. Fetched at once, it is there when the page is drawn for the first time. */
const firstFonts =
  /(radio-canada-latin-600|radio-canada-big-latin-(400|500|600)|jetbrains-mono-latin-wght)-[^/]*\.woff2$/;

const withFonts = (text, outputs) =>
  text.replace(
    '</head>',
    `${outputs
      .filter((path) => firstFonts.test(path))
      .map((path) => `<link rel="preload" as="font" type="font/woff2" crossorigin href="fonts/${basename(path)}">\n`)
      .join('')}</head>`,
  );

/** The PDF renderer and what it reads, which the board's page loads with its first PDF. */
const renderer = ['build/pdf.min.mjs', 'cmaps', 'standard_fonts', 'wasm', 'iccs', 'LICENSE'];

const copyRenderer = (out) =>
  Promise.all(
    renderer.map((part) =>
      cp(join(root, 'node_modules/pdfjs-dist', part), join(out, 'pages/board/vendor', part), { recursive: true }),
    ),
  );

/** What the pages of the online service are made of. The style sheet carries its fonts: Home puts it into each page. */
export async function buildServicePages(out) {
  // Nobody waits for the fonts of a page that comes from afar.
  const plugins = [typefaces('swap')];
  await build({
    ...besideBuild,
    entryPoints: { 'home-assets': 'src/cloud/page/home-assets.css', pages: 'src/cloud/page/pages.ts' },
    outdir: out,
    loader: { '.woff2': 'dataurl' },
    plugins,
  });
  // Guests of a review link have the page alone, from wherever they are, and in any browser.
  await build({
    ...pageBuild,
    entryPoints: { guest: 'src/review/guest/page/guest.ts', style: 'src/review/guest/page/guest.css' },
    outdir: join(out, 'guest'),
    target: ['chrome109', 'firefox115', 'safari16'],
    sourcemap: false,
    loader: { '.woff2': 'file' },
    plugins,
  });
  for (const name of ['icons.svg', 'mark.html']) await cp(join(root, 'src/page', name), join(out, name));
}

/** Runs in the pages of shared reviews; see src/imports/core/share-page.ts. */
export const buildShareReader = (out) =>
  build({
    ...besideBuild,
    entryPoints: { 'share-reader': 'src/imports/page/share-reader.ts' },
    outdir: out,
    globalName: 'shareReader',
  });

/** What stands in a page's body, joined. */
export const pageMarkup = async (name) =>
  (await markup(join(root, `${pages[name]}.html`))).replace(/^.*<body[^>]*>/s, '').replace(/<\/body>.*$/s, '');

/** The database's own library is where it was installed, and need not be looked for. */
const addonPlace = {
  name: 'addon-place',
  setup({ onResolve, onLoad }) {
    onResolve({ filter: /^bindings$/ }, () => ({ path: 'bindings', namespace: 'addon' }));
    onLoad({ filter: /./, namespace: 'addon' }, () => ({
      contents: "module.exports = () => require('better-sqlite3/build/Release/better_sqlite3.node');",
    }));
  },
};

const coreBuild = {
  ...shared,
  platform: 'node',
  target: 'node20',
  // Read sooner; the source maps know the lines.
  minifyWhitespace: true,
  external: ['koffi', 'open', 'pac-resolver', 'quickjs-wasi', 'sharp', 'x11', '*.node'],
};

/** The first that runs, in one file and without what modules cost: the browser starts a fortieth of a second sooner. */
const buildMain = (out) =>
  build({
    ...coreBuild,
    entryPoints: { main: 'src/shell/core/main.ts' },
    outdir: join(out, 'core'),
    outExtension: { '.js': '.cjs' },
    format: 'cjs',
    plugins: [
      addonPlace,
      {
        name: 'application',
        setup: ({ onResolve }) =>
          onResolve({ filter: /\/application\.ts$/ }, () => ({ path: './application.js', external: true })),
      },
    ],
  });

/** Tests build into folders of their own, and may show pages of their own. */
export async function buildAll(out, shown = pages) {
  await rm(out, { recursive: true, force: true });
  await Promise.all([
    buildMain(out),
    build({
      ...coreBuild,
      entryPoints: core,
      outdir: out,
      format: 'esm',
      plugins: [addonPlace],
      banner: { js: "import { createRequire } from 'node:module';\nconst require = createRequire(import.meta.url);" },
      // What is imported later, on demand, is also loaded only then.
      splitting: true,
      chunkNames: 'core/[name]-[hash]',
    }),
    build({
      ...besideBuild,
      // Put by the core into each page before the page's own scripts; see src/platform/page/injected.ts.
      entryPoints: {
        'platform/injected': 'src/platform/page/injected.ts',
        'platform/site': 'src/platform/page/site.ts',
        'platform/home-controls': 'src/cloud/page/home-controls.ts',
      },
      outdir: out,
    }),
    buildShareReader(join(out, 'imports')),
    copyRenderer(out),
    buildServicePages(join(out, 'reskin')),
    ...Object.entries(shown).map(([name, stem]) => buildPage(name, stem, out)),
  ]);
}

async function buildAnew() {
  const builds = join(root, '.cache/dist');
  const [, ...older] = (await readdir(builds).catch(() => [])).sort().reverse();
  const build = join(builds, String(Date.now()));
  await buildAll(build);
  await flush(build);
  const dist = join(root, 'dist');
  await rm(dist, { recursive: true, force: true });
  await symlink(relative(root, build), dist, 'junction');
  // The last one stays in any case: a service that runs as another user can't say so.
  for (const name of older)
    if (!(await isUsed(join(builds, name)))) await rm(join(builds, name), { recursive: true, force: true });
}

/** After a power cut, files that the disk doesn't have yet are there and empty: such a build would never start, nor be made anew. */
async function flush(folder) {
  const write = async (name) => {
    const path = join(folder, name);
    if (!(await stat(path)).isFile()) return;
    const file = await open(path, 'r+');
    await file.sync().finally(() => file.close());
  };
  await Promise.all((await readdir(folder, { recursive: true })).map(write));
}

async function isUsed(build) {
  const marks = (await readdir(build).catch(() => [])).filter((name) => name.endsWith('.runs'));
  return marks.some((name) => {
    try {
      return process.kill(Number.parseInt(name, 10), 0);
    } catch (error) {
      return error.code === 'EPERM';
    }
  });
}

if (process.argv[1] === fileURLToPath(import.meta.url)) await buildAnew();
