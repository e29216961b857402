// A file that the board can't show: its name, and a way to save it.

import { make } from '../../../page/elements.ts';
import { call, run } from '../../../page/results.ts';
import type { Kind } from '../view/items.ts';

export const file: Kind = {
  fits: (item) => item.type === 'file',
  madeOf: (item) => item.assetId,
  make(item, element) {
    const name = make('strong', { className: 'one-line' });
    const save = make('button', { type: 'button', className: 'small' }, 'Save file…');
    save.addEventListener(
      'click',
      run(() => call(board.exportAsset(item.assetId ?? ''))),
    );
    const draw = (): void => {
      name.textContent = name.title = item.name;
    };
    draw();
    element.append(make('div', { className: 'file-reference-card' }, name, save));
    return { draw };
  },
};
