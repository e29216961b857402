// Keeps the board on this page in step with one that others work on as well, wherever that is kept. What is done here goes
// there as lists of changes; what others did waits until nobody drags or types, so that nothing ever moves under somebody's
// hands.

import { busy } from '../../canvas/page/board/busy.ts';
import { boardChanged, boardMarked, receive, standing } from '../../canvas/page/board/edits.ts';
import type { Shared } from '../../model/changes.ts';
import type { Scene } from '../../model/scene.ts';
import { withRecordsOf } from '../../model/shared.ts';
import { uid } from '../../page/ids.ts';
import { heard, merged, type News, opened, type Sent, unsent, withMedia } from '../live.ts';

export type Way = {
  /** May the user change the board? */
  isOpen(): boolean;
  /** Can the others have this medium? What shows it goes to them with the first `sync` after that. */
  hasMedium?(assetId: string): boolean;
  /** Sends a list. What it fails with is its own business. */
  deliver(sent: Sent): Promise<unknown>;
  /** The page shows all that is known. `isTold`: the others know all that was done here. */
  joined(news: { isChanged: boolean; isTold: boolean }): void;
};

export type InStep = ReturnType<typeof keepInStep>;

/** In milliseconds. */
const patience = 100;
/**
 * What somebody types goes to the others a few letters at a time. Two who write at the same place often begin alike, and
 * single letters say too little of whose words they continue.
 */
const pause = 500;

/** `scene` is how the others have the board at that revision. */
export function keepInStep(scene: Shared | Scene, revision: number, way: Way) {
  let live = opened(withRecordsOf(standing(), scene as Shared), revision);
  /** Lists that are on their way. */
  const flights = new Set<Promise<unknown>>();
  let timer = 0;
  let isDue = false;
  let typingTimer = 0;
  let isOver = false;

  function send(all: Shared, isUndo = false): void {
    if (isOver || !way.isOpen()) return;
    const before = live;
    const next = way.hasMedium ? withMedia(live.told, all, way.hasMedium) : all;
    live = unsent(live, next, uid(), isUndo);
    if (live === before) return;
    const flight = way.deliver(live.pending.at(-1)!).finally(() => flights.delete(flight));
    flights.add(flight);
  }
  const sync = (): void => send(standing());

  function join(): void {
    clearTimeout(timer);
    timer = busy() ? window.setTimeout(join, patience) : 0;
    if (timer) return;
    const mine = standing();
    const joined = merged(live, mine);
    live = joined.live;
    const isChanged = joined.board !== mine;
    if (isChanged) receive(joined.board);
    sync();
    way.joined({ isChanged, isTold: !live.pending.length });
  }

  const stops = [
    boardChanged.hear(({ by, before, after }) => {
      if (by !== 'undo') return;
      // An undo goes by itself: it takes back nothing that others have changed since.
      send(before);
      send(after, true);
    }),
    boardMarked.hear(() => {
      if (busy()) {
        typingTimer ||= window.setTimeout(() => {
          typingTimer = 0;
          sync();
        }, pause);
        return;
      }
      if (isDue) return;
      isDue = true;
      queueMicrotask(() => {
        isDue = false;
        sync();
      });
    }),
  ];

  return {
    revision: (): number => live.revision,
    /** Sends what the others don't know yet. */
    sync,
    /** Takes in what is new. False if something is missing before it. */
    hear(news: News): boolean {
      const next = heard(live, news);
      if (!next) return false;
      live = next;
      return true;
    },
    /** Shows it as soon as the user's hands are free. */
    join,
    /** Resolves when all that has been sent so far has been answered. */
    delivered: (): Promise<unknown> => Promise.all(flights),
    /** Has all that was done here been handed over? */
    isHandedOver: (): boolean => unsent(live, standing(), '') === live,
    stop(): void {
      isOver = true;
      clearTimeout(timer);
      clearTimeout(typingTimer);
      for (const stop of stops) stop();
    },
  };
}
