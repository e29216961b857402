// Which shape the box tool draws, and the colours of its line and inside. With boxes selected it also changes those.

import { decorateShortcut } from '../../../chrome/page/shortcuts.ts';
import { type Annotation, type Shape, shapes } from '../../../model/scene.ts';
import { byId, hearBeside, make } from '../../../page/elements.ts';
import { putWithin } from '../../../page/floating.ts';
import { iconButton } from '../../../page/icons.ts';
import { beginEdit, type Edit } from '../board/edits.ts';
import { boardLeaves } from '../board/scene.ts';
import { selectedDrawings } from '../board/selection.ts';
import { itemLocked } from '../board/shown.ts';
import { setShape, setTool, shapeFill, shapeKind, tool, toolChanged } from '../board/tool.ts';
import { touched } from '../board/touched.ts';
import { unsettled } from '../text/typing.ts';

/** A shape's icon has its name. */
const labels: Readonly<Record<Shape, string>> = {
  box: 'Rectangle',
  ellipse: 'Ellipse',
  triangle: 'Triangle',
  diamond: 'Diamond',
};

/**
 * Wires the picker to the box tool's button. Opening it fills the fields from the first selected
 * box, or else from the tool's settings; later input goes both to the tool and to the selected
 * boxes.
 */
export function installShapePicker(): void {
  const picker = byId('shape-picker');
  const toolButton = document.querySelector<HTMLElement>('#toolbox [data-tool=box]')!;
  const [stroke, fill, none] = [
    byId<HTMLInputElement>('shape-stroke'),
    byId<HTMLInputElement>('shape-fill'),
    byId('shape-fill-none'),
  ];

  const showFill = (color: string | undefined): void => {
    setShape(shapeKind, color);
    // A colour field cannot be empty, so without a fill it keeps its last colour and the button
    // beside it shows that there is none.
    if (color) fill.value = color;
    none.classList.toggle('active', !color);
    none.ariaPressed = String(!color);
  };
  const kinds = new Map(
    shapes.map((kind) => [kind, iconButton(make('button', { type: 'button' }), kind, labels[kind])!]),
  );
  picker.querySelector('.shape-kinds')!.append(...kinds.values());
  const showKind = (): void => {
    for (const [kind, button] of kinds) {
      button.classList.toggle('active', kind === shapeKind);
      button.ariaPressed = String(kind === shapeKind);
    }
  };
  const open = (): void => {
    showKind();
    const [box] = selectedBoxes();
    stroke.value = box?.color ?? byId<HTMLInputElement>('color').value;
    showFill(box ? box.fill : shapeFill);
    picker.hidden = false;
    const { top } = toolButton.getBoundingClientRect();
    const { right } = toolButton.closest('#toolbox')!.getBoundingClientRect();
    putWithin(picker, right + 8, top);
  };

  // The tool itself is set by the rail.
  toolButton.addEventListener('click', () => (picker.hidden ? open() : (picker.hidden = true)));
  // The tool's own button is among the exceptions, or a press on it would hide the picker and the
  // click that follows would open it again.
  hearBeside('#shape-picker, #toolbox [data-tool=box], .color-picker', () => (picker.hidden = true));
  toolChanged.hear(() => {
    if (tool !== 'box') picker.hidden = true;
  });
  for (const [kind, button] of kinds)
    button.addEventListener('click', () => {
      // The shape is set before the tool, so that whoever hears of the tool finds the new shape.
      // The fill is passed along unchanged.
      setShape(kind, shapeFill);
      setTool('box');
      showKind();
      iconButton(toolButton, kind, button.title);
      toolButton.dataset['shortcutTitle'] = button.title;
      decorateShortcut(toolButton, 'box');
    });

  stroke.addEventListener('input', () => {
    byId<HTMLInputElement>('color').value = stroke.value;
    tryShapeStyle('color', stroke.value);
  });
  fill.addEventListener('input', () => {
    showFill(fill.value);
    tryShapeStyle('fill', fill.value);
  });
  // Input events only try a colour; the change event at the end makes all of them one step.
  for (const input of [stroke, fill]) input.addEventListener('change', keepShapeStyle);
  none.addEventListener('click', () => {
    showFill(undefined);
    updateShapeStyle('fill', null);
  });
  // An edit still open is committed before the board is left, and likewise when unsettled work is
  // settled.
  boardLeaves.hear(keepShapeStyle);
  unsettled.add(keepShapeStyle);
}

const selectedBoxes = (): Annotation[] => selectedDrawings().filter(({ type }) => type === 'box');

/** While a colour is being chosen, all that are tried are one edit. */
let trying: Edit | undefined;

/** Gives every selected box the colour, or takes it away, as one step. */
function updateShapeStyle(key: 'color' | 'fill', value: string | null): void {
  // Trying and keeping at once: a single click has no later change event to end the edit.
  tryShapeStyle(key, value);
  keepShapeStyle();
}

function tryShapeStyle(key: 'color' | 'fill', value: string | null): void {
  const boxes = selectedBoxes().filter((box) => !itemLocked(box));
  // Returns before an edit is begun, so that with no box, or only locked ones, no empty edit is
  // left open.
  if (!boxes.length) return;
  // Begun before the first box is altered and reused until it is kept: ten colours tried in one
  // drag share one edit.
  trying ??= beginEdit();
  for (const box of boxes) {
    if (value) box[key] = value;
    else delete box[key];
  }
  touched.tell({ drawings: boxes });
}

/**
 * Harmless to call with nothing being tried, which matters since several events lead here.
 */
function keepShapeStyle(): void {
  trying?.commit();
  trying = undefined;
}
