// Files that are dropped on the window land on the board where they are let go.

import type { Point } from '../../../model/scene.ts';
import { hearDrag } from '../../../page/elements.ts';
import { run } from '../../../page/results.ts';
import { worldPoint } from '../board/camera.ts';
import { holdForImport, importLoose, importReferences, selectionLeft } from '../commands/import.ts';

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

  /** A picture of this page, such as one in the chat, is dragged with a file of its own. It isn't meant for the board. */
  let isOurs = false;
  const setOurs =
    (ours: boolean): EventListener =>
    () =>
      (isOurs = ours);
  addEventListener('dragstart', setOurs(true), true);
  // The pointer is silent while something is dragged, and tells of the end when the source has gone meanwhile.
  for (const news of ['dragend', 'pointermove']) addEventListener(news, setOurs(false), true);

  hearDrag(window, (event) => {
    if (isOurs || !hasFiles(event)) return;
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
      if (isOurs) return;
      await holdForImport(bring([...event.dataTransfer!.files], worldPoint(event)));
    }),
  );
}

async function bring(files: readonly File[], at: Point): Promise<void> {
  const isLeft = selectionLeft();
  const paths = await Promise.all(files.map((file) => board.filePath(file)));
  const local = paths.filter(Boolean);
  if (local.length) await importReferences(local, at, isLeft);
  const loose = files.filter((_, i) => !paths[i]);
  if (loose.length) await importLoose(loose, at, isLeft);
}
