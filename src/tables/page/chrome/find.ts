// Finds records by any of their texts, while the user types.

import { isolated } from '../../../model/isolated.ts';
import { make } from '../../../page/elements.ts';
import { icon } from '../../../page/icons.ts';
import { selectPlace } from '../state/selection.ts';
import { table } from '../state/tables.ts';
import { updateView, view } from '../state/view.ts';
import type { Block } from './block.ts';

/**
 * Takes what is typed into the view's query once the user has paused for this many milliseconds,
 * or at once on `change`. In the other direction, `draw` brings the view's query back into the
 * field.
 */
const patience = 150;

export function findField(): Block {
  const field = make('input', { type: 'search', ariaLabel: 'Find in table', autocomplete: 'off' });
  let timer = 0;
  const find = (): void => {
    clearTimeout(timer);
    // `change` often comes after the timer has already searched for the same text.
    if (field.value !== view.query) updateView({ query: field.value });
  };
  field.addEventListener('input', () => {
    clearTimeout(timer);
    timer = window.setTimeout(find, patience);
  });
  field.addEventListener('change', find);
  // Down leads to the first record that was found.
  field.addEventListener('keydown', (event) => {
    if (event.key !== 'ArrowDown' || event.isComposing) return;
    event.preventDefault();
    // Leaving the field fires `change` for edited text, so a search still waiting runs before a
    // record is selected.
    field.blur();
    selectPlace({ y: 0, x: 0 });
  });
  return {
    element: make('label', { className: 'project-find' }, icon('search'), field),
    draw() {
      field.placeholder = `Find in ${isolated(table().name)}`;
      // While he types, the query lags behind the field, and writing it back would remove the
      // newest letters.
      if (field !== document.activeElement) field.value = view.query;
    },
  };
}
