// "My widgets": the user's own widgets on this computer, to be put on the board again, and the dialog that adds
// one to them.

import { isolated } from '../../model/isolated.ts';
import { button, cancelButton, openDialog } from '../../page/dialog.ts';
import { hearDrag, make } from '../../page/elements.ts';
import { attempt, call, run } from '../../page/results.ts';
import { toast } from '../../page/toast.ts';
import { groupsOf, moved } from '../library-order.ts';
import type { LibraryWidget } from '../requests.ts';
import { nameLimit, validate } from '../widget.ts';

const dragType = 'application/x-quillfen-library';
const ungrouped = 'Ungrouped';

type Use = (code: LibraryWidget['code'], name: string) => unknown;

/** Lists the library. A chosen widget goes to `use`: onto the board, or in place of another widget's code. */
export function openLibrary(use: Use, replacing = false): void {
  let widgets: readonly LibraryWidget[] = [];
  let saving = false;
  const list = make('div', { className: 'widget-library' }, 'Loading widgets…');
  const status = make('p', { className: 'hint', role: 'status' });
  const say = (text: string): void => void (status.textContent = text);
  const dialog = openDialog(
    { title: 'My widgets', className: 'medium' },
    make(
      'p',
      {},
      replacing
        ? 'Choose a saved widget to load into this widget. Undo restores the previous code.'
        : 'Choose a widget to add to the board. Drag to reorder or move between groups.',
    ),
    list,
    status,
    make('footer', {}, cancelButton('Close')),
  );
  call(board.widgets('library')).then(
    (found) => {
      widgets = found;
      draw();
    },
    (error) => (list.textContent = error.message),
  );

  function draw(): void {
    const groups = groupsOf(widgets);
    list.replaceChildren(...groups.map((group) => section(group, groups)));
  }

  function section(group: string, groups: readonly string[]): HTMLElement {
    const inside = widgets.filter((widget) => widget.group === group);
    const element = make(
      'section',
      {},
      make('h3', { className: 'muted' }, group || ungrouped),
      ...inside.map((widget, i) => row(widget, inside[i - 1], inside[i + 1], groups)),
    );
    if (!inside.length)
      element.append(make('p', { className: 'hint' }, 'Widgets that you save to the library wait here.'));
    takeDrops(element, () => ({ group }));
    return element;
  }

  function row(
    widget: LibraryWidget,
    previous: LibraryWidget | undefined,
    next: LibraryWidget | undefined,
    groups: readonly string[],
  ): HTMLElement {
    const { id, name, group } = widget;
    const place = make('select', {
      ariaLabel: `Group for ${isolated(name)}`,
      onchange: () => save(moved(widgets, id, place.value)),
    });
    place.append(...groups.map((each) => new Option(each || ungrouped, each, false, each === group)));
    const step = (sign: string, where: string, other: LibraryWidget | undefined, after: boolean): HTMLElement =>
      button(sign, () => other && save(moved(widgets, id, group, { id: other.id, after })), {
        ...{ className: 'icon-button small', ariaLabel: `Move ${isolated(name)} ${where}`, disabled: !other },
      });
    const element = make(
      'div',
      { className: 'list-row', id: rowId(id), draggable: true },
      make('span', { className: 'widget-grip', title: `Drag ${isolated(name)}`, ariaHidden: 'true' }, '⠿'),
      make('button', { type: 'button', className: 'bare', onclick: () => choose(widget) }, name),
      place,
      step('↑', 'up', previous, false),
      step('↓', 'down', next, true),
      make('button', { type: 'button', className: 'small bare', onclick: () => remove(id) }, 'Delete'),
    );
    element.addEventListener('dragstart', ({ dataTransfer }) => {
      dataTransfer!.setData(dragType, id);
      dataTransfer!.effectAllowed = 'move';
    });
    element.addEventListener('dragend', clearMarks);
    takeDrops(element, (event) => {
      const { top, height } = element.getBoundingClientRect();
      return { group, beside: { id, after: event.clientY > top + height / 2 } };
    });
    return element;
  }

  /** Widgets can be dropped here; `target` says where that puts them. */
  function takeDrops(
    element: HTMLElement,
    target: (event: DragEvent) => { group: string; beside?: { id: string; after: boolean } },
  ) {
    hearDrag(element, (event) => {
      if (!event.dataTransfer?.types.includes(dragType)) return;
      event.preventDefault();
      event.stopPropagation();
      clearMarks();
      const { beside } = target(event);
      element.dataset['drop'] = !beside ? 'into' : beside.after ? 'after' : 'before';
    });
    element.addEventListener('drop', (event) => {
      event.preventDefault();
      event.stopPropagation();
      clearMarks();
      const { group, beside } = target(event);
      save(moved(widgets, event.dataTransfer!.getData(dragType), group, beside));
    });
  }
  function clearMarks(): void {
    for (const marked of list.querySelectorAll<HTMLElement>('[data-drop]')) delete marked.dataset['drop'];
  }

  async function choose({ code, name }: LibraryWidget): Promise<void> {
    await attempt(say, async () => {
      await use(validate(structuredClone(code)), name);
      dialog.close();
    });
  }
  async function save(next: readonly LibraryWidget[]): Promise<void> {
    if (next === widgets) return;
    await change(async () => {
      await call(
        board.widgets(
          'organizeLibrary',
          next.map(({ id, group }) => ({ id, group })),
        ),
      );
      widgets = next;
      status.textContent = 'Library updated.';
    });
  }
  const remove = (id: string): Promise<void> =>
    change(async () => {
      await call(board.widgets('deleteFromLibrary', id));
      widgets = widgets.filter((widget) => widget.id !== id);
    });

  /** One change at a time. */
  async function change(work: () => Promise<void>): Promise<void> {
    if (saving) return;
    saving = true;
    const keepFocus = focusIn(list);
    list.inert = true;
    await attempt(say, work);
    saving = false;
    list.inert = false;
    draw();
    keepFocus();
  }
}

