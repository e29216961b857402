// What the controls of the text format bar do to their text. While it is being typed in, they work on the
// selection, as part of that one undo step; otherwise on the whole text, each as a step of its own.

import type { StyleKey } from '../../../text/history.ts';
import { pieces, styleValue } from '../../../text/pieces.ts';
import { isRunKey, runKeys } from '../../../text/runs.ts';
import { type BoardText, isNote, presets, type TextRole } from '../../text-style.ts';
import { canEdit } from '../board/access.ts';
import { beginEdit, type Edit, edit } from '../board/edits.ts';
import { boardLeaves } from '../board/scene.ts';
import { itemLocked } from '../board/shown.ts';
import { touched } from '../board/touched.ts';
import { redraw } from '../view/items.ts';
import { typing, unsettled } from './typing.ts';

/** The editor of a text, while it is being typed in. */
export const editorOf = (text: BoardText) => (typing?.record === text ? typing.editor : undefined);

export const mayFormat = (text: BoardText | undefined): text is BoardText => !!text && canEdit() && !itemLocked(text);

/** The text as its parts show it, where they all have the same style instead of the text's own. */
export function asShown<Text extends BoardText>(text: Text): Text {
  const styles = runKeys.map((key) => [key, styleValue(text, 0, text.text?.length ?? 0, key)] as const);
  return { ...text, ...Object.fromEntries(styles.filter(([, value]) => value !== undefined)) };
}

/** Parts keep their own style, unless that leaves nothing to show the new one. */
function styleWhole(text: BoardText, key: StyleKey, value: unknown): void {
  Object.assign(text, { [key]: value });
  const others = text.textRuns?.filter((run) => run.key !== key);
  if (!isRunKey(key) || others?.length === text.textRuns?.length) return;
  if (pieces(text).every(({ look }) => look[key] !== undefined)) text.textRuns = others;
}

export function format(text: BoardText, key: StyleKey, value: unknown): void {
  settleFormat();
  if (!mayFormat(text) || editorOf(text)?._format(key, value)) return;
  edit(() => styleWhole(text, key, value));
}

/** The style, and then each value that belongs to it. */
export function chooseRole(text: BoardText, role: TextRole): void {
  format(text, 'textRole', role);
  format(text, 'fontSize', presets[role].fontSize);
  format(text, 'bold', presets[role].bold);
}

let trying: { text: BoardText; edit: Edit; timer: number } | undefined;

/**
 * For controls that keep the focus and give many values on the way to the one that is meant: each shows at once,
 * and a pause ends the undo step.
 */
export function tryFormat(text: BoardText, key: StyleKey, value: unknown): void {
  if (!mayFormat(text) || editorOf(text)?._format(key, value, true)) return;
  if (trying && trying.text !== text) settleFormat();
  const mine = trying?.edit ?? beginEdit();
  clearTimeout(trying?.timer);
  styleWhole(text, key, value);
  if (isNote(text)) redraw(text);
  else touched.tell({ drawings: [text] });
  trying = { text, edit: mine, timer: window.setTimeout(settleFormat, 300) };
}

/** Commits what is being tried. */
export function settleFormat(): void {
  if (!trying) return;
  const { edit: mine, timer } = trying;
  trying = undefined;
  clearTimeout(timer);
  mine.commit();
}
unsettled.add(settleFormat);
boardLeaves.hear(() => {
  clearTimeout(trying?.timer);
  trying = undefined;
});

/** Puts a text, such as an emoji, where one is typing, or at the end. */
export function insertText(text: BoardText, put: string): void {
  if (!mayFormat(text)) return;
  const editor = editorOf(text);
  if (editor) editor._insert(put);
  else edit(() => (text.text = (text.text ?? '') + put));
}
