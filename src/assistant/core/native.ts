// Asks the board's page for what the assistant wants of it. The page answers once; what takes too long may have been done
// all the same.

import { askPage } from '../../core/answers.ts';
import type { HostWindow } from '../../platform/host.ts';
import { assistantMembers } from '../bridge.ts';
import type { Inspected, Native, NativeAnswer, NativeRequest, Stretch } from '../native.ts';
import { isTransfer } from '../plan/actions.ts';
import { boardReader } from './board-reader.ts';

/** In milliseconds: how long the page may say nothing, and how long a transfer may take. */
const idle = 180_000;
const longestTransfer = 1_200_000;

type Waiting = {
  runId: string;
  isTransfer: boolean;
  /**
   * On the clock of Date.now(). A touch leaves it alone; only resuming after a pause moves it on.
   */
  deadline: number;
  timer: NodeJS.Timeout | undefined;
  /** Since when the user looks at files, which takes nothing from the deadline. */
  pausedAt?: number;
  giveUp(): void;
};

const late = 'The native action did not respond in time. It may have completed; inspect the board before retrying.';

export function nativeRequests(getWindow: () => HostWindow | undefined): Native {
  const waiting = new Set<Waiting>();

  const arm = (entry: Waiting): void => {
    clearTimeout(entry.timer);
    // Whichever comes first: the end of the allowed silence or the deadline. A transfer with one
    // minute left gets one minute, not three. A deadline that has passed still gives a timer of 1
    // ms, so giving up happens in the timer and not inside the caller.
    const left = Math.min(idle, entry.deadline - Date.now());
    entry.timer = setTimeout(entry.giveUp, Math.max(1, left));
  };
  const each = (runId: string, isPaused: boolean, tell: (entry: Waiting) => void): void => {
    // Only transfers are told, so a touch can't prolong other actions. Matching the pause keeps a
    // touch from starting the timer of a paused entry, and a second pause from overwriting the
    // time of the first.
    for (const entry of waiting)
      if (entry.runId === runId && entry.isTransfer && (entry.pausedAt !== undefined) === isPaused) tell(entry);
  };

  async function request(runId: string, boardKey: string | null, operation: string, args: object) {
    const window = getWindow();
    if (!window?.isOpen()) throw new Error('The board window closed. Completed edits remain saved.');
    const sent = { runId, boardKey, operation, args } as NativeRequest;
    // One transfer among the actions is enough to give the whole plan the longer deadline.
    const isLong = sent.operation === 'execute' && sent.args.plan.actions.some(isTransfer);
    const entry: Waiting = {
      ...{ runId, isTransfer: isLong, timer: undefined, giveUp: () => {} },
      deadline: Date.now() + (isLong ? longestTransfer : idle),
    };
    // This promise never resolves; it can only lose the race or reject it. The flag isUnknown
    // tells the caller that the action may have been done.
    const lost = new Promise<never>((_, reject) => {
      entry.giveUp = () => reject(Object.assign(new Error(late), { isUnknown: true }));
    });
    waiting.add(entry);
    arm(entry);
    try {
      return await Promise.race([askPage(window, assistantMembers.onAssistantCommand, sent), lost]);
    } finally {
      // Needed after an answer, a failure and a timeout alike: an entry left in the set would get
      // a new timer with the next touch of its run.
      clearTimeout(entry.timer);
      waiting.delete(entry);
    }
  }

  const readObjects = boardReader();

  /** Whoever asks for the whole board gets it whole. */
  async function ask(runId: string, boardKey: string | null, operation: string, args: object): Promise<NativeAnswer> {
    const answer = (await request(runId, boardKey, operation, args)) as NativeAnswer<Inspected>;
    if (!answer.ok || operation !== 'inspect' || !answer.value.state) return answer;
    const { state, data, ...value } = answer.value;
    // The state serves to read the objects and is left out of the answer. Each stretch is a
    // request of its own with its own deadline, and what is read replaces fields of the same name
    // in data.
    const objects = await readObjects(
      state,
      (args) => request(runId, boardKey, 'objects', args) as Promise<NativeAnswer<Stretch>>,
    );
    return { ok: true, value: { ...value, data: { ...data, ...objects } } };
  }

  return Object.assign(ask as unknown as (...sent: Parameters<typeof ask>) => Promise<NativeAnswer<never>>, {
    touch: (runId: string) => each(runId, false, arm),
    pause: (runId: string) =>
      each(runId, false, (entry) => {
        // Without a timer the request can wait for as long as the user needs.
        clearTimeout(entry.timer);
        entry.pausedAt = Date.now();
      }),
    resume: (runId: string) =>
      each(runId, true, (entry) => {
        // Must come before arming, which reads the deadline: a pause of 30 minutes moves it on by
        // 30 minutes.
        entry.deadline += Date.now() - entry.pausedAt!;
        delete entry.pausedAt;
        arm(entry);
      }),
  }) as Native;
}
