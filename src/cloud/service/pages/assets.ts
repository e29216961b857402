// The style sheet, the script and the icons of the service's pages, as they were built. Their names change with their
// content, so browsers keep them.

import { createHash } from 'node:crypto';
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { colorModes } from '../../../chrome/color-modes.ts';
import { themeOf } from '../../../chrome/theme.ts';
import { Markup } from './html.ts';

type Asset = { name: string; type: string; content: string };
export type Assets = { style: Asset; script: Asset; icons: Markup };

export function readAssets(folder: string): Assets {
  const built = (name: string) => readFileSync(join(folder, name), 'utf8');
  const asset = (name: string, type: string, content: string): Asset => {
    const version = createHash('sha256').update(content).digest('hex').slice(0, 12);
    return { name: `${version}-${name}`, type, content };
  };
  // Home puts its own colours over these.
  const colors = `${themeOf(colorModes.light).css}
@media (prefers-color-scheme: dark) { ${themeOf(colorModes.dark).css} }\n`;
  return {
    style: asset('pages.css', 'text/css; charset=utf-8', colors + built('home-assets.css')),
    script: asset('pages.js', 'text/javascript; charset=utf-8', built('pages.js')),
    icons: new Markup(built('icons.svg').replace(/<!--.*?-->|\n\s*/gs, '')),
  };
}
