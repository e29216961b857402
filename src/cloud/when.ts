// Moments in the words of Home, in the reader's own time zone: "today, 14:20", "yesterday", "Monday", "16 December".

const day = 24 * 60 * 60 * 1000;

/** Made once each: a list of boards has hundreds of moments. */
const format = (form: Intl.DateTimeFormatOptions) => new Intl.DateTimeFormat('en-GB', form);
const time = format({ hour: '2-digit', minute: '2-digit' });
const weekday = format({ weekday: 'long' });
const date = format({ day: 'numeric', month: 'long' });
const dateOfYear = format({ day: 'numeric', month: 'long', year: 'numeric' });

export function when(at: number, now: number, withTime = false): string {
  const days = Math.round((new Date(now).setHours(12, 0, 0, 0) - new Date(at).setHours(12, 0, 0, 0)) / day);
  if (days <= 0) return withTime ? `today, ${time.format(at)}` : 'today';
  if (days === 1) return 'yesterday';
  if (days < 7) return weekday.format(at);
  const isThisYear = new Date(at).getFullYear() === new Date(now).getFullYear();
  return (isThisYear ? date : dateOfYear).format(at);
}
