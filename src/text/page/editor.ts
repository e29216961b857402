// Makes an element the editor of one record: what is typed, styled, pasted or undone goes straight into it.
// The browser applies plain typing and deleting, so that input methods work; the record follows, and the
// element is painted anew only when the browser's result looks different from what the record says.

import { latinKey } from '../../chrome/shortcut-table.ts';
import { editText, moveText } from '../edits.ts';
import { type Range, type StyleKey, styleKeys, textHistory } from '../history.ts';
import { putLink } from '../link-edit.ts';
import { normalizeLinks, storableLink } from '../links.ts';
import { lineBreak, listLines } from '../lists.ts';
import { styleValue } from '../pieces.ts';
import {
  changedPart,
  formatRange,
  isRunKey,
  type RunKey,
  type Runs,
  type RunValues,
  type StyledText,
  typeOver,
} from '../runs.ts';
import { type PaintOptions, paintRich, showsRich } from './paint.ts';
import { rangeOffsets, restoreSelection, selectionOffsets, showCaret } from './selection.ts';

export type EditorOptions = PaintOptions & {
  /** Enter without Shift, for drafts that are sent. */
  onSubmit?(): void;
};

/**
 * The element as an editor. It sends "rich-selection" when its selection or styles change, and "input" after
 * every change, typed or not.
 */
export type RichEditor = HTMLElement & {
  /** Writing it is one undo step. */
  value: string;
  readonly selectionStart: number;
  readonly selectionEnd: number;
  /** The style at the selection; nothing when its parts differ. */
  _styleValue(key: StyleKey): unknown;
  /** False for a key that is no style. With `keepControl`, the focus stays where it is. */
  _format(key: string, value: unknown, keepControl?: boolean): boolean;
  _link(start: number, end: number, label: string, url: string): void;
  _insert(text: string): void;
  /** False when no lines are selected. */
  _list(numbered: boolean): boolean;
  _richCleanup(): void;
};

const toggles: Readonly<Record<string, RunKey>> = {
  formatBold: 'bold',
  formatItalic: 'italic',
  formatUnderline: 'underline',
  formatStrikeThrough: 'strike',
};
const toggleKeys: Readonly<Record<string, RunKey>> = { b: 'bold', i: 'italic', u: 'underline' };

