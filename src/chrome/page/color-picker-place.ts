// Where the colour picker stands: beside what opened it, then where the user dragged it, and always clear of
// the title bar, the tool rail, the chat and, where there is room, the bars at the lower edge.

import { clamp } from '../../model/clamp.ts';
import { bottomBars, clearance } from '../../page/toast.ts';

const gap = 8;

export type Place = { moveTo(left: number, top: number): void; stop(): void };

/** Places the picker now and whenever something around it changes, until stopped. */
export function keepPlaced(picker: HTMLElement, anchor: HTMLElement, close: () => void): Place {
  const beside = anchor.getBoundingClientRect();
  /** Where it is wanted; it returns there when the room does. */
  let wanted = { left: beside.left, top: beside.bottom + gap };

  function place(): void {
    // The table panel covers the board: what the picker colours there can't be seen.
    if (
      document.body.classList.contains('project-table-open') &&
      !anchor.closest('dialog[open], .project-table-panel')
    ) {
      close();
      return;
    }
    const [rail, title, chat] = surroundings();
    const free = {
      left: Math.max(gap, (rail?.getBoundingClientRect().right ?? 0) + gap),
      top: Math.max(gap, isVisible(title) ? title.getBoundingClientRect().bottom + gap : 0),
      right: (isVisible(chat) ? chat.getBoundingClientRect().left : innerWidth) - gap,
    };
    picker.style.maxWidth = `${Math.max(100, free.right - free.left)}px`;
    picker.style.maxHeight = `${Math.max(80, innerHeight - free.top - gap)}px`;
    const { offsetWidth: width, offsetHeight: height } = picker;
    const left = clamp(wanted.left, free.left, free.right - width);
    const clear = innerHeight - height - clearance({ left, right: left + width }, gap, gap);
    picker.style.left = `${left}px`;
    picker.style.top = `${clamp(wanted.top, free.top, clear < free.top ? innerHeight - height - gap : clear)}px`;
  }

  const sizes = new ResizeObserver(place);
  const marks = new MutationObserver(place);
  addEventListener('resize', place);
  marks.observe(document.body, { attributeFilter: ['class'] });
  // A bar moves with what holds it.
  const bars = [...bottomBars].flatMap((bar) => [bar(), bar()?.parentElement]);
  for (const element of [picker, ...surroundings(), ...bars]) {
    if (!element || element === document.body) continue;
    sizes.observe(element);
    if (element !== picker) marks.observe(element, { attributeFilter: ['class', 'style', 'hidden'] });
  }
  place();

  return {
    moveTo(left, top) {
      wanted = { left, top };
      place();
    },
    stop() {
      removeEventListener('resize', place);
      sizes.disconnect();
      marks.disconnect();
    },
  };
}

const surroundings = () => ['toolbox', 'titlebar', 'board-chat'].map((id) => document.getElementById(id));

function isVisible(element: HTMLElement | null | undefined): element is HTMLElement {
  if (!element?.checkVisibility({ visibilityProperty: true })) return false;
  const { width, height, left, right } = element.getBoundingClientRect();
  return width > 0 && height > 0 && right > 0 && left < innerWidth;
}
