// The videos on the board that can play now. How each stands belongs to its item, so that a board opens as it was left,
// but is never undone.

import { standsAt } from '../../../media/page/shown-frames.ts';
import type { Item, Playback } from '../../../model/scene.ts';
import { beforeComparing, markView } from '../board/edits.ts';

/** A board video. It remembers how loud it was before it was muted. */
export type Player = HTMLVideoElement & { unmutedVolume?: number };

const players = new Map<Player, Item>();

/** Follows a player that is open and seen. The answer ends that, and keeps how it stands. */
export function followPlayer(player: Player, item: Item): () => void {
  players.set(player, item);
  capture(player, item);
  return () => {
    capture(player, item);
    players.delete(player);
  };
}

/** Writes how the players stand into their items. */
function syncPlayback(): void {
  for (const [player, item] of players) capture(player, item);
}

beforeComparing.add(syncPlayback);

/** Answers whether anything has changed. */
function capture(player: Player, item: Item): boolean {
  const { muted, loop, paused, volume, unmutedVolume = 1 } = player;
  const now: Playback = { time: standsAt(player) || 0, muted, loop, paused, volume, unmutedVolume };
  const was = item.playback;
  // The same object while nothing has changed, or each edit would find a change here.
  if (was && Object.entries(now).every(([field, value]) => was[field as keyof Playback] === value)) return false;
  item.playback = now;
  return true;
}

/** A player may stand differently now: if one does, that is saved, but it is no undo step. */
export function playbackChanged(): void {
  let hasChanged = false;
  for (const [player, item] of players) hasChanged = capture(player, item) || hasChanged;
  if (hasChanged) markView();
}
