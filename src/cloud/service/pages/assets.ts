// The style sheets, the scripts, the fonts and the icons of the service's pages, as they were built. Their names change
// with their content, so browsers keep them.

import { createHash } from 'node:crypto';
import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { colorModes } from '../../../chrome/color-modes.ts';
import { themeOf } from '../../../chrome/theme.ts';
import type { Asset, Assets } from '../../../service/assets.ts';
import { Markup } from '../../../service/html.ts';

/**
 * An entry must equal the id of a symbol in icons.svg, or that icon is silently missing from the
 * guest's page. The short words get the prefix, so "pen" stands for icon-pen, while "brand" is an
 * id as it is.
 */
const guestIcons = [
  'brand',
  ...'check chevron fit folder left mute pause pdf pen play right sound undo video'
    .split(' ')
    .map((name) => `icon-${name}`),
];

export function readAssets(folder: string): Assets {
  const built = (name: string) => readFileSync(join(folder, name), 'utf8');
  const fonts = readdirSync(join(folder, 'guest')).filter((name) => name.endsWith('.woff2'));
  const asset = (name: string, type: string, content: string): Asset => {
    // The content alone decides these twelve hex digits, so a changed file gets a new address and
    // an unchanged one keeps its own.
    const version = createHash('sha256').update(content).digest('hex').slice(0, 12);
    return { name: `${version}-${name}`, type, content };
  };
  // Home puts its own colours over these.
  const colors = `${themeOf(colorModes.light).css}
@media (prefers-color-scheme: dark) { ${themeOf(colorModes.dark).css} }\n`;
  // The colours come first and are hashed with the file, so a change of theme alone also renames
  // the sheet.
  const style = (name: string, file: string) => asset(name, 'text/css; charset=utf-8', colors + built(file));
  const script = (name: string, file: string) => asset(name, 'text/javascript; charset=utf-8', built(file));
  // This also joins the lines. The pattern in some() needs that, because its dots don't match a
  // line break and would pass over a symbol that spans several lines.
  const icons = built('icons.svg').replace(/<!--.*?-->|\n\s*/gs, '');
  const some = (names: readonly string[]) =>
    icons.replace(/<symbol id="(.*?)".*?<\/symbol>/g, (symbol, id) => (names.includes(id) ? symbol : ''));
  return {
    style: style('pages.css', 'home-assets.css'),
    script: script('pages.js', 'pages.js'),
    guest: {
      style: style('guest.css', 'guest/style.css'),
      script: script('guest.js', 'guest/guest.js'),
      fonts: fonts.map((name) => ({ name, type: 'font/woff2', content: readFileSync(join(folder, 'guest', name)) })),
      icons: new Markup(some(guestIcons)),
    },
    renderer: join(folder, '../pages/board/vendor'),
    icons: new Markup(icons),
    mark: new Markup(built('mark.html').replace(/<!--.*?-->\s*/s, '')),
  };
}
