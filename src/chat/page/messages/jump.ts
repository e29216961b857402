// Going to one message, however long ago it was written.

import { feed, openPanel } from '../panel/panel.ts';
import { context, isOpen } from '../state.ts';
import { leaveThread, loadEarlier, messageOf, openThreadOf, refresh } from './loaded.ts';

/** Older pages that are read on the way. */
const most = 50;

/** Shows a message of the conversation that is open; `parentId` is the root of its thread. Answers whether it was found. */
export async function showMessage({ messageId, parentId }: { messageId: string; parentId?: string }): Promise<boolean> {
  const place = context;
  if (!place) return false;
  if (!isOpen()) openPanel();
  const isHere = (): boolean => context?.id === place.id && isOpen();
  if (parentId) openThreadOf(parentId);
  else leaveThread();
  await refresh();
  for (let pages = 0; pages < most && isHere() && !messageOf(messageId); pages++)
    if (!(await loadEarlier(!!parentId))) break;
  return isHere() && !!feed()?.show(messageId);
}
