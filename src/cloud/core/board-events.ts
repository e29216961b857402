// What happens on a board, as the online service tells it: one JSON object on a line.

import { isText } from '../../model/reading.ts';
import { boardRoutes } from '../routes.ts';
import type { Api } from './api.ts';
import { askBytes } from './ask.ts';

export type BoardEvent = { readonly type: string; readonly [field: string]: unknown };

const longestLine = 65_536;

/** Resolves when the service ends the stream, which it does every few minutes: then open it again at once. */
export async function hearBoard(
  api: Api,
  board: string,
  hear: (event: BoardEvent) => void,
  signal: AbortSignal,
): Promise<void> {
  const { body } = await askBytes(api, boardRoutes.boardEvents, { board }, { signal });
  const text = new TextDecoder();
  let rest = '';
  for await (const part of (body ?? []) as AsyncIterable<Uint8Array>) {
    const lines = (rest + text.decode(part, { stream: true })).split('\n');
    rest = lines.pop()!;
    if (rest.length > longestLine) throw new Error('Event too large.');
    for (const line of lines) {
      if (!line.trim()) continue;
      const event = JSON.parse(line) as BoardEvent;
      if (isText(event?.type)) hear(event);
    }
  }
}
