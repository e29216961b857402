// Links to one object of a team board: copied from the selection, and opened from a chat.

import { announcement, openList } from '../../../page/announcement.ts';
import { nextFrame } from '../../../page/frames.ts';
import { run } from '../../../page/results.ts';
import { toast } from '../../../page/toast.ts';
import { groupSelection, selectedDrawings, selectedItems } from '../board/selection.ts';
import { showObject } from '../view/show-object.ts';

/** Whoever keeps boards online adds this; without, there is none to link to. */
export type TeamBoards = {
  /** The id of the open board, if it is one of a team. */
  open(): string | undefined;
  /** Where the service shows the open board. */
  address(): Promise<string>;
  /** Opens another board; false when the user changed their mind. */
  visit(boardId: string): Promise<boolean>;
};
export const teamBoards = openList<TeamBoards>();

/** The user is to see an object of the board: panels that cover it close. */
export const boardWanted = announcement();

/** The one that was added last. */
const service = (): TeamBoards | undefined => [...teamBoards].at(-1);
const openBoard = (): string | undefined => service()?.open();

export async function copyObjectLink(): Promise<void> {
  const boards = service();
  const boardId = openBoard();
  const object = linked();
  if (!boards || !boardId || !object) throw new Error('Select an object on a cloud board first.');
  const link = new URL(await boards.address());
  link.searchParams.set('object', object.id);
  link.searchParams.set('kind', object.kind);
  await navigator.clipboard.writeText(link.href);
  toast('Object link copied. Paste it in chat.');
}

/** One object stands for the selection: a group before a drawing before an item. */
function linked(): { id: string; kind: string } | undefined {
  const [group] = groupSelection;
  if (group) return { id: group, kind: 'group' };
  const drawing = selectedDrawings()[0]?.id;
  if (drawing) return { id: drawing, kind: 'annotation' };
  const item = selectedItems()[0]?.id;
  return item ? { id: item, kind: 'item' } : undefined;
}

const isId = (id: unknown): id is string => typeof id === 'string' && /^[\w-]{1,100}$/.test(id);

export function installObjectLinks(): void {
  addEventListener('chat-board-object', ({ detail }) => {
    const { boardId, id, kind } = Object(detail) as Record<string, unknown>;
    if (isId(boardId) && isId(id)) void run(openObject)(boardId, id, kind);
  });
}

const missing = {
  item: 'Asset unavailable.',
  group: 'Group unavailable.',
  annotation: 'Text or drawing unavailable.',
};

async function openObject(boardId: string, id: string, kind: unknown): Promise<void> {
  if (openBoard() !== boardId) {
    if (!(await service()?.visit(boardId))) throw new Error('Board opening cancelled.');
    await new Promise<void>((done) => nextFrame(done));
    if (openBoard() !== boardId) return;
  }
  boardWanted.tell();
  if (!showObject(id)) throw new Error(missing[kind as keyof typeof missing] ?? missing.item);
}

declare global {
  interface WindowEventMap {
    'chat-board-object': CustomEvent<unknown>;
  }
}
