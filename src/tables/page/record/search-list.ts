// A long list in a dialog, with a field that finds entries by their names.

import { make } from '../../../page/elements.ts';
import { icon } from '../../../page/icons.ts';
import { folded } from '../../../text/folded.ts';

export type Entry = { readonly name: string; readonly element: HTMLElement };

/** The field and the list. */
export function searchList(label: string, entries: readonly Entry[]): HTMLElement[] {
  const search = make('input', { type: 'search', placeholder: label, ariaLabel: label, autocomplete: 'off' });
  const nothing = make('p', {}, 'Nothing found');
  const list = make('div', { className: 'record-list' }, ...entries.map(({ element }) => element), nothing);
  const draw = (): void => {
    const wanted = folded(search.value);
    for (const { name, element } of entries) element.hidden = !folded(name).includes(wanted);
    nothing.hidden = entries.some(({ element }) => !element.hidden);
  };
  search.addEventListener('input', () => {
    // The dialog keeps its size while fewer are found.
    list.style.minHeight ||= `${list.offsetHeight}px`;
    draw();
  });
  draw();
  return [make('label', { className: 'project-find' }, icon('search'), search), list];
}
