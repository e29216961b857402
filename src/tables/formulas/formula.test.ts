/*
 * Checks formulas from text to value, and the exact sentences of their failures. Tables of cases
 * go through `result`, which evaluates against one fixed record and gives either the value or the
 * failure's message. Two tests work differently: one makes the lookup itself fail to see what
 * IFERROR lets through, the other feeds random texts to the parser and evaluates those it accepts.
 * No test changes the shared record.
 */
import fc from 'fast-check';
import { expect, test } from 'vitest';
import { outcome } from '../../../tests/example-table.ts';
import type { Value } from '../table.ts';
import { parseFormula } from './formula.ts';
import { evaluateFormula } from './formula-evaluation.ts';

/**
 * Text that reads as a number counts as one when referenced: Price times Qty is 36, and Code
 * equals 7 but not '007'. The blank in Numbers is skipped, so SUM({Numbers}, 1) is 4 + 2 + 3 + 1 =
 * 10.
 */
const fields: Record<string, Value> = {
  Price: '12',
  Qty: 3,
  Empty: '',
  Code: '007',
  Done: false,
  Tags: [],
  Numbers: ['4', 2, '', 3],
  Words: ['b', 'a'],
  When: { start: '2024-01-01', end: '2024-01-02' },
};

function result(formula: string): unknown {
  return outcome(() =>
    evaluateFormula(formula, (name) => {
      // Without this an unknown name would give undefined, which the evaluation takes for a blank.
      if (!(name in fields)) throw new Error(name);
      return fields[name]!;
    }),
  );
}

test('formulas work out as they read', () => {
  // Some cases join several results with &: average 3, minimum 2, maximum 4 and count 4 read
  // '3244', as COUNT takes FALSE for filled. Where 1 / 0 is the last argument, the case passes
  // only if that argument is never evaluated.
  const cases: [string, Value][] = [
    ['1 + 2 * 3', 7],
    ['-2 * 3', -6],
    ['10 % 4 - -7 % 2', 3],
    ['(1 + 2) * .5e1', 15],
    ['{Price} * {Qty}', 36],
    ['{Empty} + 1', '1'],
    ['{Empty} - 1', -1],
    ["'a' & 1 & TRUE", 'a1true'],
    ["'5' + 1", '51'],
    ['{Words} & "!"', 'b,a!'],
    [String.raw`"say \"hi\" \n"`, 'say "hi" n'],
    ["{Code} = '007'", false],
    ['{Code} = 7', true],
    ["'10' < '9'", true],
    ["10 < '9'", false],
    ["5 > 'x'", false],
    ["{Words} >= 'a'", true],
    ["IF({Done}, 'yes')", ''],
    ['if({Tags}, 1, 1 / 0)', 1],
    ['IFERROR(1/0, 0)', 0],
    ['COALESCE({Empty}, {Tags}, {Qty}, 1 / 0)', 3],
    ['ISBLANK(BLANK())', true],
    ['SUM({Numbers}, 1)', 10],
    ['SUM({Tags})', 0],
    ['AVERAGE({Numbers}) & MIN({Numbers}) & MAX({Numbers}) & COUNT({Numbers}, FALSE)', '3244'],
    ['MIN({Tags})', ''],
    ['ROUND(2.5) & ROUND(-2.5) & ROUND(1234, -2) & ROUND(2.345, 1)', '3-212002.3'],
    ['ROUND(16774321, -4)', 16_770_000],
    ['ROUND(1.005, 2)', 1.01],
    ['AND(1, {Qty}) & OR(0, {Empty}) & NOT({Done})', 'truefalsetrue'],
    ["DATE('2024-03-10T23:30-05:00')", '2024-03-11'],
    ["DATEADD('2024-01-31', 1)", '2024-02-01'],
    ["DATEADD('2024-01-31', 3, 'hours')", '2024-01-31T03:00:00.000Z'],
    ["DURATION({When}, 'hours')", 24],
    ["DATEDIFF('2024-01-01', '2024-01-08', 'weeks')", 1],
    ["DATEDIFF({Empty}, '2024-01-08')", ''],
  ];
  for (const [formula, value] of cases) expect(result(formula), formula).toEqual(value);
});

