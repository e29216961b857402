// A message box: the core's question, and a button for each answer.

import { make } from '../../page/elements.ts';
import { isMeant } from '../../page/startle.ts';

const { title, message, detail, buttons, defaultId, cancelId, isUnasked } = await canvasDialog.config();
const shown = performance.now();
document.title = title;
for (const [id, text] of Object.entries({ title, message, detail })) document.getElementById(id)!.textContent = text;
/**
 * A button's place in the list is its id: it is compared with defaultId and sent back as the
 * answer.
 */
const choices = buttons.map((label, id) =>
  make(
    'button',
    { type: 'button', className: id === defaultId ? 'primary' : '', onclick: (event) => answer(event, id) },
    label,
  ),
);
document.getElementById('buttons')!.append(...choices);
choices[defaultId]?.focus();
addEventListener('keydown', (event) => {
  if (event.key === 'Escape') answer(event, cancelId);
});

function answer(event: Event, id: number): void {
  // A box that the user asked for takes the first press. An unasked one drops those that isMeant
  // turns down and stays open for another.
  if (!isUnasked || isMeant(event, shown)) void canvasDialog.answer(id);
}
