// A file that the board can't show: its name, and a way to save it.

import { button } from '../../../page/dialog.ts';
import { make } from '../../../page/elements.ts';
import { call } from '../../../page/results.ts';
import type { Kind } from '../view/items.ts';

export const file: Kind = {
  fits: (item) => item.type === 'file',
  madeOf: (item) => item.assetId,
  make(item, element) {
    const name = make('strong', { className: 'one-line' });
    const save = button('Save file…', () => call(board.exportAsset(item.assetId ?? '')), { className: 'small' });
    const draw = (): void => {
      name.textContent = name.title = item.name;
    };
    draw();
    element.append(make('div', { className: 'file-reference-card' }, name, save));
    return { draw };
  },
};
