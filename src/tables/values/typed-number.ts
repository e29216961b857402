// Numbers as people write them: with the decimal mark of their country, in their own digits, or in the wide ones of a
// Japanese keyboard.

/** The same number as `coerce` reads it. What is one already stays as it is, and so does what is none. */
export function typedNumber(typed: string, locale?: string): string {
  const text = typed
    .normalize('NFKC')
    .replace(/\p{Nd}/gu, latinDigit)
    // Arabic and Hebrew texts have marks for the direction around the minus.
    .replace(/[\u061c\u200e\u200f]/g, '')
    .replace('\u2212', '-')
    .trim();
  const [, number = '', percent = ''] = /^(.*?)\s*(%?)$/s.exec(text)!;
  const { group, decimal } = marksOf(locale);
  // Where points separate thousands, as tables show them, 1.200 is no 1.2.
  if (group === '.' && /^[-+]?[1-9]\d{0,2}(\.\d{3})+$/.test(number)) return number.replaceAll('.', '') + percent;
  if (Number.isFinite(Number(number))) return number + percent;
  const [whole = '', ...fraction] = number.split(decimal);
  const isGrouped = /^[-+]?\d{1,3}(\D\d{2,3})*\D\d{3}$/.test(whole);
  const plain = [isGrouped ? whole.replaceAll(group, '') : whole, ...fraction].join('.');
  return Number.isFinite(Number(plain)) ? plain + percent : typed;
}

/** The number with the decimal mark of this user's country, to be changed. */
export const writtenNumber = (plain: string, locale?: string): string => plain.replace('.', marksOf(locale).decimal);

function marksOf(locale?: string): { group: string; decimal: string } {
  const parts = new Intl.NumberFormat(locale).formatToParts(1234567.5);
  const mark = (type: string) => parts.find((part) => part.type === type)?.value.normalize('NFKC') ?? '';
  return { group: mark('group') || ' ', decimal: mark('decimal') || '.' };
}

/** Each script has its ten digits in a row, from the one for nothing on. */
function latinDigit(digit: string): string {
  const code = digit.codePointAt(0)!;
  let value = 0;
  while (value < 9 && /\p{Nd}/u.test(String.fromCodePoint(code - value - 1))) value++;
  return String(value);
}
