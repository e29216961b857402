// What a formula gives for one record. Its fields' values come from `lookup`, which may fail; the first failure
// ends the evaluation unless an IFERROR stands around it. A formula has at most 256 terms and each is
// evaluated at most once, so no formula can run on.

import type { Value } from '../table.ts';
import { dateOnly, day, instantText, timeOf } from '../values/dates.ts';
import { flattened, isList, readNumber, readText, withoutNoise } from '../values/values.ts';
import { type Formula, nestedTooDeep, parseFormula, type Term } from './formula.ts';

/** What a formula reads: the record's fields by their names, null for a number that isn't there, and the table's zone. */
type Reads = { readonly lookup: (field: string) => Value; readonly zone: string | undefined };

/** Failures of the calculation as a whole. IFERROR passes them on: no other value would be right. */
export const wholeFailures = {
  circular: 'Circular linked calculation.',
  budget: 'Calculation budget exceeded. Simplify linked formulas.',
  nesting: nestedTooDeep,
};

export function evaluateFormula(formula: string | Formula, lookup: Reads['lookup'], zone?: string): Value {
  const { ast } = typeof formula === 'string' ? parseFormula(formula) : formula;
  const result = evaluate(ast, { lookup, zone });
  if (typeof result === 'number' && !Number.isFinite(result)) throw new Error('Formula result is not finite.');
  return result ?? '';
}

function evaluate(term: Term, reads: Reads): Value {
  switch (term.kind) {
    case 'value':
      return term.value;
    case 'ref': {
      const value = reads.lookup(term.name);
      return typeof value === 'string' ? (readNumber(value) ?? value) : value;
    }
    case 'unary': {
      const number = toNumber(evaluate(term.operand, reads));
      return term.sign === '-' ? -number : number;
    }
    case 'binary':
      return combine(term.operator, evaluate(term.left, reads), evaluate(term.right, reads), reads.zone);
    case 'call': {
      const lazy = lazyFunctions[term.name];
      if (lazy) return lazy(term.args, (argument) => evaluate(argument, reads));
      return functions[term.name]!(...term.args.map((argument) => evaluate(argument, reads)));
    }
  }
}

function combine(operator: string, left: Value, right: Value, zone: string | undefined): Value {
  switch (operator) {
    case '&':
      return joined(left, right, zone);
    case '+':
      if (typeof left === 'string' || typeof right === 'string') return joined(left, right, zone);
      return toNumber(left) + toNumber(right);
    case '-':
      return toNumber(left) - toNumber(right);
    case '*':
      return toNumber(left) * toNumber(right);
    case '/':
    case '%': {
      const divisor = toNumber(right);
      if (divisor === 0) throw new Error('Division by zero.');
      return operator === '/' ? toNumber(left) / divisor : toNumber(left) % divisor;
    }
    case '=':
    case '==':
      return isSame(left, right);
    case '!=':
    case '<>':
      return !isSame(left, right);
    default:
      return isInOrder(operator, left, right);
  }
}

function isSame(a: Value, b: Value): boolean {
  const [left, right] = [a ?? '', b ?? ''];
  if (typeof left === 'number' && typeof right === 'number') return withoutNoise(left) === withoutNoise(right);
  return left === right || (typeof left === 'object' && JSON.stringify(left) === JSON.stringify(right));
}

function isInOrder(operator: string, left: Value, right: Value): boolean {
  let a = typeof left === 'object' ? toText(left) : left;
  let b = typeof right === 'object' ? toText(right) : right;
  // What is no number becomes NaN, which is neither more nor less than anything.
  if (typeof a !== 'string' || typeof b !== 'string') [a, b] = [withoutNoise(Number(a)), withoutNoise(Number(b))];
  switch (operator) {
    case '<':
      return a < b;
    case '>':
      return a > b;
    case '<=':
      return a <= b;
    default:
      return a >= b;
  }
}

type Evaluate = (argument: Term) => Value;

/** These evaluate only the arguments that they need. */
const lazyFunctions: Record<string, (args: readonly Term[], evaluate: Evaluate) => Value> = {
  IF: ([condition, then, otherwise], evaluate) => {
    const chosen = evaluate(condition!) ? then : otherwise;
    return chosen ? evaluate(chosen) : '';
  },
  IFERROR: ([attempt, otherwise], evaluate) => {
    try {
      return evaluate(attempt!);
    } catch (error) {
      // A range error is a stack that ran out, and concerns the whole calculation as well.
      const isWhole = Object.values(wholeFailures).includes((error as Error).message);
      if (isWhole || error instanceof RangeError) throw error;
      return evaluate(otherwise!);
    }
  },
  COALESCE: (args, evaluate) => {
    for (const argument of args) {
      const value = evaluate(argument);
      if (!isBlank(value)) return value;
    }
    return '';
  },
};

