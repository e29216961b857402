// The small bar that sets a checklist's font, size and colours. There is at most one.

import { type Font, fonts, type Item } from '../../../model/scene.ts';
import { make } from '../../../page/elements.ts';
import { run } from '../../../page/results.ts';
import { fontSize, noteColor, noteInk } from '../../text-style.ts';
import { boardLeaves } from '../board/scene.ts';
import { isCompanion } from '../text/typing.ts';

type Open = { item: Item; element: HTMLElement; bar: HTMLElement };
let open: Open | undefined;

export function closeChecklistFormat(): void {
  open?.bar.remove();
  open = undefined;
  removeEventListener('pointerdown', leave, true);
}

function leave({ target }: Event): void {
  const stays = target instanceof Element && (open?.bar.contains(target) || open?.element.contains(target));
  if (!stays && !isCompanion(target)) closeChecklistFormat();
}

export function checklistFormat(item: Item, element: HTMLElement, edits: { start(): void; commit(): void }): void {
  if (open?.item === item && open.bar.isConnected) return;
  closeChecklistFormat();

  const set = (change: Partial<Item>): void => {
    edits.start();
    Object.assign(item, change);
    edits.commit();
  };
  const font = make('select', {}, ...fonts.map((name) => make('option', {}, name)));
  font.value = item.fontFamily ?? 'Segoe UI';
  font.onchange = run(() => set({ fontFamily: font.value as Font }));
  const size = make('input', { type: 'number', min: '8', max: '96', step: 'any' });
  size.valueAsNumber = fontSize(item);
  size.onchange = run(() => size.value && size.validity.valid && set({ fontSize: size.valueAsNumber }));
  const ink = make('input', { type: 'color', value: item.color ?? noteInk });
  ink.onchange = run(() => set({ color: ink.value }));
  const card = make('input', { type: 'color', value: item.noteColor ?? noteColor });
  card.onchange = run(() => set({ noteColor: card.value }));

  const bar = make('div', { className: 'checklist-format vq-bar', role: 'toolbar', ariaLabel: 'Checklist formatting' });
  const fields = { 'Font family': font, 'Text size': size, 'Text color': ink, 'Note color': card };
  for (const [label, field] of Object.entries(fields)) bar.append(labelled(label, field));
  document.body.append(bar);
  open = { item, element, bar };
  addEventListener('pointerdown', leave, true);
  place(open);
}

/** Colours stand beside their name; font and size speak for themselves. */
function labelled(label: string, field: HTMLInputElement | HTMLSelectElement): HTMLElement {
  field.title = field.ariaLabel = label;
  return field.type === 'color' ? make('label', {}, make('span', {}, label.split(' ')[0]!), field) : field;
}

function place({ element, bar }: Open): void {
  const box = element.getBoundingClientRect();
  const { width, height } = bar.getBoundingClientRect();
  bar.style.left = `${Math.max(8, Math.min(box.left, innerWidth - width - 8))}px`;
  bar.style.top = `${Math.max(50, box.top - height - 12)}px`;
}

boardLeaves.hear(closeChecklistFormat);
