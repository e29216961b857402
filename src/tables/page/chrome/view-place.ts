// The view that is shown, and the tabs to change to another.

import { button } from '../../../page/dialog.ts';
import { make } from '../../../page/elements.ts';
import { icon } from '../../../page/icons.ts';
import { toast } from '../../../page/toast.ts';
import { table } from '../state/tables.ts';
import { updateView, view } from '../state/view.ts';
import { savedViewTabs } from '../views/saved-views.ts';
import { type ViewKind, viewKinds } from '../views/views.ts';
import type { TableView } from './block.ts';

export function viewPlace() {
  const element = make('div', { className: 'project-view' });
  // The one view in place, with the kind and the table it was made for. Undefined before the first
  // draw and after stop.
  let current: { readonly kind: ViewKind; readonly of: string; readonly view: TableView } | undefined;

  const tab = (kind: ViewKind): HTMLButtonElement => {
    const open = (): void => {
      // A kind may give a reason why it can't be shown now; the view then stays as it was, and the
      // reason is told.
      const refusal = kind.refusal?.();
      if (refusal) toast(refusal);
      else updateView({ view: kind.id });
    };
    return button([icon(kind.icon), kind.label], open, { role: 'tab' });
  };
  const buttons = viewKinds.map(tab);
  const layouts = make('div', { className: 'project-layouts', role: 'tablist', ariaLabel: 'Layouts' }, ...buttons);
  const saved = savedViewTabs();

  // Does nothing when no view is there, so it may be called at any time and more than once. The
  // next draw makes a new view.
  const stop = (): void => {
    current?.view.stop?.();
    current?.view.element.remove();
    current = undefined;
  };
  return {
    element,
    tabs: make('div', { className: 'project-view-tabs' }, layouts, saved.element),
    stop,
    shown: (): TableView | undefined => current?.view,
    draw(): void {
      // An id that no kind has falls back to the first kind.
      const kind = viewKinds.find(({ id }) => id === view.view) ?? viewKinds[0]!;
      const { id } = table();
      // A view belongs to one kind and one table: a change of either ends it and makes another, so
      // nothing it holds is carried from table to table. Otherwise the same view is only drawn
      // again.
      if (current?.kind !== kind || current.of !== id) {
        stop();
        current = { kind, of: id, view: kind.make() };
        element.append(current.view.element);
        // Buttons were made from the kinds in order, so the same index means the same kind.
        for (const [at, button] of buttons.entries()) button.ariaSelected = String(viewKinds[at] === kind);
      }
      saved.draw();
      current.view.draw();
    },
  };
}
