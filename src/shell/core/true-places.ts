// Errors are printed with the files and lines of our sources, not with those of dist/. The source maps are read for that
// alone: Node.js itself would read all of them at every start.

import { readFileSync } from 'node:fs';
import { SourceMap } from 'node:module';
import { fileURLToPath } from 'node:url';
import { format } from 'node:util';

const maps = new Map<string, SourceMap>();

function mapOf(file: string): SourceMap {
  const path = file.startsWith('file:') ? fileURLToPath(file) : file;
  const map = maps.get(path) ?? new SourceMap(JSON.parse(readFileSync(`${path}.map`, 'utf8')));
  maps.set(path, map);
  return map;
}

/** The text with each place of a stack that has a source map replaced by the one that it was built from. */
const withTruePlaces = (text: string): string =>
  text.replace(
    /(?<=\(|\bat |\bat async )((?:file:|\/|[A-Z]:\\).*?\.[cm]?js):(\d+):(\d+)/g,
    (place, file, line, column) => {
      try {
        const entry = mapOf(file).findEntry(Number(line) - 1, Number(column) - 1);
        if (!('originalSource' in entry)) return place;
        // From the project's folder on: where that lies on this computer is nobody's business.
        const source = entry.originalSource.replace(/^(\.\.\/)+/, '');
        return `${source}:${entry.originalLine + 1}:${entry.originalColumn + 1}`;
      } catch {
        return place;
      }
    },
  );

export function printTruePlaces(): void {
  const print = console.error;
  console.error = (...what) => print(withTruePlaces(format(...what)));
  // Node.js would print the line as well, which is a whole file of dist/.
  process.on('uncaughtException', (error) => {
    console.error(error);
    process.exit(1);
  });
}
