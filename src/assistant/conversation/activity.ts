// How a conversation is laid out: what was said, and under each request what was done for it, folded.

import type { Message } from './conversation.ts';

export type Entry =
  | { kind: 'message'; key: string; message: Message }
  | { kind: 'activity'; key: string; steps: Message[]; working: boolean; failed: boolean }
  | { kind: 'tool-error'; key: string; message: Message };
type Activity = Extract<Entry, { kind: 'activity' }>;

/** `working`: the last request is still being worked on. */
export function activityEntries(messages: readonly Message[], working = false): Entry[] {
  const entries: Entry[] = [];
  const groups = new Map<string, Activity>();
  let current: Activity | undefined;
  const begin = (key: string): void => {
    current = { kind: 'activity', key, steps: [], working: false, failed: false };
    groups.set(key, current);
    entries.push(current);
  };
  for (const message of messages) {
    const { id, role, requestId, status, errorCode } = message;
    if (role !== 'tool') {
      entries.push({ kind: 'message', key: id, message });
      if (role === 'user') begin(requestId || id);
      else if (role === 'error' && current) current.failed = true;
      continue;
    }
    const group = requestId ? groups.get(requestId) : current;
    if (!group) begin(requestId || `legacy-${id}`);
    const own = group ?? current!;
    own.steps.push(message);
    if (status !== 'failed' && status !== 'interrupted') continue;
    own.failed = true;
    // The request itself says so.
    if (errorCode === 'STOPPED') continue;
    entries.push({ kind: 'tool-error', key: `error-${id}`, message });
  }
  if (working && current) current.working = true;
  return entries.filter((entry) => entry.kind !== 'activity' || entry.steps.length > 0 || entry.working);
}
