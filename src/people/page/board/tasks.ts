// Tasks about what lies on the board: made from the selection, and found again from their list or a notification.

import { canEdit } from '../../../canvas/page/board/access.ts';
import { scene } from '../../../canvas/page/board/scene.ts';
import { selectedItems, selectionGroups } from '../../../canvas/page/board/selection.ts';
import { boardWanted } from '../../../canvas/page/commands/object-link.ts';
import { command } from '../../../canvas/page/panels/buttons.ts';
import { menuEntries, menusClose } from '../../../canvas/page/panels/menu-entries.ts';
import { barTools } from '../../../canvas/page/text/format-bar.ts';
import { finishTyping, typingEnded } from '../../../canvas/page/text/typing.ts';
import { center, showObject } from '../../../canvas/page/view/show-object.ts';
import { editable } from '../../../canvas/page/view/targets.ts';
import { type BoardText, isNote } from '../../../canvas/text-style.ts';
import { liveBoard } from '../../../cloud/page/live-entry.ts';
import { members } from '../../../model/layout.ts';
import { byId } from '../../../page/elements.ts';
import { call, run } from '../../../page/results.ts';
import { toast } from '../../../page/toast.ts';
import { openTableRecord } from '../../../tables/page/panel.ts';
import type { NewTask, Task } from '../../task.ts';
import { notificationOpened } from '../news.ts';
import { type TaskTarget, taskPanel, titleOf } from '../tasks.ts';

export function installTasks(): void {
  byId('board-tasks').hidden = false;
  command('board-tasks', () => openBoardTask());
  command('context-mention', () => {
    const groups = selectionGroups();
    const [group] = groups;
    // What is in a group was selected with it: the task is about the group.
    const held = new Set(groups.flatMap(({ id }) => members(scene, id)));
    const item = selectedItems().find((each) => !held.has(each));
    menusClose.tell();
    if (item) openBoardTask({ id: item.id, kind: 'item', name: item.name || item.text || '' });
    else if (group) openBoardTask({ id: group.id, kind: 'group', name: group.name });
  });
  const mayAsk = (): boolean => !!liveBoard() && canEdit();
  menuEntries.add({ id: 'context-mention', fits: mayAsk });
  barTools.add({
    icon: '@',
    label: 'Mention or assign a task',
    extra: true,
    fits: mayAsk,
    press: (text) => openBoardTask({ id: text.id, kind: isNote(text) ? 'item' : 'annotation', name: text.text ?? '' }),
  });

  typingEnded.hear(followText);

  // Its board is on the page by now.
  notificationOpened.hear(
    run(({ kind, board_id, message_id, record }) => {
      if (kind === 'task' || kind === 'board-mention') openBoardTask(undefined, message_id, board_id);
      return record && openTableRecord(record.tableId, record.recordId);
    }),
  );
}

/** What was sent from within a text that its writer then goes on with: the colleague is to read all of it. */
let unfinished: { task: NewTask; boardId: string } | undefined;

/** Called with the text whose writing has just ended. Until he writes in another one, it is the rest of the same thought. */
function followText({ id, text = '' }: BoardText): void {
  const { task, boardId } = unfinished ?? {};
  const title = titleOf(text);
  const isSame = task?.targetId === id && boardId === liveBoard();
  unfinished = isSame ? { task: { ...task, title }, boardId: boardId! } : undefined;
  if (isSame && task.title !== title)
    void run(() => call(board.chat('task-save', { ...task, title, boardId: boardId! })))();
}

function openBoardTask(target?: TaskTarget, focus?: string, boardId = liveBoard()): void {
  finishTyping();
  const { activeElement } = document;
  // From a button it comes back there.
  if (editable(activeElement)) (activeElement as HTMLElement).blur();
  unfinished = undefined;
  const onTitled = (task: NewTask): void => void (unfinished = boardId ? { task, boardId } : undefined);
  taskPanel({ boardId, target, focus, canEdit: canEdit(), onLocate: locateTask, onTitled });
}

function locateTask({ target_id: id }: Task): void {
  boardWanted.tell();
  if (!showObject(id, center)) toast('The original item is no longer on this board.');
}
