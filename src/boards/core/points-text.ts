// The points of long strokes are most of a large board's text, and only the page needs them as values. They are checked
// as they stand, byte by byte, and stay text: making a million records of them would hold up the pictures.

import { randomUUID } from 'node:crypto';
import { fields, isList } from '../../model/reading.ts';
import { limits } from '../../model/scene.ts';
import { JsonText, messageText } from '../../platform/json-text.ts';
import { type BoardText, joinText, readBoard } from './board-text.ts';

/** An empty list for whoever checks the drawing. When that is written, the text is there again. */
class PointsText extends Array<never> {
  readonly #text: JsonText;
  constructor(bytes: Uint8Array) {
    super();
    this.#text = new JsonText(bytes);
  }
  get size(): number {
    return this.#text.bytes.length;
  }
  toJSON(): string {
    return this.#text.toJSON();
  }
}

/** Lists of drawings in pieces: what isn't in words here stands in `scene`, between two places. Nothing of it was copied. */
export type DrawingsText = { scene: BoardText; lists: (string | [from: number, to: number])[][] };

export function drawingsText(lists: readonly object[]): DrawingsText {
  let scene: BoardText = new Uint8Array();
  const pieces = lists.map((list) =>
    messageText(list).map((part): string | [number, number] => {
      if (typeof part === 'string') return part;
      if (!scene.length) scene = new Uint8Array(part.buffer as ArrayBuffer);
      return [part.byteOffset, part.byteOffset + part.length];
    }),
  );
  return { scene, lists: pieces };
}

/** Puts a list together. */
export const listText = ({ scene }: DrawingsText, pieces: DrawingsText['lists'][number]): BoardText =>
  joinText(pieces.map((piece) => (typeof piece === 'string' ? piece : scene.subarray(...piece))));

/** About how many bytes of text they are. */
export const sizeOf = (points: { readonly length: number }): number =>
  points instanceof PointsText ? points.size : points.length * 45;

const beginning = '"points":[{"x":';
const mark = randomUUID();
/** A list with less text is read in no time. */
const shortest = 1000;

/** Reads a board or a list of drawings for `writeBoard` alone: long lists of points are checked, and aren't there. */
export function readWithoutPoints(text: Uint8Array): unknown {
  const bytes = Buffer.from(text.buffer, text.byteOffset, text.length);
  const lists: Uint8Array[] = [];
  const rest: Uint8Array[] = [];
  let from = 0;
  for (let next = 0; ; ) {
    const found = bytes.indexOf(beginning, next);
    if (found < 0) break;
    next = found + 1;
    const start = found + beginning.indexOf('[');
    const end = endOfPoints(text, start);
    if (end < start + shortest) continue;
    rest.push(bytes.subarray(from, start), Buffer.from(`["${mark}",${lists.length}]`));
    lists.push(bytes.subarray(start, end));
    from = next = end;
  }
  if (!lists.length) return readBoard(text);
  const board = readBoard(Buffer.concat([...rest, bytes.subarray(from)]));
  const drawings = isList(board) ? board : fields(board).annotations;
  let met = 0;
  for (const drawing of isList(drawings) ? drawings : []) {
    const { points } = fields(drawing);
    if (!isList(points) || points[0] !== mark) continue;
    Object.assign(drawing as object, { points: new PointsText(lists[points[1] as number]!) });
    met++;
  }
  // Some stood where no drawing has them, or twice in one.
  return met === lists.length ? board : readBoard(text);
}

/** Where the list ends that begins there; -1 unless it holds points as the page writes them, and nothing else. */
function endOfPoints(text: Uint8Array, start: number): number {
  let at = start;
  for (let count = 0; count < limits.points; count++) {
    at = endOfNumber(text, endOf(openX, text, at + 1));
    at = endOfNumber(text, endOf(openY, text, at));
    if (text[at++] !== code['}']) return -1;
    if (text[at] === code[']']) return at + 1;
    if (text[at] !== code[',']) return -1;
  }
  return -1;
}

const [openX, openY] = [Buffer.from('{"x":'), Buffer.from(',"y":')];
const code = { '}': 125, ']': 93, ',': 44, '-': 45, '.': 46, 0: 48, 9: 57, e: 101, '+': 43 } as const;

/** -1 for all that follows, too. */
function endOf(sign: Uint8Array, text: Uint8Array, at: number): number {
  if (at < 0) return -1;
  for (let i = 0; i < sign.length; i++) if (text[at + i] !== sign[i]) return -1;
  return at + sign.length;
}

/** Of a number that JSON allows, and that isn't endless. */
function endOfNumber(text: Uint8Array, start: number): number {
  if (start < 0) return -1;
  const first = text[start] === code['-'] ? start + 1 : start;
  let at = endOfDigits(text, first);
  if (at === first || at > first + 100 || (text[first] === code[0] && at > first + 1)) return -1;
  if (text[at] === code['.']) {
    const decimals = at + 1;
    at = endOfDigits(text, decimals);
    if (at === decimals) return -1;
  }
  if (text[at] !== code.e) return at;
  const sign = text[at + 1];
  const power = sign === code['-'] || sign === code['+'] ? at + 2 : at + 1;
  at = endOfDigits(text, power);
  return at === power || at > power + 2 ? -1 : at;
}

function endOfDigits(text: Uint8Array, start: number): number {
  let at = start;
  while (text[at]! >= code[0] && text[at]! <= code[9]) at++;
  return at;
}