export function richEditor(node: HTMLElement, record: StyledText, options: EditorOptions = {}): RichEditor {
  (node as Partial<RichEditor>)._richCleanup?.();
  node.contentEditable = 'true';
  node.role = 'textbox';
  node.ariaMultiLine = 'true';
  paintRich(node, record, options);

  const history = textHistory(record);
  /** The last known selection, for controls that have taken the focus. */
  let last: Range | null = null;
  /** Chosen at a caret, for what is typed next. */
  const caretStyles = new Map<RunKey, RunValues[RunKey]>();
  let composing = false;
  const listening = new AbortController();

  const text = (): string => record.text ?? '';
  const selection = (): Range | null => selectionOffsets(node) ?? last;
  const selectionOrEnd = (): Range => selection() ?? { start: text().length, end: text().length };
  const remember = (): void => history.remember(selection());

  function notify(): void {
    history.keep();
    node.dispatchEvent(new CustomEvent('rich-selection', { bubbles: true }));
  }

  /** Tells everyone of a change that the browser didn't make; `follow` hears it too, and notifies. */
  const announce = (): unknown => node.dispatchEvent(new InputEvent('input', { bubbles: true }));

  function write(next: string, runs: Runs): void {
    record.text = next;
    if (runs.length || record.textRuns) record.textRuns = runs;
  }

  /** Paints the record and selects a stretch of it, which moves along when Markdown links become labels. */
  function repaint(select: Range | null, focus = true): void {
    const moved = options.markdown ? (offset: number) => offset : normalizeLinks(record);
    paintRich(node, record, options);
    if (select) last = { start: moved(select.start), end: moved(select.end) };
    if (!focus) return;
    node.focus({ preventScroll: true });
    // Painting has moved the document's own selection to the start.
    restoreSelection(node, last?.start ?? text().length, last?.end);
    showCaret(node);
  }

  function replace({ start, end }: Range, put: string, focus = true): void {
    put = put.replace(/\r\n?/g, '\n');
    remember();
    const runs = typeOver(record.textRuns, { start, end, length: put.length });
    write(text().slice(0, start) + put + text().slice(end), runs);
    const caret = start + put.length;
    repaint({ start: caret, end: caret }, focus);
    announce();
  }

  /** A stretch that is being dragged. Whether it moves within this text is known once it has been dropped. */
  let dragged: Range | null = null;

  function drag(from: Range | null): void {
    dragged = from;
    setTimeout(() => {
      if (dragged) replace(dragged, '', false);
      dragged = null;
    });
  }

  function dropDragged(from: Range, to: number): void {
    dragged = null;
    if (to >= from.start && to <= from.end) return;
    remember();
    const moved = moveText(text(), record.textRuns, from, to);
    write(moved.text, moved.runs);
    repaint({ start: moved.start, end: moved.start + from.end - from.start });
    announce();
  }

  /** The browser has changed what the element shows: so does the record. */
  function follow(): void {
    const before = text();
    const after = node.textContent;
    const now = selectionOffsets(node);
    if (now) last = now;
    if (after !== before) {
      const part = changedPart(before, after, now?.end);
      let runs = typeOver(record.textRuns, part);
      for (const [key, value] of caretStyles)
        runs = formatRange(runs, part.start, part.start + part.length, key, value);
      write(after, runs);
    }
    settle();
    notify();
  }

  /** An input method would lose its half-written word. */
  function settle(): void {
    if (!composing && !showsRich(node, record)) repaint(last, document.activeElement === node);
  }

  function travel(direction: 'undo' | 'redo'): void {
    const state = history.travel(direction, selection());
    if (!state) return;
    caretStyles.clear();
    const end = text().length;
    repaint(state.range ?? { start: end, end });
    announce();
  }

  function breakLine(plain: boolean): void {
    const { start, end } = selectionOrEnd();
    const edit = plain ? { start, end, text: '\n' } : lineBreak(text(), start, end);
    replace(edit, edit.text);
  }

  const editor: Omit<RichEditor, keyof HTMLElement> = {
    get value() {
      return node.textContent;
    },
    set value(next: string) {
      const part = changedPart(text(), next);
      if (next !== text()) replace(part, next.slice(part.start, part.start + part.length));
    },
    get selectionStart() {
      return selection()?.start ?? 0;
    },
    get selectionEnd() {
      return selection()?.end ?? 0;
    },
    _styleValue(key) {
      const at = selection();
      if (at?.start === at?.end && caretStyles.has(key as RunKey)) return caretStyles.get(key as RunKey);
      return at ? styleValue(record, at.start, at.end, key) : record[key as keyof StyledText];
    },
    _format(key, value, keepControl = false) {
      if (!(styleKeys as readonly string[]).includes(key)) return false;
      const at = selection();
      if (isRunKey(key) && (!at || at.start === at.end)) caretStyles.set(key, value as RunValues[RunKey]);
      else {
        remember();
        if (isRunKey(key))
          write(text(), formatRange(record.textRuns, at!.start, at!.end, key, value as RunValues[RunKey]));
        else Object.assign(record, { [key]: value });
      }
      repaint(at, !keepControl);
      notify();
      return true;
    },
    _link(start, end, label, url) {
      if (!storableLink(url)) return;
      remember();
      putLink(record, { start, end }, label, url);
      repaint({ start, end: start + label.length });
      announce();
    },
    _insert(put) {
      replace(selectionOrEnd(), put);
    },
    _list(numbered) {
      const at = selection();
      if (!at || at.start === at.end) return false;
      remember();
      const { from, to, edits } = listLines(text(), at.start, at.end, numbered);
      const length = text().length;
      const edited = editText(text(), record.textRuns, edits);
      write(edited.text, edited.runs);
      repaint({ start: from, end: to + text().length - length });
      announce();
      return true;
    },
    _richCleanup() {
      history.keep();
      listening.abort();
    },
  };
  // The members stay after the clean-up: whoever ends the editing still asks for its value.
  for (const [name, member] of Object.entries(Object.getOwnPropertyDescriptors(editor)))
    Object.defineProperty(node, name, { ...member, configurable: true });
  const rich = node as RichEditor;

  const hear = <Name extends keyof HTMLElementEventMap>(name: Name, act: (event: HTMLElementEventMap[Name]) => void) =>
    node.addEventListener(name, act, { signal: listening.signal });

  function followSelection(): void {
    const now = selectionOffsets(node);
    if (!now || (now.start === last?.start && now.end === last.end)) return;
    if (!composing) caretStyles.clear();
    last = now;
    notify();
  }
  document.addEventListener('selectionchange', followSelection, { signal: listening.signal });
  // What takes the focus may take the selection as well before that event comes.
  hear('blur', followSelection);

  hear('beforeinput', (event) => {
    const { inputType, data, dataTransfer } = event;
    const toggle = toggles[inputType];
    const ranges = event.getTargetRanges();
    const target = ranges[0] ? rangeOffsets(node, ranges[0]) : null;
    // One word of an input method is one step, remembered at its start.
    if (composing) return;
    // Its own event may still be on the way.
    followSelection();
    if (toggle) rich._format(toggle, !rich._styleValue(toggle));
    else if (inputType === 'insertParagraph' || inputType === 'insertLineBreak') replace(selectionOrEnd(), '\n');
    else if (inputType === 'historyUndo') travel('undo');
    else if (inputType === 'historyRedo') travel('redo');
    else if (inputType === 'deleteByDrag') drag(target);
    else if (inputType === 'insertFromDrop' && dragged && target) dropDragged(dragged, target.start);
    else if (inputType.startsWith('insert') && (dataTransfer || data?.includes('\n')))
      // Dropped, corrected or dictated: the browser would bring foreign markup, or lose the line breaks.
      replace(target ?? selectionOrEnd(), data ?? dataTransfer!.getData('text/plain'));
    else {
      remember();
      return;
    }
    event.preventDefault();
  });
  hear('input', follow);
  hear('compositionstart', () => {
    remember();
    composing = true;
  });
  hear('compositionend', () => {
    composing = false;
    // The browser isn't done with the word yet, and another may follow at once.
    setTimeout(() => !listening.signal.aborted && settle());
  });

  hear('paste', (event) => {
    if (event.defaultPrevented) return;
    event.preventDefault();
    // The board would take it for its own: the pasted-over text may have left the page by then.
    event.stopPropagation();
    const pasted = event.clipboardData?.getData('text/plain');
    if (pasted) replace(selectionOrEnd(), pasted);
  });

  hear('keydown', (event) => {
    if (event.isComposing) return;
    const { shiftKey, altKey } = event;
    const command = event.ctrlKey || event.metaKey;
    const key = latinKey(event).toLowerCase();
    const chord = command && !altKey;
    const toggle = chord && !shiftKey ? toggleKeys[key] : undefined;
    if (toggle) rich._format(toggle, !rich._styleValue(toggle));
    else if (chord && (key === 'z' || key === 'y')) travel(key === 'y' || shiftKey ? 'redo' : 'undo');
    else if (key === 'enter' && !shiftKey && options.onSubmit) options.onSubmit();
    // Where Enter sends, Shift+Enter is the way to the next item of a list.
    else if (key === 'enter' && !command) breakLine(shiftKey && !options.onSubmit);
    else return;
    event.preventDefault();
    event.stopPropagation();
  });
  return rich;
}