/** By name; how many arguments they get is the parser's business. */
const functions: Record<string, (...args: Value[]) => Value> = {
  BLANK: () => '',
  ISBLANK: isBlank,
  SUM: (...args) => total(numbersOf(args)),
  AVERAGE: (...args) => {
    const numbers = numbersOf(args);
    return numbers.length === 0 ? '' : total(numbers) / numbers.length;
  },
  MIN: (...args) => pick(numbersOf(args), Math.min),
  MAX: (...args) => pick(numbersOf(args), Math.max),
  COUNT: (...args) => filled(args).length,
  ABS: (value) => Math.abs(toNumber(value)),
  ROUND: (value, places = 0) => {
    if (!Number.isInteger(places) || Math.abs(places as number) > 10)
      throw new Error('ROUND places must be between -10 and 10.');
    const scale = 10 ** Math.abs(places as number);
    // Powers below 1 aren't exact: 16,774,321 to ten thousands would end in a fraction.
    if ((places as number) < 0) return Math.round(toNumber(value) / scale) * scale;
    // Nor are fractions: 1.005 * 100 comes to a little less than 100.5.
    return Math.round(withoutNoise(toNumber(value) * scale)) / scale;
  },
  AND: (...args) => args.every(Boolean),
  OR: (...args) => args.some(Boolean),
  NOT: (value) => !value,
  DATE: (value) => (dateOnly(value) ? value : dateText(timeOf(value)).slice(0, 10)),
  DATEADD: (value, amount, unit) => {
    const name = isBlank(unit) ? 'days' : String(unit);
    const length = units.get(name);
    if (!length) throw new Error('DATEADD unit: seconds, minutes, hours, days or weeks.');
    const moved = dateText(timeOf(value) + toNumber(amount) * length);
    return dateOnly(value) && length >= day ? moved.slice(0, 10) : moved;
  },
  DATEDIFF: elapsed,
  DURATION: elapsed,
};

/** Elapsed time: a day is 24 hours, whatever clocks do. */
const units = new Map([
  ['seconds', 1000],
  ['minutes', 60_000],
  ['hours', 3_600_000],
  ['days', day],
  ['weeks', 7 * day],
]);

/** Takes a start and an end, or one range, and then the unit. */
function elapsed(...args: Value[]): Value {
  const range = args[0] as { start?: Value; end?: Value } | undefined;
  const [start, end, unit] = range?.start !== undefined ? [range.start, range.end, args[1]] : args;
  if (isBlank(start) || isBlank(end)) return '';
  const length = units.get(isBlank(unit) ? 'seconds' : String(unit));
  if (!length) throw new Error('Duration unit: seconds, minutes, hours, days or weeks.');
  return (timeOf(end) - timeOf(start)) / length;
}

function dateText(time: number): string {
  const text = instantText(time);
  if (text === undefined) throw new Error('Formula result is not finite.');
  return text;
}

function isBlank(value: Value | undefined): boolean {
  return value === undefined || value === null || value === '' || (isList(value) && value.length === 0);
}

/** The values of all arguments, those of lists among them. */
function filled(args: readonly Value[]): Value[] {
  return flattened(args).filter((value) => !isBlank(value));
}

function numbersOf(args: readonly Value[]): number[] {
  return filled(args).map(toNumber);
}

function total(numbers: readonly number[]): number {
  return numbers.reduce((sum, number) => sum + number, 0);
}

/** `Math.min` and `Math.max` can't take a long list at once. */
function pick(numbers: readonly number[], choose: (a: number, b: number) => number): number | '' {
  return numbers.length === 0 ? '' : numbers.reduce((chosen, number) => choose(chosen, number));
}

function toNumber(value: Value | undefined): number {
  if (isBlank(value)) return 0;
  const number = typeof value === 'string' ? readNumber(value) : typeof value === 'object' ? undefined : Number(value);
  if (number === undefined || !Number.isFinite(number)) throw new Error('Expected a number.');
  return number;
}

/** Far more than anyone reads. Fields that double each other's texts would soon fill the memory. */
const longestText = 1_000_000;

function joined(left: Value, right: Value, zone: string | undefined): string {
  const text = toText(left, zone) + toText(right, zone);
  if (text.length > longestText) throw new Error(wholeFailures.budget);
  return text;
}

function toText(value: Value, zone?: string): string {
  return isList(value) ? value.map((each) => toText(each, zone)).join(',') : readText(value, zone);
}
