// The tool rail's tools, how thick and how opaque the one in use draws, and where drawings belong.

import { accessChanged, canEdit, opening } from '../board/access.ts';
import {
  attachDrawings,
  attachesDrawings,
  setTool,
  setToolOpacity,
  type Tool,
  tool,
  toolChanged,
  toolOpacity,
} from '../board/tool.ts';

/** Tools that leave nothing see-through behind. */
const opaque: readonly Tool[] = ['select', 'eraser', 'note'];

/**
 * Joins the rail's buttons and sliders to the tool in hand. Clicks only set the tool; the buttons
 * are repainted when its change is announced, so a tool chosen by other means shows here as well.
 */
export function installToolbox(): void {
  const buttons = document.querySelectorAll<HTMLElement>('#toolbox [data-tool]');
  const [size, sizeLabel] = slider('thickness');
  const [opacity, opacityLabel] = slider('opacity');

  for (const button of buttons) button.addEventListener('click', () => setTool(button.dataset['tool'] as Tool));
  // Only the label follows here, while the opacity below is also handed to the tool.
  size.addEventListener('input', () => (sizeLabel.value = size.value));
  opacity.addEventListener('input', () => {
    opacityLabel.value = `${opacity.value}%`;
    setToolOpacity(opacity.valueAsNumber);
  });

  const attachment = document.getElementById('drawing-attachment') as HTMLInputElement;
  attachment.checked = attachesDrawings;
  attachment.addEventListener('change', () => attachDrawings(attachment.checked));

  const paint = (): void => {
    document.body.dataset['tool'] = tool;
    for (const button of buttons) {
      const current = button.dataset['tool'] === tool;
      button.classList.toggle('current', current);
      button.ariaPressed = String(current);
    }
    // Read again at each change of tool. The label is then taken from the slider, so it shows the
    // value the slider accepted, within its range.
    opacity.value = String(toolOpacity());
    opacityLabel.value = `${opacity.value}%`;
    opacity.disabled = opaque.includes(tool);
  };
  toolChanged.hear(paint);
  // Painted once by hand, as nothing has been announced yet.
  paint();
  // While the board is still opening, nobody is marked as only viewing.
  accessChanged.hear(() => document.body.classList.toggle('view-only', !canEdit() && !opening));
}

const slider = (id: string): [HTMLInputElement, HTMLOutputElement] => [
  document.getElementById(id) as HTMLInputElement,
  document.getElementById(`${id}-value`) as HTMLOutputElement,
];
