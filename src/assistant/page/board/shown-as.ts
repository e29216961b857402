// Which page of a PDF shows and how a film plays is this computer's alone, so no edit of the board sets it.

import { markView } from '../../../canvas/page/board/edits.ts';
import { scene } from '../../../canvas/page/board/scene.ts';
import { nodes, remake } from '../../../canvas/page/view/items.ts';
import { fields } from '../../../model/reading.ts';
import type { Item } from '../../../model/scene.ts';
import type { EditAction } from '../../plan/edit-check.ts';

/** Answers whether the actions say anything of that. */
export function showAs(actions: readonly EditAction[]): boolean {
  let isSaid = false;
  for (const { collection, ids, patch } of actions) {
    const { page, playback } = fields(patch) as Pick<Item, 'page' | 'playback'>;
    if (collection !== 'items' || !(page || playback)) continue;
    isSaid = true;
    for (const item of scene.items.filter(({ id }) => ids.includes(id)))
      if (page) {
        item.page = Math.ceil(page);
        remake(item);
      } else play(item, playback!);
  }
  if (isSaid) markView();
  return isSaid;
}

function play(item: Item, playback: NonNullable<Item['playback']>): void {
  item.playback = { ...item.playback, ...playback };
  const player = nodes.get(item.id)?.querySelector('video');
  if (!player) return;
  const { time = player.currentTime, paused = player.paused, ...rest }: Partial<typeof playback> = playback;
  Object.assign(player, { currentTime: time, ...rest });
  if (paused) player.pause();
  else void player.play().catch(() => {});
}
