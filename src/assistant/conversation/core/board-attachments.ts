// What the user can show of the open board along with a message.

import { randomUUID } from 'node:crypto';
import { demand, type Fields, fields, isList } from '../../../model/reading.ts';
import { sampledContext } from '../../board-query.ts';
import { valueIn } from '../../native.ts';
import type { Attachment } from '../conversation.ts';
import type { RuntimeOptions } from './parts.ts';

/** In characters: enough for some hundred objects. */
const longest = 60_000;

/**
 * A viewport is pictured and returned before the board is inspected; the other kinds share one
 * inspection, so an unknown kind is refused only after it.
 */
export async function boardAttachment(kind: unknown, { native, screenshot }: RuntimeOptions): Promise<Attachment> {
  if (kind === 'viewport') {
    const [picture] = (await screenshot()).content;
    demand(picture?.type === 'image', 'The board could not be pictured.');
    return { kind: 'image', name: 'Board view', url: `data:${picture.mimeType};base64,${picture.data}` };
  }
  const { data } = valueIn(await native(randomUUID(), null, 'inspect', {}));
  const boardName = String(data['boardName'] ?? 'Board');
  if (kind === 'scene') return { kind: 'text', name: `${boardName} · details`, text: written(sampledContext(data)) };
  demand(kind === 'selection', 'Unknown attachment.');
  const selection = selected(data);
  // Counts the objects found, not the ids: two items and one group give 3, while ids that match
  // nothing give 0 and are refused below.
  const count = Object.values(selection).flat().length;
  demand(count > 0, 'Select something on the board first.');
  return { kind: 'text', name: `Selection · ${count} object${count === 1 ? '' : 's'}`, text: written(selection) };
}

/**
 * The limit holds for the JSON alone, as the note comes on top: 60,001 characters lose one and
 * gain the note. What was cut no longer parses as JSON.
 */
const written = (value: unknown): string => {
  const text = JSON.stringify(value);
  return text.length > longest ? `${text.slice(0, longest)} [truncated; query_board has the rest]` : text;
};

/**
 * Keeps the collection's order, not that of the selection. A missing list of ids or objects counts
 * as empty.
 */
const selected = (data: Fields): Record<string, Fields[]> => {
  const chosen = (collection: string, ids: string): Fields[] => {
    const wanted = new Set(isList(data[ids]) ? data[ids] : []);
    return (isList(data[collection]) ? data[collection].map(fields) : []).filter(({ id }) => wanted.has(id));
  };
  return {
    items: chosen('items', 'selected'),
    groups: chosen('groups', 'selectedGroups'),
    annotations: chosen('annotations', 'selectedAnnotations'),
  };
};
