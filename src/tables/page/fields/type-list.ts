// The list from which the type of a field is chosen.

import { button } from '../../../page/dialog.ts';
import { make } from '../../../page/elements.ts';
import { openFloating } from '../../../page/floating.ts';
import { icon } from '../../../page/icons.ts';
import type { TypeEntry } from './field-types.ts';

/**
 * Each keystroke draws the rows anew, while focus and arrow keys move between the search field and
 * the row buttons. A choice closes the list before it calls `choose`, so whatever `choose` does
 * finds the list already closed.
 */
export function openTypeList<Id>(
  beside: HTMLElement,
  entries: readonly TypeEntry<Id>[],
  choose: (id: Id) => void,
): void {
  const search = make('input', { type: 'search', placeholder: 'Find a field type', ariaLabel: 'Find a field type' });
  const rows = make('div', { className: 'field-types' });
  const draw = (): void => {
    const wanted = search.value.toLocaleLowerCase();
    const isIn = (text = ''): boolean => text.toLocaleLowerCase().includes(wanted);
    const named = entries.filter(({ label }) => isIn(label));
    // Matches in the label come before those found by description alone. The check against `named`
    // keeps an entry that matches both ways from showing twice; an empty search matches all
    // labels.
    const found = [...named, ...entries.filter((entry) => !named.includes(entry) && isIn(entry.description))];
    rows.replaceChildren(...found.map(rowOf));
    if (!found.length) rows.append(make('p', {}, 'No matching field types'));
  };
  const rowOf = ({ id, label, description = 'Project field', icon: name }: TypeEntry<Id>): HTMLElement => {
    const take = (): void => {
      close();
      choose(id);
    };
    return button([icon(name), make('span', {}, label), make('small', {}, description)], take);
  };
  const find = make('label', { className: 'project-find' }, icon('search'), search);
  const list = make('div', { className: 'field-type-list', role: 'dialog', ariaLabel: 'Field type' }, find, rows);
  search.addEventListener('input', draw);
  list.addEventListener('keydown', (event) => {
    if (event.isComposing) return;
    const all = [...rows.querySelectorAll('button')];
    // This is -1 while the focus is in the search field, so ArrowDown goes to row 0. From the last
    // of three rows, (2 + 1) % 3 leads back to 0.
    const at = all.indexOf(document.activeElement as HTMLButtonElement);
    if (event.key === 'Enter' && event.target === search) all[0]?.click();
    else if (event.key === 'ArrowDown') all[(at + 1) % all.length]?.focus();
    else if (event.key === 'ArrowUp') (at > 0 ? all[at - 1]! : search).focus();
    else return;
    event.preventDefault();
    event.stopPropagation();
  });
  draw();
  const close = openFloating(list, beside, { gap: 5 });
  search.focus({ preventScroll: true });
}
