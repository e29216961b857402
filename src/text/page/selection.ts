// The selection within a text element, in offsets of its text.

import type { Range } from '../history.ts';
import { caretAfter } from '../runs.ts';

/** Nothing when the selection isn't wholly inside the element. */
export function selectionOffsets(node: HTMLElement): Range | null {
  const selection = getSelection();
  const range = selection?.rangeCount ? selection.getRangeAt(0) : null;
  return range && rangeOffsets(node, range);
}

export function rangeOffsets(node: HTMLElement, range: AbstractRange): Range | null {
  if (!node.contains(range.startContainer) || !node.contains(range.endContainer)) return null;
  return {
    start: lengthUpTo(node, range.startContainer, range.startOffset),
    end: lengthUpTo(node, range.endContainer, range.endOffset),
  };
}

function lengthUpTo(node: HTMLElement, container: Node, offset: number): number {
  const range = document.createRange();
  range.setStart(node, 0);
  range.setEnd(container, offset);
  return range.toString().length;
}

export function restoreSelection(node: HTMLElement, start: number, end = start): void {
  const range = document.createRange();
  const texts = document.createTreeWalker(node, NodeFilter.SHOW_TEXT);
  let before = 0;
  let started = false;
  for (let text = texts.nextNode() as Text | null; text; text = texts.nextNode() as Text | null) {
    const upTo = before + text.length;
    if (!started && upTo >= start) {
      range.setStart(text, start - before);
      started = true;
    }
    if (started && upTo >= end) {
      range.setEnd(text, end - before);
      select(range);
      return;
    }
    before = upTo;
  }
  if (started) range.setEnd(node, node.childNodes.length);
  else {
    range.selectNodeContents(node);
    // An empty text holds only a line break, and behind that an input method would write its word anew each time.
    range.collapse(!before);
  }
  select(range);
}

/** Puts another text into a field in which somebody may be writing. */
export function fillField(field: HTMLTextAreaElement, text: string): void {
  const { value, selectionStart, selectionEnd } = field;
  if (value === text) return;
  field.value = text;
  field.setSelectionRange(caretAfter(value, text, selectionStart), caretAfter(value, text, selectionEnd));
}

/** Puts the caret where the pointer is, if that is in the element, else at the end. */
export function placeCaret(node: HTMLElement, pointer?: { clientX: number; clientY: number }): void {
  const at = pointer && document.caretPositionFromPoint(pointer.clientX, pointer.clientY);
  const offset =
    at && node.contains(at.offsetNode) ? lengthUpTo(node, at.offsetNode, at.offset) : node.textContent.length;
  restoreSelection(node, offset);
}

function select(range: globalThis.Range): void {
  const selection = getSelection();
  selection?.removeAllRanges();
  selection?.addRange(range);
}

/** Where the caret is seen, if it is in the element. */
export function caretBox(node: HTMLElement): DOMRect | undefined {
  const selection = getSelection();
  const at = selection?.focusNode;
  if (!at || !node.contains(at)) return undefined;
  const caret = document.createRange();
  caret.setStart(at, selection.focusOffset);
  // On an empty line only its line break has a place, and on the last one the tail that holds the caret.
  if (!caret.getClientRects().length && at instanceof Text && selection.focusOffset < at.length)
    caret.setEnd(at, selection.focusOffset + 1);
  const [box] = caret.getClientRects();
  if (box) return box;
  caret.setEnd(node, node.childNodes.length);
  return caret.toString() || !(node.lastChild instanceof HTMLBRElement)
    ? undefined
    : node.lastChild.getBoundingClientRect();
}

/** Scrolls the element, and nothing around it, until the caret shows. */
export function showCaret(node: HTMLElement): void {
  const at = node.scrollHeight > node.clientHeight ? caretBox(node) : undefined;
  if (!at) return;
  const box = node.getBoundingClientRect();
  // The board may be zoomed; scrolling counts in the element's own pixels.
  const zoom = box.height / node.offsetHeight || 1;
  if (at.bottom > box.bottom) node.scrollTop += (at.bottom - box.bottom) / zoom + 4;
  else if (at.top < box.top) node.scrollTop -= (box.top - at.top) / zoom + 4;
}
