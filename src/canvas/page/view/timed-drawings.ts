// Drawings on a video show for a stretch of its time. They are drawn anew when others are due.

import { findBegin, followFrames, frameLength, shownFrame } from '../../../media/page/shown-frames.ts';
import { drawingOpacity, type Frame } from '../../../media/time.ts';
import type { Annotation, Item } from '../../../model/scene.ts';
import { openList } from '../../../page/announcement.ts';
import { scene } from '../board/scene.ts';
import { nodes } from './items.ts';

/** The review also shows drawings near their time, faintly. The first answer counts. */
export const strength = openList<(drawing: Annotation, video: Item) => number | undefined>();

export const playerOf = (id: string): HTMLVideoElement | null | undefined => nodes.get(id)?.querySelector('video');

/** What a video shows, or last showed before it was put away to save memory. */
function frameOf({ id, playback }: Item): Frame {
  const player = playerOf(id);
  if (player?.readyState) return shownFrame(player);
  return { begin: playback?.time ?? 0, length: player ? frameLength(player) : 0 };
}

/** How strongly a drawing shows at this moment, from 0 to 1. */
export function strengthNow(drawing: Annotation, parent: Item | undefined): number {
  if (parent?.type !== 'video' || drawing.videoStart === undefined) return 1;
  for (const answer of strength) {
    const value = answer(drawing, parent);
    if (value !== undefined) return value;
  }
  return drawingOpacity(drawing, frameOf(parent));
}

/** Calls `changed` when a video shows other drawings than before. */
export function followVideos(items: HTMLElement, changed: () => void): void {
  const last = new Map<string, string>();
  const timedOn = (id: string): Annotation[] =>
    scene.annotations.filter(({ parent, videoStart }) => parent === id && videoStart !== undefined);
  const compare = (id: string, hasMoved = false): void => {
    const video = scene.items.find((item) => item.id === id);
    if (!video) return;
    const timed = timedOn(id);
    const now = timed.map((drawing) => strengthNow(drawing, video)).join();
    if (timed.length && (hasMoved || now !== last.get(id))) changed();
    last.set(id, now);
  };
  const followed = new WeakSet<HTMLVideoElement>();
  const follow = ({ target: player, type }: Event): void => {
    const id = player instanceof HTMLVideoElement && player.closest<HTMLElement>('.reference')?.dataset['id'];
    if (!id) return;
    compare(id, type !== 'frame');
    if (type === 'loadeddata' && timedOn(id).length) void findBegin(player).then(() => compare(id, true));
    if (followed.has(player)) return;
    followed.add(player);
    followFrames(player);
  };
  // Players' events don't bubble, but pass here on their way down.
  for (const type of ['loadstart', 'loadeddata', 'play', 'pause', 'seeked', 'timeupdate', 'ratechange', 'frame'])
    items.addEventListener(type, follow, true);
}