const rowId = (id: string): string => `library-${id}`;

/** Rows are built anew after each change. Answers how the keyboard's focus finds back to the one it was in. */
function focusIn(list: HTMLElement): () => void {
  const focused = document.activeElement;
  const row = focused?.closest('.list-row');
  if (!row || !list.contains(row)) return () => {};
  const place = [...row.children].indexOf(focused!);
  return () => {
    const again = document.getElementById(row.id)?.children ?? [];
    const choices = [again[place], ...again] as (HTMLButtonElement | undefined)[];
    choices.find((choice) => choice?.matches('button:enabled, select'))?.focus();
  };
}

/** Asks for a name and a group, and saves a widget to the library. */
export const saveToLibrary = run(async (name: string, code: LibraryWidget['code']) => {
  const groups = groupsOf(await call(board.widgets('library')))
    .slice(1)
    .sort();
  const title = make('input', { value: name, maxLength: nameLimit, ariaLabel: 'Widget name' });
  const newGroup = make('input', {
    ...{ maxLength: nameLimit, placeholder: 'New group name', ariaLabel: 'New widget group name', hidden: true },
  });
  const group = make('select', {
    ariaLabel: 'Library group',
    onchange: () => {
      newGroup.hidden = group.selectedOptions[0] !== fresh;
      if (!newGroup.hidden) newGroup.focus();
    },
  });
  const fresh = new Option('New group…');
  group.append(new Option(ungrouped, ''), ...groups.map((each) => new Option(each, each)), fresh);

  const form = make(
    'form',
    {
      onsubmit: run(async (event) => {
        event.preventDefault();
        const chosen = newGroup.hidden ? group.value : newGroup.value;
        await call(board.widgets('saveToLibrary', { name: title.value, group: chosen, code }));
        dialog.close();
        toast('Saved to My widgets on this computer.');
      }),
    },
    make('label', {}, make('span', {}, 'Name'), title),
    make('label', {}, make('span', {}, 'Group'), group),
    newGroup,
    make('footer', {}, cancelButton(), make('button', { className: 'primary' }, 'Save')),
  );
  const dialog = openDialog('Save to My widgets', form);
  title.select();
});
