// Which frame of an animated picture a browser shows at a time.

/** `delays` are how long each frame lasts, in milliseconds; all of them are shown `rounds` times, or for ever. */
export function frameAt(time: number, delays: readonly number[], rounds = 0): number {
  // What should last no time at all lasts a tenth of a second.
  const lasting = delays.map((delay) => (delay > 10 ? delay : 100));
  const round = lasting.reduce((sum, delay) => sum + delay, 0);
  if (!round) return 0;
  if (rounds && time >= round * rounds) return delays.length - 1;
  let left = time % round;
  return lasting.findIndex((delay) => (left -= delay) < 0);
}