test('a formula that makes no sense says what is wrong with it', () => {
  // Has to follow the order of the parser's own table, whose keys the sentence lists.
  const functions =
    'IF, IFERROR, COALESCE, BLANK, ISBLANK, SUM, MIN, MAX, AVERAGE, COUNT, ABS, ROUND, AND, OR, NOT, DATE, DATEADD, DATEDIFF, DURATION';
  const needsOffset = 'Use an ISO date/time with a timezone offset.';
  // Some cases sit one step past a limit: 129 ones and 128 plus signs make 257 nodes, and 32
  // parentheses put the 1 at depth 33. Others fix which failure comes first: NOT(1, NOW()) is
  // about NOT, `NOW() 5` about NOW and not the leftover 5.
  const cases = [
    [' ', 'Use a formula of 1–1,000 characters.'],
    ['1'.repeat(1001), 'Use a formula of 1–1,000 characters.'],
    ['1 < 2 < 3', 'Unexpected formula text near < 3'],
    ['1 +', 'Use {Field}, numbers, text or a supported function.'],
    ['"open', 'Unclosed string.'],
    ['{open', 'Missing }.'],
    ['{}', 'Name the referenced field.'],
    ['(1', 'Missing ).'],
    ['SUM(1', 'Missing function ).'],
    ['price', 'Unknown name: PRICE'],
    ['SUM()', 'SUM expects 1–32 arguments.'],
    ['NOT(1, NOW())', 'NOT expects 1–1 arguments.'],
    ['NOW() 5', `Unsupported function NOW. Accepted: ${functions}`],
    ['constructor()', `Unsupported function CONSTRUCTOR. Accepted: ${functions}`],
    [`SUM(${Array(33).fill('1').join(',')})`, 'Use at most 32 function arguments.'],
    [`${'1+'.repeat(128)}1`, 'Formula has too many steps.'],
    [`${'('.repeat(32)}1${')'.repeat(32)}`, 'Formula nesting exceeds 32 levels.'],
    [`${'-'.repeat(32)}1`, 'Formula nesting exceeds 32 levels.'],
    ["'x' * 2", 'Expected a number.'],
    ["' ' * 2", 'Expected a number.'],
    ['5 % {Empty}', 'Division by zero.'],
    ['1e308 * 10', 'Formula result is not finite.'],
    ['ROUND(1, 11)', 'ROUND places must be between -10 and 10.'],
    ["DATEDIFF('2024-01-01', '2024-01-08', 'months')", 'Duration unit: seconds, minutes, hours, days or weeks.'],
    ["DATEADD('2024-01-01', 1, 'day')", 'DATEADD unit: seconds, minutes, hours, days or weeks.'],
    ['DATE({Empty})', needsOffset],
    ["DATE('2024-02-30')", needsOffset],
  ];
  for (const [formula, message] of cases) expect(result(formula!), formula).toBe(message);
  // 31 parentheses put the 1 at depth 32, the last one accepted.
  expect(result(`${'('.repeat(31)}1${')'.repeat(31)}`)).toBe(1);
});

test('IFERROR hides what concerns its value, not what stops the whole calculation', () => {
  // The lookup fails inside IFERROR's first argument, so the outcome is either the fallback 0 or
  // the message itself.
  const fallback = (message: string) =>
    outcome(() =>
      evaluateFormula('IFERROR({Loop}, 0)', () => {
        throw new Error(message);
      }),
    );
  expect(fallback('Rollup field unavailable. Edit Budget.')).toBe(0);
  for (const message of ['Circular linked calculation.', 'Calculation budget exceeded. Simplify linked formulas.'])
    expect(fallback(message)).toBe(message);
});

test('every text is a formula or is refused in a sentence', () => {
  const parts = ['{Qty}', '{', '}', '(', ')', ',', '"', "'", '\\', '1', '.5', 'e', ' ', 'SUM', 'IF(', 'TRUE'];
  const operators = ['+', '-', '*', '/', '%', '&', '=', '<', '>', '!', '\n', 'é', '\u{1f600}'];
  const formulas = fc.oneof(
    fc.array(fc.constantFrom(...parts, ...operators), { maxLength: 60 }).map((each) => each.join('')),
    fc.string({ maxLength: 1001, unit: 'grapheme' }),
  );
  fc.assert(
    fc.property(formulas, (formula) => {
      // A refusal comes back as text and a parsed formula as an object, so the type tells them
      // apart. An accepted formula may still fail in evaluation, which gives text again.
      const parsed = outcome(() => parseFormula(formula));
      if (typeof parsed === 'string') expect(parsed).toMatch(/^[A-Z]/);
      else expect(['string', 'number', 'boolean', 'object']).toContain(typeof result(formula));
    }),
    { numRuns: 1000 },
  );
});
