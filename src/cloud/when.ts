// Moments in the words of Home, in the reader's own time zone: "today, 14:20", "yesterday", "Monday", "16 December".

const day = 24 * 60 * 60 * 1000;

/** By hand: the first `Intl.DateTimeFormat` of a page takes 20 ms, and Home would open that much later. */
const weekdays = 'Sunday Monday Tuesday Wednesday Thursday Friday Saturday'.split(' ');
const months = 'January February March April May June July August September October November December'.split(' ');
const twoDigits = (number: number): string => String(number).padStart(2, '0');

export function when(at: number, now: number, withTime = false): string {
  const moment = new Date(at);
  const days = Math.round((new Date(now).setHours(12, 0, 0, 0) - new Date(at).setHours(12, 0, 0, 0)) / day);
  if (days <= 0) return withTime ? `today, ${twoDigits(moment.getHours())}:${twoDigits(moment.getMinutes())}` : 'today';
  if (days === 1) return 'yesterday';
  if (days < 7) return weekdays[moment.getDay()]!;
  const year = moment.getFullYear();
  return `${moment.getDate()} ${months[moment.getMonth()]}${year === new Date(now).getFullYear() ? '' : ` ${year}`}`;
}
