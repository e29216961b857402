// The conditions in effect, each with its way out.

import { button } from '../../../page/dialog.ts';
import { make } from '../../../page/elements.ts';
import { icon } from '../../../page/icons.ts';
import { conditionText } from '../../views/filter-conditions.ts';
import type { Block } from '../chrome/block.ts';
import { state, table } from '../state/tables.ts';
import { updateView, view } from '../state/view.ts';
import { writtenCondition } from './filter-editor.ts';

/**
 * Shows the view's filters as buttons, each of which removes its own filter. A draw first puts the
 * filters into words, and replaces the buttons only if these words differ from the last ones.
 * Without any text to show, the whole group is hidden.
 */
export function filterChips(): Block {
  const element = make('div', { className: 'project-filter-chips', role: 'group', ariaLabel: 'Active filters' });
  let drawn = '';
  return {
    element,
    draw() {
      const { filters = [] } = view;
      // Filters without a text keep their place in this list, so that a position in it is also the
      // position in the view's filters.
      const texts = filters.map((filter) => {
        const text = conditionText(table(), filter, state!.members);
        const column = table().columns.find(({ id }) => id === filter.column);
        return text && column && !filter.values && text.value
          ? { ...text, value: writtenCondition(filter, column) }
          : text;
      });
      element.hidden = !texts.some(Boolean);
      const next = JSON.stringify(texts);
      if (next === drawn) return;
      drawn = next;
      const chips = texts.flatMap((text, at) => {
        if (!text) return [];
        // The filters are read at the click, because the buttons can outlive a draw. `toSpliced`
        // makes a new list and leaves the view's own unchanged.
        const remove = (): void => updateView({ filters: (view.filters ?? []).toSpliced(at, 1) });
        const words = [make('b', {}, text.field), ' ', make('span', {}, text.operator), ' ', text.value];
        return [button([...words, icon('close')], remove, { title: `Remove filter ${text.field}` })];
      });
      element.replaceChildren(...chips);
    },
  };
}
