// Who else is on a team board, where they look and what they hold.

import type { Camera, Point } from '../model/scene.ts';

/** What a page tells of its user, about once a second. */
export type Report = {
  sessionId: string;
  /** On the board. */
  cursor: Point | null;
  /** The point of the board in the middle of their view, and their zoom. */
  view: Readonly<Camera>;
  /** Ids of items and drawings. */
  selection: readonly string[];
};
/** `at` is the time of the last report, in milliseconds. */
export type Presence = Report & { userId: string; name: string; at: number };
export type Member = { id: string; name: string; avatar: string };
/** Somebody in the call of a board. */
export type Participant = { readonly id: string; readonly name: string };

/** Nobody sees more of what somebody else has selected. */
export const longestSelection = 2000;

/** Whoever hasn't been heard of for so long has left, in milliseconds. */
export const absence = 25_000;

/** The pages of others. Until this one has been seen among them, nobody knows who "others" are. */
export const others = (
  people: readonly Presence[],
  me: string | undefined,
  session: string,
  now: number,
): Presence[] =>
  me ? people.filter(({ userId, sessionId, at }) => userId !== me && sessionId !== session && now - at < absence) : [];

/** One line of an event stream holds everybody; so the longest selections are cut until it fits. */
export function fitting(people: readonly Presence[], most: number): Presence[] {
  let kept = 1000;
  let short = people.map((each) => ({ ...each }));
  while (JSON.stringify(short).length > most && kept >= 1) {
    short = people.map((each) => ({ ...each, selection: each.selection.slice(0, kept) }));
    kept /= 2;
  }
  return short;
}
