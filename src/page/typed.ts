// Numbers and dates as people write them: with the marks and in the order of their country, in their own digits, or in the
// wide ones of a Japanese keyboard. Stored are 1234.5 and 2026-09-14 everywhere.

/** The same number as `Number` reads it. What is one already stays as it is, and so does what is none. */
export function typedNumber(typed: string, locale?: string): string {
  const text = latinText(typed).replace('\u2212', '-');
  const [, number = '', percent = ''] = /^(.*?)\s*(%?)$/s.exec(text)!;
  const { group, decimal } = marksOf(locale);
  // Where points separate thousands, 1.200 is no fraction, and 1.5 can be nothing else.
  const isThousands = group === '.' && /^[-+]?[1-9]\d{0,2}(\.\d{3})+$/.test(number);
  if (!isThousands && Number.isFinite(Number(number))) return number + percent;
  const [whole = '', ...fraction] = number.split(decimal);
  const isGrouped = /^[-+]?\d{1,3}(\D\d{2,3})*\D\d{3}$/.test(whole);
  const plain = [isGrouped ? whole.replaceAll(group, '') : whole, ...fraction].join('.');
  return Number.isFinite(Number(plain)) ? plain + percent : typed;
}

/** The number with the decimal mark of this user's country, to be changed. */
export const writtenNumber = (plain: string, locale?: string): string => plain.replace('.', marksOf(locale).decimal);

/** For other programs and computers. Three decimals could be taken for thousands there, and four can't. */
export const copiedNumber = (plain: string, locale?: string): string =>
  writtenNumber(plain.replace(/\.\d{3}$/, '$&0'), locale);

/** The date as "2026-09-14", which can be typed everywhere. What is none stays as it is. */
export function typedDate(typed: string, locale?: string): string {
  const text = latinText(typed);
  const [first = '', second = '', third = '', ...more] = text.match(/\d+/g) ?? [];
  const format = dateFormat(locale);
  const marks = ` ./-,年月日${latinText(format.format(0))}`;
  if (!third || more.length || [...text.replace(/\d/g, '')].some((mark) => !marks.includes(mark))) return typed;
  const numbers = [first, second, third];
  const own = format.formatToParts(0).flatMap(({ type }) => (isPart(type) ? [type] : []));
  // With points between them, the day comes first, except where the year does.
  const isPointed = /^\d+\. ?\d+\./.test(text) && (own[0] === 'month' || third.length === 4);
  const order = isPointed ? parts.toReversed() : own;
  const part = (name: (typeof parts)[number]): string =>
    numbers[(first.length > 2 ? parts : order).indexOf(name)] ?? '';
  const [year, month, day] = [part('year'), part('month'), part('day')];
  if ((year.length !== 2 && year.length !== 4) || month.length > 2 || day.length > 2) return typed;
  const century = year.length === 4 ? '' : year < '50' ? '20' : '19';
  const date = `${century}${year}-${month.padStart(2, '0')}-${day.padStart(2, '0')}`;
  const time = Date.parse(date);
  // There is no 30 February, though browsers read it.
  return new Date(time || 0).toISOString().startsWith(date) ? date : typed;
}
const parts = ['year', 'month', 'day'] as const;
const isPart = (type: string): type is (typeof parts)[number] => parts.some((part) => part === type);

/** "2026-09-14" as this user's country writes it. */
export const writtenDate = (date: string, locale?: string): string => dateFormat(locale).format(Date.parse(date));

/** Making one takes longer than using it a hundred times. */
const dateFormats = new Map<string | undefined, Intl.DateTimeFormat>();
function dateFormat(locale?: string): Intl.DateTimeFormat {
  let format = dateFormats.get(locale);
  if (!format) {
    const digits = { year: 'numeric', month: '2-digit', day: '2-digit' } as const;
    format = new Intl.DateTimeFormat(locale, { ...digits, calendar: 'gregory', timeZone: 'UTC' });
    dateFormats.set(locale, format);
  }
  return format;
}

function marksOf(locale?: string): { group: string; decimal: string } {
  const found = new Intl.NumberFormat(locale).formatToParts(1234567.5);
  const mark = (type: string) => found.find((part) => part.type === type)?.value.normalize('NFKC') ?? '';
  return { group: mark('group') || ' ', decimal: mark('decimal') || '.' };
}

/** Without the marks that Arabic and Hebrew texts have for the direction of numbers. */
const latinText = (text: string): string =>
  text
    .normalize('NFKC')
    .replace(/\p{Nd}/gu, latinDigit)
    .replace(/[\u061c\u200e\u200f\u2066-\u2069]/g, '')
    .trim();

/** Each script has its ten digits in a row, from the one for nothing on. */
function latinDigit(digit: string): string {
  const code = digit.codePointAt(0)!;
  let value = 0;
  while (value < 9 && /\p{Nd}/u.test(String.fromCodePoint(code - value - 1))) value++;
  return String(value);
}
