// The names that are offered while somebody writes "@" and letters. The focus stays in the field; the arrow keys choose.

import { make } from '../../../page/elements.ts';
import { nameBefore, offered } from '../../mentions.ts';

type Person = { readonly id: string; readonly name: string };
/** An input or a textarea, or a rich editor, which has the same members. */
export type MentionField = HTMLElement & {
  value: string;
  readonly selectionStart: number | null;
};

export type MentionSource = {
  /** Of the letters after the "@". */
  readonly longest: number;
  /** Who can be mentioned. A failure closes the list. */
  people(): readonly Person[] | Promise<readonly Person[]>;
  /** Writes the name in the place of [start, end), and tells the field's listeners. */
  write(name: string, start: number, end: number): void;
  chosen(person: Person): void;
  /** Where the list stands. */
  place(list: HTMLElement): void;
  failed?(error: unknown): void;
};

type Open = { readonly field: MentionField; close(): void };
let open: Open | undefined;
/** Late answers to earlier letters count for nothing. */
let latest = 0;
let isWriting = false;

export function closeMentions(): void {
  latest++;
  open?.close();
  open = undefined;
}

/** To be called after each change of the field. */
export async function offerMentions(field: MentionField, source: MentionSource): Promise<void> {
  // The name that is being put in would be offered again.
  if (isWriting) return;
  const end = field.selectionStart ?? 0;
  const query = nameBefore(field.value.slice(0, end), source.longest);
  if (query === undefined) {
    closeMentions();
    return;
  }
  const request = ++latest;
  try {
    const people = await source.people();
    if (request !== latest) return;
    const found = field.isConnected ? offered(people, query) : [];
    closeMentions();
    if (found.length) open = showList(field, source, found, end - query.length - 1, end);
  } catch (error) {
    if (request !== latest) return;
    closeMentions();
    source.failed?.(error);
  }
}

function showList(
  field: MentionField,
  source: MentionSource,
  people: readonly Person[],
  start: number,
  end: number,
): Open {
  let current = 0;
  const rows = people.map((person, at) => {
    const row = make('button', { type: 'button', className: 'vq-menu-row', role: 'option', tabIndex: -1 });
    row.id = `mention-${at}`;
    row.append(make('span', { className: 'vq-menu-label', dir: 'auto' }, person.name));
    // The field keeps the focus.
    row.addEventListener('pointerdown', (event) => event.preventDefault());
    row.addEventListener('mousedown', (event) => event.preventDefault());
    row.addEventListener('click', () => choose(person));
    row.addEventListener('pointermove', () => highlight(at));
    return row;
  });
  const list = make(
    'div',
    { className: 'vq-menu-surface mention-list', role: 'listbox', ariaLabel: 'People', popover: 'manual' },
    ...rows,
  );

  function highlight(at: number): void {
    current = (at + rows.length) % rows.length;
    for (const [i, row] of rows.entries()) row.ariaSelected = String(i === current);
    rows[current]!.scrollIntoView({ block: 'nearest' });
    field.setAttribute('aria-activedescendant', rows[current]!.id);
  }
  function choose(person: Person): void {
    closeMentions();
    isWriting = true;
    try {
      source.write(`@${person.name} `, start, end);
    } finally {
      isWriting = false;
    }
    source.chosen(person);
  }

  const listening = new AbortController();
  const { signal } = listening;
  const keys: Readonly<Record<string, () => void>> = {
    ArrowDown: () => highlight(current + 1),
    ArrowUp: () => highlight(current - 1),
    Enter: () => choose(people[current]!),
    Tab: () => choose(people[current]!),
    Escape: closeMentions,
  };
  // Before the field's own keys, which send, end the writing, or go elsewhere.
  addEventListener(
    'keydown',
    (event) => {
      const act = !event.isComposing && event.target === field ? keys[event.key] : undefined;
      if (!act) return;
      event.preventDefault();
      event.stopImmediatePropagation();
      act();
    },
    { capture: true, signal },
  );
  const isElsewhere = ({ target }: Event): boolean => !list.contains(target as Node) && !field.contains(target as Node);
  addEventListener('pointerdown', (event) => isElsewhere(event) && closeMentions(), { capture: true, signal });
  field.addEventListener('blur', closeMentions, { signal });
  addEventListener('resize', closeMentions, { signal });

  field.ariaExpanded = 'true';
  (field.closest('dialog[open]') ?? document.body).append(list);
  Object.assign(list.style, { inset: 'auto', width: '240px', maxHeight: '278px' });
  list.showPopover();
  source.place(list);
  highlight(0);
  return {
    field,
    close() {
      listening.abort();
      list.remove();
      field.ariaExpanded = null;
      field.removeAttribute('aria-activedescendant');
    },
  };
}
