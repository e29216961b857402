// A model for trying the application by hand, started by `node scripts/model.mjs`. Enter the address that it prints in
// Home, under "Assistant", with any key and any model's name. It understands a few requests by their words:
//
//   "What is on my board?"                        looks, and tells
//   "Make a grid of my pictures with a title"     finds the pictures, arranges them, writes the title above them
//   "Add a note: call Ilse"                       adds it
//
// and answers every other with what it could do. With the word "slowly" each answer takes ten seconds.

import { setTimeout as wait } from 'node:timers/promises';
import { call, type ModelRequest, type Part, startModel } from './model.ts';

type Fields = Record<string, unknown>;
type Picture = { id: string; x: number; y: number };

const model = await startModel({ play: answer, port: Number(process.argv[2] ?? 43_189) });
console.log(`The model answers at ${model.address}`);

async function answer({ input, tools = [] }: ModelRequest): Promise<Part[]> {
  const asked = input.findLastIndex((item) => item['role'] === 'user');
  const request = textOf(input[asked]?.['content']);
  /** What the tools have answered since, the first one first. */
  const results = input
    .slice(asked)
    .flatMap(({ type, output }) => (type === 'function_call_output' ? [textOf(output)] : []));
  const offers = (name: string) => tools.some((tool) => tool.name === name);
  console.log(`${results.length ? `… after ${results.length} calls` : request.slice(0, 200)}`);

  if (/\bslowly\b/i.test(request)) await wait(10_000);
  if (!offers('edit_board')) return [`You wrote: ${request}`];
  if (/grid/i.test(request)) return grid(results, titleIn(request));
  const note = /\bnote\b[^:]*:\s*(.+)/is.exec(request)?.[1];
  if (note)
    return results.length
      ? [said(results[0]!, 'The note is on the board.')]
      : [edit('Add a note', { kind: 'note', text: note })];
  if (/board|selection/i.test(request))
    return results.length
      ? [`This is on the board:\n\n${inventory(results[0]!)}`]
      : ['Let me look.', call('inspect_board')];
  return ['I can look at the board, make a grid of its pictures with a title, and add a note. Which shall it be?'];
}

function grid(results: readonly string[], title: string): Part[] {
  const pictures = (recordOf(results.at(-1))['objects'] ?? []) as Picture[];
  const find = call('query_board', { collection: 'items', type: 'image' });
  const itemIds = pictures.map(({ id }) => id);
  if (results.length === 0) return ['Let me find the pictures.', find];
  if (results.length === 1)
    return itemIds.length
      ? [
          edit('Arrange the pictures', {
            kind: 'arrange-grid',
            itemIds,
            columns: Math.ceil(Math.sqrt(itemIds.length)),
            gap: 24,
          }),
        ]
      : ['There are no pictures on this board yet.'];
  // Where they lie now is where the title goes.
  if (results.length === 2) return [find];
  if (results.length === 3) {
    const [x, y] = [Math.min(...pictures.map(({ x }) => x)), Math.min(...pictures.map(({ y }) => y)) - 64];
    const points = [
      { x, y },
      { x: x + 400, y: y + 40 },
    ];
    return [edit('Write the title', { kind: 'drawing', shape: 'text', text: title, points, w: 400, h: 40 })];
  }
  return [said(results[3]!, `The pictures stand in a grid, below the title “${title}”.`)];
}

const titleIn = (request: string) =>
  /title[\s:"“”']*[:"“”'][\s"“”']*([^"“”'\n]+)/i.exec(request)?.[1]?.trim() ?? 'My pictures';

const edit = (summary: string, action: Fields) => call('edit_board', { plan: { summary, actions: [action] } });

function said(result: string, success: string): string {
  const { error } = recordOf(result);
  return error ? `That didn’t work: ${error}` : success;
}

const inventory = (result: string) =>
  Object.entries(recordOf(result))
    .flatMap(([name, count]) => (/Count$/.test(name) && count ? `- ${count} ${name.replace('Count', '')}` : []))
    .join('\n') || 'nothing yet.';

function recordOf(result = ''): Fields {
  try {
    return JSON.parse(result) as Fields;
  } catch {
    return {};
  }
}

/** Of a content or an output, which may be a text or a list of parts. */
const textOf = (content: unknown): string =>
  Array.isArray(content) ? content.map((part) => part.text ?? '').join('') : String(content ?? '');
