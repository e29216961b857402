// The board's keys. What has a chord in the user's own table presses the button of that name; a few more keys are
// fixed. Fields, notes and dialogs keep their keys.

import { defaultChord, shortcutAction } from '../../../chrome/page/shortcuts.ts';
import { type ActionId, chord, type KeyPress } from '../../../chrome/shortcut-table.ts';
import { findBesideBoard } from '../../../page/elements.ts';
import { closeNewest } from '../../../page/escape.ts';
import { handOn } from '../../../page/keyboard.ts';
import { run } from '../../../page/results.ts';
import { isViewer, viewOnly } from '../board/access.ts';
import { press } from '../board/command-table.ts';
import { setSelection } from '../board/selection.ts';
import { assetFocus } from '../board/shown.ts';
import { holdSpace, setTool, type Tool, tool } from '../board/tool.ts';
import { selectAll } from '../commands/select-all.ts';
import { reorder } from '../commands/stacking.ts';
import { cancelInteraction, settleInteraction } from '../gestures/gesture.ts';
import { modes } from '../gestures/order.ts';
import { isFirstLetter } from '../kinds/first-letter.ts';
import { leaveAssetFocus } from '../view/focus.ts';
import { nodes } from '../view/items.ts';
import { editable, isBlank } from '../view/targets.ts';
import { isCovered, viewportElement } from '../view/world.ts';
import { menusClose } from './menu-entries.ts';

const tools: Partial<Record<ActionId, Tool>> = {
  select: 'select',
  brush: 'pen',
  arrow: 'arrow',
  box: 'box',
  text: 'text',
  eraser: 'eraser',
};

const fixed: Readonly<Record<string, () => void>> = {
  'Ctrl+Y': () => press('redo'),
  'Ctrl+A': selectAll,
  'Ctrl+0': () => press('fit'),
  Backspace: () => press('delete'),
  '[': () => step(-1),
  ']': () => step(1),
  ArrowLeft: () => turnPage('Previous page'),
  ArrowRight: () => turnPage('Next page'),
  Escape: backToBoard,
};

/** Held down, all others would go on and off, or copy without end. */
const repeating = /^(undo|redo|zoom-in|zoom-out|\[|\]|Arrow.*)$/;

/** The board's file is that of its tables, too. */
export const ofFile: ReadonlySet<string | undefined> = new Set(['new', 'open', 'save', 'save-as']);

/** The browser closes these itself. */
const above = 'dialog[open], [popover="auto"]:popover-open';

const mouseControls =
  ':is(#toolbox, #titlebar, #review) :is(button, summary, select, [type=checkbox]), .drawing-settings input';

export function installKeys(): void {
  document.addEventListener('keydown', boardKeydown);
  addEventListener('keyup', ({ code }) => {
    if (code === 'Space') hold(false);
  });
  addEventListener('blur', () => hold(false));
  // What was used with the mouse must not keep the keys: Space would press the tool's button again, and not pan once
  // the brush has another size.
  handOn(mouseControls, () => {
    if (isCovered()) (document.activeElement as HTMLElement).blur();
    else viewportElement().focus({ preventScroll: true });
  });
}

function boardKeydown(event: KeyboardEvent): void {
  if (event.defaultPrevented || event.isComposing) return;
  if (event.key === 'Escape' && cancelInteraction()) {
    event.preventDefault();
    return;
  }
  const isBelow = event.key === 'Escape' && !findBesideBoard(above);
  if (isBelow && closeNewest()) {
    event.preventDefault();
    return;
  }
  for (const mode of modes) if (mode.key?.(event)) return;
  if (findBesideBoard(above) || isForField(event)) return;
  const { target, key } = event;
  const onBoard = target === document.body || target === viewportElement() || isBlank(target);
  if (onBoard && isFirstLetter(event)) return;
  // With the focus on a control, Space presses it and Tab moves on.
  if (!onBoard && (key === ' ' || key === 'Tab')) return;

  const pressed = withoutIdleShift(event);
  const id = shortcutAction(pressed);
  // The browser's own paste follows, and brings copied files along.
  if (id === 'paste' && chord(pressed) === 'Ctrl+V') return;
  if (isCovered() && !ofFile.has(id)) return;
  const name = id ?? chord(pressed);
  const action = id ? actionOf(id) : defaultChord(pressed) ? undefined : key === ' ' ? () => hold(true) : fixed[name];
  if (!action) return;
  event.preventDefault();
  if (event.repeat && !repeating.test(name)) return;
  // Whoever draws may change the brush with the other hand, for the next stroke.
  if (key !== ' ' && !(draws() && /^[[\]]$/.test(name))) settleInteraction();
  void run(action)();
}

/** Whoever selects with Shift may still hold it when the next key comes. It only counts in a chord that has it. */
function withoutIdleShift(event: KeyboardEvent): KeyPress {
  if (!event.shiftKey || event.key === 'Tab' || shortcutAction(event) || defaultChord(event)) return event;
  const { key, code, keyCode, ctrlKey, metaKey, altKey } = event;
  const getModifierState = (name: string): boolean => event.getModifierState(name);
  return { key, code, keyCode, ctrlKey, metaKey, altKey, shiftKey: false, getModifierState };
}

const actionOf = (id: ActionId): (() => void) => {
  const chosen = tools[id];
  if (!chosen) return () => press(id);
  return () => {
    // Its button can't be pressed then, either.
    if (chosen !== 'select' && isViewer()) throw new Error(viewOnly);
    setTool(chosen);
  };
};

function isForField({ target, key, ctrlKey, metaKey }: KeyboardEvent): boolean {
  if (target instanceof HTMLSelectElement) return !ctrlKey && !metaKey;
  if (target instanceof HTMLInputElement && target.type === 'range') return /^(Arrow|Home|End|Page| )/.test(key);
  return editable(target);
}

function hold(down: boolean): void {
  holdSpace(down);
  viewportElement().classList.toggle('space-down', down);
}

const draws = (): boolean => ['pen', 'highlighter', 'arrow', 'box'].includes(tool);

/** A thicker or thinner brush; without one in hand, the selection moves up or down. */
function step(by: 1 | -1): void {
  if (!draws()) {
    reorder(by > 0);
    return;
  }
  const thickness = document.getElementById('thickness') as HTMLInputElement;
  if (by > 0) thickness.stepUp();
  else thickness.stepDown();
  thickness.dispatchEvent(new Event('input', { bubbles: true }));
}

function turnPage(title: string): void {
  nodes
    .get(assetFocus?.id ?? '')
    ?.querySelector<HTMLElement>(`.pdf-controls [title="${title}"]`)
    ?.click();
}

function backToBoard(): void {
  menusClose.tell();
  viewportElement().focus({ preventScroll: true });
  if (assetFocus) {
    leaveAssetFocus();
    return;
  }
  setSelection([]);
  setTool('select');
}
