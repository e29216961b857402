// The formula language of calculated fields, as text and as the tree that formula-evaluation.ts walks. A text
// never runs as code of the application. Every failure is a sentence about the formula.

import { isolated } from '../../model/isolated.ts';

/**
 * `evaluateFormula` takes this in place of the text, so a formula used for many records needs
 * parsing only once.
 */
export type Formula = {
  readonly ast: Term;
  /** The fields that it names, in order of first appearance. */
  readonly refs: readonly string[];
  readonly nodes: number;
};

/**
 * Parentheses leave no term of their own; the shape of the tree carries them. A ref keeps its name
 * exactly as written, while a call's name is in capitals.
 */
export type Term =
  | { readonly kind: 'value'; readonly value: string | number | boolean }
  | { readonly kind: 'ref'; readonly name: string }
  | { readonly kind: 'unary'; readonly sign: string; readonly operand: Term }
  | { readonly kind: 'binary'; readonly operator: string; readonly left: Term; readonly right: Term }
  | { readonly kind: 'call'; readonly name: string; readonly args: readonly Term[] };

/** How many arguments each function takes. */
const argumentCounts = new Map<string, readonly [number, number]>([
  ['IF', [2, 3]],
  ['IFERROR', [2, 2]],
  ['COALESCE', [1, 32]],
  ['BLANK', [0, 0]],
  ['ISBLANK', [1, 1]],
  ['SUM', [1, 32]],
  ['MIN', [1, 32]],
  ['MAX', [1, 32]],
  ['AVERAGE', [1, 32]],
  ['COUNT', [1, 32]],
  ['ABS', [1, 1]],
  ['ROUND', [1, 2]],
  ['AND', [1, 32]],
  ['OR', [1, 32]],
  ['NOT', [1, 1]],
  ['DATE', [1, 1]],
  ['DATEADD', [2, 3]],
  ['DATEDIFF', [1, 3]],
  ['DURATION', [1, 3]],
]);

export const formulaLimit = 1000;
/**
 * A chain such as 1+1+1 adds no depth for the reader but leans ever further left in the tree, so
 * this count, not the depth limit, bounds how far a walk over it recurses.
 */
const nodeLimit = 256;
const depthLimit = 32;
/**
 * Exported because the evaluation counts this sentence among the failures that IFERROR passes on.
 */
export const nestedTooDeep = 'Formula nesting exceeds 32 levels.';
const argumentLimit = 32;

export function parseFormula(expression: unknown): Formula {
  if (typeof expression !== 'string' || expression.length > formulaLimit || expression.trim() === '')
    throw new Error('Use a formula of 1–1,000 characters.');
  const reader = new Reader(expression);
  const ast = reader.comparison(1);
  // Comes before the look at leftover text, so `NOW() 5` complains of NOW. The evaluation relies
  // on it too, since it calls functions by name without checking that they exist.
  checkCalls(ast);
  const rest = reader.rest();
  if (rest) throw new Error(`Unexpected formula text near ${rest.slice(0, 20)}`);
  return { ast, refs: [...reader.refs], nodes: reader.nodes };
}

/** Outermost first, so that the sentence is about what encloses the rest. */
function checkCalls(term: Term): void {
  if (term.kind === 'unary') checkCalls(term.operand);
  if (term.kind === 'binary') {
    checkCalls(term.left);
    checkCalls(term.right);
  }
  if (term.kind !== 'call') return;
  const counts = argumentCounts.get(term.name);
  if (!counts) throw new Error(`Unsupported function ${term.name}. Accepted: ${[...argumentCounts.keys()].join(', ')}`);
  const [fewest, most] = counts;
  if (term.args.length < fewest || term.args.length > most)
    throw new Error(`${term.name} expects ${fewest}–${most} arguments.`);
  for (const argument of term.args) checkCalls(argument);
}

/** Reads a formula from left to right, one method to a level of precedence. */
class Reader {
  /**
   * A set keeps the order of first insertion and drops repeats, as `refs` of the result promises.
   */
  readonly refs = new Set<string>();
  nodes = 0;
  #at = 0;
  readonly #text: string;

  constructor(text: string) {
    this.#text = text;
  }

  /** What is still unread. */
  rest(): string {
    this.#take(/\s*/y);
    return this.#text.slice(this.#at);
  }

  /**
   * Takes one comparison at most, so `1 < 2 < 3` leaves `< 3` for `rest` to report. In the pattern
   * `>=` has to stand before `>`, or its equals sign would be left unread.
   */
  comparison(depth: number): Term {
    const left = this.#sum(depth);
    const operator = this.#take(/\s*(>=|<=|!=|<>|==|=|>|<)/y);
    return operator ? this.#node({ kind: 'binary', operator, left, right: this.#sum(depth) }) : left;
  }

