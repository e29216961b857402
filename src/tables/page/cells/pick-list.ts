// A small list beside a cell to pick values from: searched while the user types, stored with every pick. One at a time;
// it never changes a table itself.

import { sentence } from '../../../bridge/bridge.ts';
import { isolated } from '../../../model/isolated.ts';
import { button } from '../../../page/dialog.ts';
import { make } from '../../../page/elements.ts';
import { openFloating, placeBeside } from '../../../page/floating.ts';
import { icon } from '../../../page/icons.ts';
import { toast } from '../../../page/toast.ts';
import { folded } from '../../../text/folded.ts';
import { leaveCell } from '../grid/keys.ts';

export type Pick = {
  /** '' stands for no value, in lists of which one is picked. */
  readonly id: string;
  readonly name: string;
  readonly description?: string;
  readonly color?: string;
  /** The address of a picture. */
  readonly avatar?: string;
};

export type PickList = {
  readonly beside: HTMLElement;
  readonly title: string;
  /** Above the list, in place of the title. */
  readonly caption?: string;
  /** Without them, `update` brings them. */
  readonly options?: readonly Pick[];
  /** What is picked now: others may change it, too. */
  selected(): readonly string[];
  readonly isMultiple?: boolean;
  readonly isReadOnly?: boolean;
  /** Gets all picks after each of them. Fails with the reason; with `retained` if the change waits to be sent again. */
  save(ids: readonly string[]): Promise<unknown>;
  /** With it, each record in the list can be opened. */
  open?(id: string): void;
  /** With it, the name in the search field can become a new record. */
  create?(name: string): Promise<unknown>;
};

export type OpenPickList = {
  readonly element: HTMLElement;
  close(): void;
  update(options: readonly Pick[], caption?: string): void;
  showError(text: string): void;
};

const most = 100;

