// What the title bar says of the board: its name, whether there is something to save, and what can be undone.

import { isolated } from '../../../model/isolated.ts';
import { announcement, hearAll, openList } from '../../../page/announcement.ts';
import { byId, update } from '../../../page/elements.ts';
import { nextFrame } from '../../../page/frames.ts';
import { icon } from '../../../page/icons.ts';
import { counted } from '../../../text/counted.ts';
import { accessChanged, isViewer, opening, uploads } from '../board/access.ts';
import { showRefusals } from '../board/command-table.ts';
import { boardChanged, boardClean, boardMarked, hasUnsavedWork } from '../board/edits.ts';
import { boardLoaded, nameChanged, scene, sceneName } from '../board/scene.ts';
import { stepsChanged } from '../board/steps.ts';
import { toolChanged } from '../board/tool.ts';
import { problem, problemChanged } from '../commands/autosave.ts';

/** `mark` stands beside the board's name, `reason` is there for whoever points at it. */
type Notice = { mark: string; text: string; reason: string };
/** What else there is to say of the board, before anything else. */
export const notices = openList<() => Notice | undefined>();
/** What stands beside its name while all is well. */
export const marks = openList<() => string | undefined>();
export const noticesChanged = announcement();

export function installStatus(): void {
  const changes = [boardLoaded, boardMarked, boardClean, nameChanged, accessChanged, stepsChanged, boardChanged];
  hearAll([...changes, problemChanged, noticesChanged, toolChanged], () => nextFrame(updateStatus));
  updateStatus();
}

/** Says something else of the board until it next changes: why an upload waits, for instance. */
export function showStatus(text: string, reason = text): void {
  update(byId('status'), { textContent: text });
  update(byId('scene-name'), { title: reason });
}

function unsavedNotice(): Notice | undefined {
  const mark = uploads() ? 'Upload pending' : 'Not saved yet';
  return problem ? { mark, text: `${mark} · retrying automatically`, reason: problem } : undefined;
}

/** In milliseconds. On a team board most edits have arrived before anybody could read that they haven't. */
const patience = 1000;
let dirtySince = 0;
let timer = 0;

function isUnsaved(): boolean {
  if (!hasUnsavedWork) dirtySince = 0;
  else dirtySince ||= performance.now();
  clearTimeout(timer);
  const left = hasUnsavedWork && uploads() ? dirtySince + patience - performance.now() : 0;
  if (left > 0) timer = window.setTimeout(() => nextFrame(updateStatus), left);
  return hasUnsavedWork && left <= 0;
}

const viewOnly = 'View only';

function updateStatus(): void {
  const isDirty = isUnsaved();
  const { items, annotations, groups } = scene;
  const [name, unsaved] = byId('scene-name').children as HTMLCollectionOf<HTMLElement>;
  update(name!, { textContent: opening ? 'Opening board…' : sceneName });
  const notice = opening ? undefined : ([...notices].flatMap((say) => say() ?? [])[0] ?? unsavedNotice());
  // Beside the name, because the status line is out of sight.
  const mark = notice?.mark ?? (isViewer() ? viewOnly : [...marks].flatMap((say) => say() ?? [])[0]);
  unsaved!.classList.toggle('in-words', !!mark);
  unsaved!.classList.toggle('is-failing', !!notice);
  update(unsaved!, { hidden: opening || !(isDirty || mark), textContent: mark ?? ' •' });
  if (mark === viewOnly && !unsaved!.firstElementChild) unsaved!.prepend(icon('eye'));
  document.title = `${isDirty ? '• ' : ''}${document.body.dataset['title'] ?? `${isolated(sceneName)} - Quillfen`}`;
  const welcome = byId('welcome');
  update(welcome, { hidden: items.length + annotations.length + groups.length > 0 });
  welcome.classList.toggle('for-viewers', isViewer());

  const count = `${counted(items.length, 'reference')} · `;
  if (notice) showStatus(notice.text, notice.reason);
  else showStatus(items.length || isDirty ? count + (isDirty ? 'Unsaved changes' : '') : 'Ready when you are');
  showRefusals('undo', 'redo');
}
