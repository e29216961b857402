// What an edit costs the host of a board, on which everybody waits: four people type by turns.

import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { boardL } from '../../../tests/board-l.ts';
import { median, report } from '../../../tests/measure.ts';
import { exactly, shared } from '../../model/changes.ts';
import { Store } from './store.ts';

const folder = mkdtempSync(join(tmpdir(), 'quillfen-'));
const full = boardL();
// The share is that of the drawings alone. All notes are there in each round, so the size of the
// board grows while the edited items stay the same.
for (const share of [0.02, 0.25, 1]) {
  const store = new Store(join(folder, String(share)));
  const owner = store.authenticate(store.create('Chairs', 'Mara').token);
  const people = [1, 2, 3, 4].map((at) =>
    store.authenticate(store.redeem(store.invite(owner, 'editor'), `${at}`).token),
  );
  const items = full.items.filter(({ type }) => type === 'note');
  // Layers on which no note lies are dropped along with the other items.
  const layers = new Set(items.map(({ layerId }) => layerId));
  const board = shared({
    ...{ ...full, items, layers: full.layers.filter(({ id }) => layers.has(id)) },
    annotations: full.annotations.slice(0, full.annotations.length * share),
  });
  // Puts the whole board there as one edit by the owner, before anything is measured.
  store.edit(owner, exactly(store.board(owner).scene, board));
  let typed = 0;
  const edit = (): void => {
    // Counts from 0 to 3 and round again, so each person types into a note of his own. The growing
    // number makes every text a new one.
    const at = typed++ % people.length;
    const text = `Words of ${at}, ${typed}`;
    store.edit(people[at]!, [{ collection: 'items', id: items[at]!.id, set: { text } }]);
  };
  // These rounds run before the measurement and aren't part of it.
  for (let round = 0; round < 20; round++) edit();
  const size = (JSON.stringify(board).length / 1e6).toFixed(1);
  report(`An edit on a hosted board of ${size} MB`, median(edit, undefined, 301), 5, ' ms');
  store.close();
}
rmSync(folder, { recursive: true });
