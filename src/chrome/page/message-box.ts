// A message box: the core's question, and a button for each answer.

import { make } from '../../page/elements.ts';

const { title, message, detail, buttons, defaultId, cancelId } = await canvasDialog.config();
document.title = title;
for (const [id, text] of Object.entries({ title, message, detail })) document.getElementById(id)!.textContent = text;
const choices = buttons.map((label, id) =>
  make('button', { type: 'button', className: id === defaultId ? 'primary' : '', onclick: () => answer(id) }, label),
);
document.getElementById('buttons')!.append(...choices);
choices[defaultId]?.focus();
addEventListener('keydown', (event) => {
  if (event.key === 'Escape') answer(cancelId);
});

function answer(id: number): void {
  void canvasDialog.answer(id);
}
