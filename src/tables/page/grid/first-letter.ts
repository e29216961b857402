// Input methods write only where the focus is in a text. So a selected cell is one as long as it has the focus, though
// nothing is written in it: what was composed there goes into the field that opens once it is accepted.

import { isBlank } from '../../../canvas/page/view/targets.ts';

/** After accepting a word, an input method may go on with the next one at once. Not while it does. */
const pause = 50;

/**
 * `takesText` says whether letters would open a field in this cell, and `edit` opens it. Answers whether a key goes to the
 * input method.
 */
export function composeInCells(
  grid: HTMLElement,
  takesText: (cell: HTMLElement) => boolean,
  edit: () => void,
): (event: KeyboardEvent) => boolean {
  let before: string | undefined;
  let composed = '';
  let timer = 0;

  /** What shows the cell's text. The cell itself holds buttons, too. */
  const textOf = (cell: HTMLElement): HTMLElement =>
    cell.querySelector<HTMLElement>(':scope > :is(.project-name, .project-long)') ?? cell;

  const write = (): void => {
    clearTimeout(timer);
    const text = composed;
    composed = '';
    if (!text) return;
    edit();
    const field = document.activeElement;
    if (!(field instanceof HTMLInputElement || field instanceof HTMLTextAreaElement)) return;
    field.setRangeText(text, field.selectionStart!, field.selectionEnd!, 'end');
    field.dispatchEvent(new Event('input', { bubbles: true }));
  };

  grid.addEventListener('focusin', ({ target }) => {
    const cell = target as HTMLElement;
    if (!cell.matches('td[data-col]') || !takesText(cell)) return;
    cell.classList.add('blank');
    cell.spellcheck = false;
    cell.contentEditable = 'plaintext-only';
    const text = textOf(cell);
    getSelection()?.collapse(text, text.childNodes.length);
  });
  grid.addEventListener('focusout', ({ target }) => {
    const cell = target as HTMLElement;
    if (!cell.matches('td.blank')) return;
    cell.classList.remove('blank');
    cell.removeAttribute('contenteditable');
  });
  grid.addEventListener('compositionstart', ({ target }) => {
    if (!isBlank(target)) return;
    clearTimeout(timer);
    const cell = target as HTMLElement;
    before ??= textOf(cell).textContent;
    cell.classList.add('project-cell-editing');
  });
  grid.addEventListener('compositionend', ({ target, data }) => {
    if (!isBlank(target) || before === undefined) return;
    const cell = target as HTMLElement;
    textOf(cell).textContent = before;
    before = undefined;
    cell.classList.remove('project-cell-editing');
    composed += data;
    timer = window.setTimeout(write, pause);
  });
  grid.addEventListener('beforeinput', (event) => {
    if (!isBlank(event.target) || event.isComposing) return;
    event.preventDefault();
    // Some methods accept each letter by itself.
    composed += event.data ?? '';
    write();
  });

  return (event) => {
    // Its letters all come as this one key.
    if (event.keyCode === 229) return isBlank(event.target);
    if (!composed) return false;
    write();
    const isForField = ['Enter', 'Tab', 'Escape'].includes(event.key);
    if (!isForField) return true;
    event.preventDefault();
    document.activeElement?.dispatchEvent(new KeyboardEvent('keydown', event));
    return true;
  };
}
