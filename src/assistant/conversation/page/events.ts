// What the core tells of itself: one stream of events, begun anew whenever it ends. With each stream everything is read
// again, so nothing depends on having heard it all.

import type { Failure } from '../copy.ts';
import type { Events } from '../requests.ts';
import { sse } from '../sse.ts';
import { ask, reach } from './ask.ts';
import { forgetDrafts, saveMissed, showDraft } from './composer/drafts.ts';
import { refreshConnections } from './connections.ts';
import { refreshTheme } from './hand-over/appearance.ts';
import { copyOf, forgetLine, notify, told } from './notices.ts';
import { setError } from './settings/error.ts';
import { change, conversation, setBusy, state } from './state.ts';
import { messageGrew } from './transcript/transcript.ts';

/** In milliseconds. */
const pause = 1800;

let owner: string | undefined;

/** Answers the stream of what happens from then on. */
export async function connect(): Promise<Response | undefined> {
  // It begins before the rest is read: whatever happens meanwhile waits in it.
  const stream = await reach('/events').catch(() => undefined);
  try {
    await restore();
  } catch (error) {
    void stream?.body?.cancel();
    throw error;
  }
  return stream;
}

async function restore(): Promise<void> {
  void refreshTheme();
  const answer = await ask('state');
  const { sessions, preferences, approvals, chat } = answer;
  // Nothing of one account is shown to the next.
  if (state.isRestored && answer.owner !== owner) forgetAccount();
  owner = answer.owner;
  const wanted = state.current ?? preferences.current;
  const current = (sessions.find(({ id }) => id === wanted) ?? sessions[0])?.id;
  change({
    ...{ sessions, preferences, approvals, chat, current },
    busy: new Set(answer.busy),
    isRestored: true,
    isReached: true,
    isDamaged: false,
  });
  forgetLine();
  showDraft();
  saveMissed();
}

function forgetAccount(): void {
  notify('');
  forgetDrafts();
  change({ current: undefined, attachments: [], connection: {}, progress: '' });
  void refreshConnections();
}

export async function followEvents(first: ReturnType<typeof connect>): Promise<never> {
  for (let stream = first; ; stream = connect()) {
    try {
      await listen(await stream);
      // The core has ended it: perhaps somebody else has signed in.
    } catch (error) {
      console.error(error);
      change({ isReached: false, isDamaged: (error as Failure).code === 'HISTORY_DAMAGED' });
      await new Promise((done) => setTimeout(done, pause));
    }
  }
}

async function listen(stream: Response | undefined): Promise<void> {
  if (!stream?.ok || !stream.body) throw new Error(`The events answered ${stream?.status}.`);
  for await (const event of sse(stream.body)) hear(event as { type: keyof Events });
}

type Handlers = { [Name in keyof Events]: (event: Events[Name]) => void };

const handlers: Handlers = {
  session({ session }) {
    const known = conversation(session.id);
    // What is written here is newer than what the core has of it.
    const next = known ? { ...session, draft: known.draft ?? '' } : session;
    const sessions = known ? state.sessions.map((each) => (each === known ? next : each)) : [next, ...state.sessions];
    change({ sessions, ...(session.id === state.current && { progress: '' }) });
  },
  delta({ id, messageId, at, delta }) {
    const message = conversation(id)?.messages.find((each) => each.id === messageId);
    if (!message) return;
    message.text = message.text.slice(0, at) + delta;
    if (id === state.current) messageGrew(message);
  },
  busy({ id, busy }) {
    setBusy(id, busy);
    if (!busy) void refreshConnections();
  },
  approval: (approval) => change({ approvals: [...state.approvals.filter(({ id }) => id !== approval.id), approval] }),
  approvalDone: ({ id }) => change({ approvals: state.approvals.filter((approval) => approval.id !== id) }),
  preferences: ({ preferences }) => change({ preferences }),
  progress({ id, message }) {
    if (id === state.current) change({ progress: message });
  },
  account() {
    void refreshTheme();
    void told(refreshConnections)();
  },
  authError(failure) {
    setError(copyOf(failure));
    notify(failure);
  },
};

function hear({ type, ...event }: { type: keyof Events }): void {
  if (Object.hasOwn(handlers, type)) (handlers[type] as (event: unknown) => void)(event);
}
