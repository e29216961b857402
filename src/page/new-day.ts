// A page may be open for weeks: whatever says "today" hears when another day begins, also after the computer has slept
// and in another time zone.

import { announcement } from './announcement.ts';

export const dayBegan = announcement();

let day = new Date().toDateString();

setInterval(() => {
  const now = new Date().toDateString();
  if (now === day) return;
  day = now;
  dayBegan.tell();
}, 60_000);
