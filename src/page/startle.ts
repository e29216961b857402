// What appears unasked may come under a press or key that was meant for something else: that decides nothing.

/** In milliseconds. */
const startle = 500;
/** When something was decided last: what is asked next may have waited beneath it. */
let decided = Number.NEGATIVE_INFINITY;

/** Whether an answer was meant for the question that stands there since `shown`. */
export function isMeant({ timeStamp }: Event, shown: number): boolean {
  // When it was pressed: a busy page hears of it later.
  if (timeStamp - Math.max(shown, decided) < startle) return false;
  decided = timeStamp;
  return true;
}
