// The first press on a large board would take three times as long as those that follow: the browser makes code fast
// only once it has run for a while. So when the board has come to rest, an edit and its undo are rehearsed on a copy.

import { changes, reversal, shared } from '../../../model/changes.ts';
import { idsOf } from '../../../model/ids.ts';
import { moveLayer } from '../../../model/layers.ts';
import { relevel } from '../../levels.ts';
import { now } from './edits.ts';
import { accepted, rules } from './history.ts';
import { boardLoaded, scene } from './scene.ts';

const times = 20;
/** A board with fewer items is quick anyway. */
const many = 300;

export function installRehearsal(): void {
  boardLoaded.hear(() =>
    requestIdleCallback(
      () =>
        void rules().then(
          () => rehearse(times),
          () => {},
        ),
    ),
  );
}

function rehearse(left: number): void {
  const top = scene.layers.filter((layer) => !layer.parentId);
  if (!left || scene.items.length < many || top.length < 2) return;
  const before = now();
  const items = scene.items.map((item, at) => (at % 1000 ? item : { ...item, x: item.x + 1 }));
  const copy = { ...scene, items, layers: [...scene.layers] };
  moveLayer(copy, top[0]!.id, top.at(-1)!.id, 'above');
  const after = shared(copy, before);
  const undone = accepted!(after, reversal(before, after)).board;
  reversal(after, undone);
  changes(after, undone);
  const levels = new Map(scene.items.map(({ id }, at) => [id, at + 1]));
  relevel(idsOf(copy.items), levels);
  requestIdleCallback(() => rehearse(left - 1));
}