  /**
   * & shares a level with + and -, so `'a' & 1 + 2` is read as `('a' & 1) + 2` and gives a12.
   */
  #sum(depth: number): Term {
    return this.#joined(/\s*([-+&])/y, () => this.#product(depth));
  }

  #product(depth: number): Term {
    return this.#joined(/\s*([*/%])/y, () => this.#signed(depth));
  }

  /**
   * Groups from the left: `8 - 3 - 2` becomes `(8 - 3) - 2`, which is 3.
   */
  #joined(operators: RegExp, operand: () => Term): Term {
    let left = operand();
    for (let operator = this.#take(operators); operator; operator = this.#take(operators))
      left = this.#node({ kind: 'binary', operator, left, right: operand() });
    return left;
  }

  /**
   * A sign binds tighter than * or +, and each one costs a level of depth, so 32 signs before a
   * number are too many.
   */
  #signed(depth: number): Term {
    const sign = this.#take(/\s*([-+])/y);
    return sign ? this.#node({ kind: 'unary', sign, operand: this.#signed(depth + 1) }) : this.#primary(depth);
  }

  #primary(depth: number): Term {
    // Signs, parentheses and arguments all hand their depth down to here, so one check covers
    // them.
    if (depth > depthLimit) throw new Error(nestedTooDeep);
    const number = this.#take(/\s*((?:\d+\.?\d*|\.\d+)(?:e[-+]?\d+)?)/iy);
    if (number) return this.#node({ kind: 'value', value: Number(number) });
    const quote = this.#take(/\s*(["'])/y);
    if (quote) return this.#node({ kind: 'value', value: this.#quoted(quote) });
    if (this.#take(/\s*(\{)/y)) return this.#reference();
    if (this.#take(/\s*(\()/y)) {
      const inner = this.comparison(depth + 1);
      if (!this.#take(/\s*(\))/y)) throw new Error('Missing ).');
      return inner;
    }
    const name = this.#take(/\s*([a-z_]\w*)/iy)?.toUpperCase();
    if (!name) throw new Error('Use {Field}, numbers, text or a supported function.');
    // Tried before TRUE and FALSE, so `TRUE()` is read as a call, which `checkCalls` then refuses.
    if (this.#take(/\s*(\()/y)) return this.#node({ kind: 'call', name, args: this.#arguments(depth + 1) });
    if (name !== 'TRUE' && name !== 'FALSE') throw new Error(`Unknown name: ${isolated(name)}`);
    return this.#node({ kind: 'value', value: name === 'TRUE' });
  }

  /**
   * The opening parenthesis is already read. After a comma another argument must follow: `SUM(1,)`
   * fails in `#primary`.
   */
  #arguments(depth: number): Term[] {
    if (this.#take(/\s*(\))/y)) return [];
    const read: Term[] = [];
    do {
      if (read.length === argumentLimit) throw new Error('Use at most 32 function arguments.');
      read.push(this.comparison(depth));
    } while (this.#take(/\s*(,)/y));
    if (!this.#take(/\s*(\))/y)) throw new Error('Missing function ).');
    return read;
  }

  #quoted(quote: string): string {
    // A backslash gives the next character as it stands: \n is the letter n.
    const text = this.#take(quote === '"' ? /((?:[^"\\]|\\.)*")/sy : /((?:[^'\\]|\\.)*')/sy);
    if (text === undefined) throw new Error('Unclosed string.');
    // The match ends with the closing quote, which is cut off before the backslashes are resolved.
    return text.slice(0, -1).replace(/\\(.)/gs, '$1');
  }

  /**
   * The opening brace is already read. Nothing is trimmed: `{ Qty }` asks for a name with both
   * spaces in it.
   */
  #reference(): Term {
    const name = this.#take(/([^}]*)\}/y);
    if (name === undefined) throw new Error('Missing }.');
    if (name === '') throw new Error('Name the referenced field.');
    this.refs.add(name);
    return this.#node({ kind: 'ref', name });
  }

  #node(term: Term): Term {
    if (++this.nodes > nodeLimit) throw new Error('Formula has too many steps.');
    return term;
  }

  /** Reads on if the text goes on like this, and answers the first group. */
  #take(pattern: RegExp): string | undefined {
    // The patterns are sticky: they match right here or not at all. On a miss `#at` stays put, so
    // callers can try one pattern after another.
    pattern.lastIndex = this.#at;
    const match = pattern.exec(this.#text);
    if (!match) return undefined;
    this.#at = pattern.lastIndex;
    return match[1];
  }
}