export function openPickList(list: PickList): OpenPickList {
  const { beside, title, isMultiple = false, isReadOnly = false } = list;
  let { options = [] } = list;
  let isFilling = !list.options;
  /** Who picks by name doesn't wait until the records are there, or the last pick has been stored. */
  const waiting: (() => void)[] = [];
  const goOn = (): void => {
    while (waiting.length && !wanted && !isFilling) waiting.shift()!();
  };
  /** While something is being stored: what is picked then. */
  let wanted: readonly string[] | undefined;
  const chosen = (): readonly string[] => wanted ?? list.selected();
  /** As the user sees it. */
  let shown: readonly string[] = [];
  /** Settles when the last pick has been stored, or refused. */
  let stored: Promise<void> = Promise.resolve();
  let isOpen = true;

  const heading = make('h3', { className: 'muted', dir: 'auto' }, list.caption ?? title);
  const chips = make('div', { className: 'pick-chips' });
  const search = make('input', { type: 'search', placeholder: 'Find by name', ariaLabel: `Find ${isolated(title)}` });
  search.autocomplete = 'off';
  const rows = make('div', { className: 'pick-rows', role: 'listbox', ariaLabel: title });
  rows.ariaMultiSelectable = String(isMultiple);
  const status = make('p', { className: 'pick-status', role: 'status' });
  const element = make('div', { className: 'project-pick-list', role: 'dialog', ariaLabel: title });
  const find = make('label', { className: 'project-find' }, icon('search'), search);
  element.append(heading, chips, find, rows, status);

  const matches = (text: string): readonly Pick[] => {
    const wanted = folded(text);
    return options.filter(({ name, description = '' }) => folded(`${name} ${description}`).includes(wanted));
  };
  const draw = (): void => {
    const isStill = !!wanted || isReadOnly;
    shown = chosen();
    chips.replaceChildren(
      ...shown.map((id) => {
        const name = options.find((option) => option.id === id)?.name;
        const remove = (): void => change(chosen().filter((other) => other !== id));
        return button([name ?? 'Unavailable record', icon('close')], remove, {
          ...{ disabled: isStill, ariaLabel: name ? `Remove ${isolated(name)}` : 'Remove unavailable record' },
        });
      }),
    );
    const found = matches(search.value);
    rows.replaceChildren(...found.slice(0, most).map((option) => rowOf(option, isStill)));
    if (!found.length) rows.append(make('p', {}, 'No matching options'));
    if (found.length > most) rows.append(make('p', {}, 'Showing 100 matches. Narrow your search.'));
  };

  const rowOf = (option: Pick, isStill: boolean): HTMLElement => {
    const { id, name, description, color, avatar } = option;
    const isChosen = shown.includes(id);
    const row = make('button', { type: 'button', role: 'option', disabled: isStill, tabIndex: -1, title: name });
    row.ariaSelected = String(isChosen);
    if (avatar) row.append(make('img', { src: avatar, alt: '' }));
    if (color) {
      const swatch = make('i', { className: 'swatch' });
      swatch.style.setProperty('--c', color);
      row.append(swatch);
    }
    row.append(make('span', { className: 'one-line', dir: 'auto' }, name));
    if (description) row.append(make('small', {}, description));
    if (isChosen) row.append(icon('check'));
    row.addEventListener('click', () => pick(option));
    if (!list.open) return row;
    const open = (): unknown => {
      close();
      return list.open!(id);
    };
    const look = { className: 'bare', ariaLabel: `Open record ${isolated(name)}` };
    return make('div', { className: 'pick-row' }, row, button('Open', open, look));
  };

  const settle = (text: string): void => {
    wanted = undefined;
    status.textContent = text;
    goOn();
    if (!isOpen) return;
    draw();
    search.focus({ preventScroll: true });
  };

  /** Whoever leaves the list takes nothing back. */
  const pick = ({ id }: Pick, isLeaving = false): void => {
    const others = chosen().filter((other) => other !== id);
    if (!isMultiple) change(id ? [id] : []);
    else if (isLeaving || !shown.includes(id)) change([...others, id]);
    else change(others);
  };
  const change = (next: readonly string[]): void => {
    if (!wanted && !isReadOnly) stored = store(next);
  };
  const store = async (next: readonly string[]): Promise<void> => {
    wanted = next;
    status.textContent = 'Saving…';
    // The row that was pressed is made anew, and the next letters would be lost.
    search.focus({ preventScroll: true });
    draw();
    try {
      if ((await list.save(next)) === false)
        throw new Error('Change was not saved. Retry after checking the table save status.');
      settle('Saved');
    } catch (error) {
      const isKept = !!(error as { retained?: boolean }).retained;
      const reason = sentence(error) + (isKept ? ' Draft kept. Use Retry save in the table.' : '');
      if (!isOpen) toast(reason, true);
      settle(reason);
    }
  };

  if (list.create) {
    const create = make('button', { type: 'button', className: 'pick-create', disabled: isReadOnly });
    create.append(icon('plus'), 'Create linked record…');
    create.addEventListener('click', async () => {
      const name = search.value.trim();
      if (!name) {
        status.textContent = 'Enter the new record name in search first.';
        search.focus();
        return;
      }
      create.disabled = true;
      search.focus({ preventScroll: true });
      search.select();
      last = 'pick';
      await stored;
      wanted = chosen();
      status.textContent = 'Creating…';
      try {
        await list.create!(name);
        // Whoever goes on picking is left alone.
        if (search.value.trim() === name) close();
        settle('Saved');
      } catch (error) {
        settle(sentence(error));
      }
      create.disabled = false;
    });
    element.append(create);
  }

  /** What the user did last in this list, if anything. */
  let last: 'letter' | 'pick' | undefined;
  const picked = (): void => {
    last = 'pick';
    // What is typed next names another one.
    if (isMultiple) search.select();
  };
  for (const list of [chips, rows]) list.addEventListener('click', picked);
  const pickFirst = (isLeaving = false): void => {
    const text = search.value;
    picked();
    waiting.push(() => {
      const [first] = matches(text);
      if (!first && isLeaving) toast('No matching options', true);
      if (first) pick(first, isLeaving);
    });
    goOn();
  };

  search.addEventListener('input', () => {
    last = 'letter';
    draw();
  });
  element.addEventListener('keydown', (event) => {
    const { key, target } = event;
    if (event.isComposing) return;
    const isInSearch = target === search;
    const options = [...rows.querySelectorAll<HTMLElement>('[role="option"]:enabled')];
    if (key === 'Tab' || (key === 'Enter' && isInSearch && last === 'pick')) {
      // What is typed next is for the next field, never for a button here.
      if (last === 'letter') pickFirst(true);
      close();
      // Beside a button, the browser goes on from there.
      if (!anchor.matches('td')) return;
      leaveCell(event);
    } else if (key === 'Enter' && isInSearch) pickFirst();
    else if (key === 'ArrowDown' || key === 'ArrowUp') {
      const all = [...options, ...element.querySelectorAll<HTMLElement>('.pick-create:enabled')];
      const at = all.indexOf(document.activeElement as HTMLElement);
      const next = key === 'ArrowDown' ? at + 1 : at < 0 ? options.length - 1 : at - 1;
      all.at(next % all.length)?.focus();
    } else if (!isInSearch && (key === 'ArrowRight' || key === 'ArrowLeft')) {
      const { nextElementSibling: next, previousElementSibling: before } = target as Element;
      const beside = key === 'ArrowRight' ? next : before;
      if (list.open && beside instanceof HTMLButtonElement) beside.focus();
    } else return;
    event.preventDefault();
    event.stopPropagation();
  });

  const anchor = beside.closest<HTMLElement>('td') ?? beside;
  element.style.width = `${Math.min(Math.max(260, Math.min(370, anchor.offsetWidth)), innerWidth - 16)}px`;
  const placing = { gap: 3 };
  const follow = ({ target }: Event): void => {
    if (!element.contains(target as Node)) placeBeside(element, anchor, placing);
  };
  addEventListener('scroll', follow, { capture: true, passive: true });
  draw();
  anchor.ariaExpanded = 'true';
  // The focus comes back to the cell, whose keys lead on, not to the button in it.
  anchor.focus({ preventScroll: true });
  const close = openFloating(element, anchor, {
    ...placing,
    closed() {
      isOpen = false;
      anchor.ariaExpanded = null;
      removeEventListener('scroll', follow, { capture: true });
    },
  });
  search.focus({ preventScroll: true });

  return {
    element,
    close,
    update(next, caption) {
      options = next;
      isFilling = false;
      goOn();
      if (caption) heading.textContent = caption;
      draw();
    },
    showError: (text) => void (status.textContent = text),
  };
}
