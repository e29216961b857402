// Files that are dropped on the window land on the board where they are let go.

import { hearDrag } from '../../../page/elements.ts';
import { run } from '../../../page/results.ts';
import { worldPoint } from '../board/camera.ts';
import { importReferences } from '../commands/import.ts';

/** The pointer may leave the window without a word: then no further "dragover" comes. */
const patience = 800;

export function installFileDrop(): void {
  const overlay = document.getElementById('drop-target')!;
  let timer = 0;

  const hide = (): void => {
    clearTimeout(timer);
    overlay.hidden = true;
  };
  const hasFiles = ({ dataTransfer }: DragEvent): boolean => !!dataTransfer?.types.includes('Files');

  hearDrag(window, (event) => {
    if (!hasFiles(event)) return;
    event.preventDefault();
    event.dataTransfer!.dropEffect = 'copy';
    overlay.hidden = false;
    clearTimeout(timer);
    timer = window.setTimeout(hide, patience);
  });
  addEventListener('dragleave', ({ relatedTarget }) => {
    if (!relatedTarget) hide();
  });
  for (const news of ['dragend', 'blur']) addEventListener(news, hide);
  addEventListener('keydown', ({ key }) => key === 'Escape' && hide(), true);

  addEventListener(
    'drop',
    run(async (event: DragEvent) => {
      hide();
      if (!hasFiles(event)) return;
      event.preventDefault();
      const at = worldPoint(event);
      const paths = await Promise.all([...event.dataTransfer!.files].map((file) => board.filePath(file)));
      const local = paths.filter(Boolean);
      if (local.length) await importReferences(local, at);
    }),
  );
}
