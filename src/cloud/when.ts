// Moments in the words of Home, in the reader's own time zone: "today, 14:20", "yesterday", "Monday", "16 December".

const day = 24 * 60 * 60 * 1000;

const written = (at: number, form: Intl.DateTimeFormatOptions): string =>
  new Intl.DateTimeFormat('en-GB', form).format(at);

export function when(at: number, now: number, withTime = false): string {
  const days = Math.round((new Date(now).setHours(12, 0, 0, 0) - new Date(at).setHours(12, 0, 0, 0)) / day);
  if (days <= 0) return withTime ? `today, ${written(at, { hour: '2-digit', minute: '2-digit' })}` : 'today';
  if (days === 1) return 'yesterday';
  if (days < 7) return written(at, { weekday: 'long' });
  const isThisYear = new Date(at).getFullYear() === new Date(now).getFullYear();
  return written(at, { day: 'numeric', month: 'long', ...(!isThisYear && { year: 'numeric' }) });
}
