// Every user's conversations, which nobody else can read: kept in memory, and in one encrypted file for each user.

import { randomUUID } from 'node:crypto';
import { readdir, readFile, rename } from 'node:fs/promises';
import { join } from 'node:path';
import { setImmediate } from 'node:timers/promises';
import { Worker } from 'node:worker_threads';
import { oneForAll } from '../../../model/one-for-all.ts';
import { fields, isList, isText } from '../../../model/reading.ts';
import { startOf } from '../../../model/start-of.ts';
import type { Secrets } from '../../../platform/host.ts';
import { sha256 } from '../../core/fingerprint.ts';
import type { Message, OwnerState, StoredConversation } from '../conversation.ts';
import type { Store } from './parts.ts';
import { conversationWriter, type StateFile, type StateNews } from './state-file.ts';
import { revived } from './state-text.ts';
import type { StateWorkerAnswer } from './state-worker.ts';

export type StoreSetting = {
  folder: string;
  /**
   * Gives the key for the users' files and decrypts those of the earlier panel.
   */
  secrets: Secrets;
  /** Conversations of the panel before this one. They are read once, and left as they are. */
  earlier: string;
  /** Who reads and writes a file; a thread of its own unless a test wants to see it work. */
  open?: (path: string, key: Uint8Array) => Pick<StateFile, 'read' | 'write'>;
};

/**
 * The state is the living object: callers change its conversations in place, and `save` reads it
 * when it runs.
 */
type Kept = {
  state: OwnerState;
  /** Saves what is there when its turn comes, so those that wait meanwhile are one. */
  save(...changed: StoredConversation[]): Promise<void>;
};

export function createStore({ folder, secrets, earlier, open = inThread }: StoreSetting): Store {
  // Promises instead of results, so that callers who come while a file is still being read share
  // that one reading and get the same state.
  const kept = new Map<string, Promise<Kept>>();

  // A hash, so any owner makes a valid file name and the name doesn't tell whose it is.
  const pathOf = (owner: string): string => join(folder, `${sha256(owner)}.enc`);

  // Failures of the key store are thrown before the file is touched and carry no
  // `HISTORY_DAMAGED`. That code is what lets `beginAnew` move the file away, so the two kinds
  // must stay apart. A file that doesn't exist is no failure: it gives a state with default
  // preferences.
  async function read(owner: string): Promise<Kept> {
    if (!(await secrets.available())) throw new Error('Secure conversation storage is unavailable.');
    const file = open(pathOf(owner), await secrets.key());
    const stored = await file.read().catch((cause) => {
      const damaged = 'Assistant history could not be opened. The existing copy has been preserved.';
      throw Object.assign(new Error(damaged, { cause }), { code: 'HISTORY_DAMAGED' });
    });
    const sessions: StoredConversation[] = [];
    for (const session of stored?.sessions ?? []) {
      sessions.push(revived(session));
      // A long history holds nobody up.
      await setImmediate();
    }
    const state: OwnerState = {
      sessions,
      ...(stored?.rest ?? { preferences: { approvalMode: 'automatic', paused: false } }),
    };
    // Nothing is written on loading. What was changed here waits in this set and goes out with the
    // next save, whichever conversation that is for.
    const changed = new Set(markInterrupted(state));
    if (!state.legacyImported) {
      // The ids of imported conversations come out the same each time, so one that is already in
      // the state isn't added again.
      const found = await earlierConversations(owner, new Set(state.sessions.map(({ id }) => id)));
      for (const session of found) changed.add(session);
      state.sessions.push(...found);
      state.legacyImported = true;
    }
    return { state, save: saver(state, file, changed) };
  }

  async function earlierConversations(owner: string, known: ReadonlySet<string>): Promise<StoredConversation[]> {
    const files = await readdir(earlier).catch(() => []);
    const found: StoredConversation[] = [];
    for (const name of files.filter((name) => /^[\da-f]{64}\.enc$/.test(name))) {
      // The owner stands inside the encrypted text, so each file has to be opened to learn whose
      // it is. A file that fails at any step counts as none.
      const session = await readFile(join(earlier, name))
        .then(secrets.decrypt)
        .then((text) => earlierConversation(owner, text))
        .catch(() => undefined);
      if (session && !known.has(session.id)) found.push(session);
    }
    return found;
  }

  // Nothing is awaited between looking and setting, so two calls can't both start reading. A
  // failed reading is forgotten, yet its callers still get the error.
  const load = (owner: string): Promise<Kept> => {
    const loading = kept.get(owner) ?? read(owner);
    kept.set(owner, loading);
    // What can't be read now may be readable the next time.
    loading.catch(() => kept.delete(owner));
    return loading;
  };
  const save: Store['save'] = async (owner, ...changed) => (await load(owner)).save(...changed);

  return {
    load: async (owner) => (await load(owner)).state,
    save,
    async create(owner, boardKey) {
      const now = Date.now();
      const session = {
        id: randomUUID(),
        boardKey,
        title: 'New conversation',
        messages: [],
        created: now,
        updated: now,
      };
      // It has to be in the state before the save, which takes the order from there: a
      // conversation that isn't in the order isn't written.
      (await load(owner)).state.sessions.unshift(session);
      await save(owner, session);
      return session;
    },
    // Moves the file away if it was found damaged; a readable history is left as it is, and other
    // failures are thrown on. The failed reading is no longer kept, so the next load finds no file
    // and starts with an empty state.
    async beginAnew(owner) {
      // It may have been the key store that was locked.
      const failure = await load(owner).then(
        () => undefined,
        (error) => error,
      );
      if (!failure) return;
      if (failure.code !== 'HISTORY_DAMAGED') throw failure;
      await rename(pathOf(owner), pathOf(owner).replace(/\.enc$/, `.damaged-${Date.now()}`));
    },
    async get(owner, id) {
      const session = (await load(owner)).state.sessions.find((session) => session.id === id);
      if (!session) throw new Error('Conversation not found for this account.');
      return session;
    },
  };
}

/**
 * `write` remembers which long texts the file's keeper has, and `changed` which conversations it
 * still needs. Both have to agree with what `StateFile` holds, since a number it doesn't know
 * makes the save fail.
 */
function saver(state: OwnerState, file: Pick<StateFile, 'write'>, changed: Set<StoredConversation>): Kept['save'] {
  const mark = randomUUID();
  let write = conversationWriter(mark);

  const save = oneForAll(async () => {
    const { sessions, ...rest } = state;
    const order = sessions.map(({ id }) => id);
    // The conversations become text here, and the set is emptied before anything is awaited. One
    // that is changed during the writing is therefore added again and goes out with the following
    // save.
    const news = { mark, order, rest, changed: [...changed].map((session) => ({ id: session.id, ...write(session) })) };
    changed.clear();
    try {
      await file.write(news);
    } catch (error) {
      // Nobody knows what it has now.
      write = conversationWriter(mark);
      // Together with the new writer, which knows no texts, this makes the next save complete:
      // each conversation with all of its long texts. Numbers start at 1 again, which does no harm
      // because their texts come along and replace the old ones.
      for (const session of sessions) changed.add(session);
      throw error;
    }
  });
  return (...sessions) => {
    for (const session of sessions) changed.add(session);
    return save();
  };
}

/** Nobody knows what came of calls that the end of the application has cut short. Answers the conversations with such. */
function markInterrupted({ sessions }: OwnerState): StoredConversation[] {
  // The filter also changes what it looks at: messages and jobs alike get their new status before
  // the conversation is judged.
  return sessions.filter(({ messages, jobs = {} }) => {
    const calls = messages.filter(({ role, status }) => role === 'tool' && status === 'running');
    const open = Object.values(jobs).filter(({ status }) => status === 'awaiting' || status === 'running');
    for (const cut of [...calls, ...open]) cut.status = 'interrupted';
    return calls.length + open.length > 0;
  });
}

/**
 * Answers nothing for another owner's conversation or one without a usable id or list of turns.
 * Text that isn't JSON throws, which the caller takes as nothing, too.
 */
function earlierConversation(owner: string, text: string): StoredConversation | undefined {
  const { owner: of, id, turns, draft, at } = fields(JSON.parse(text));
  if (of !== owner || !isText(id) || !isList(turns)) return undefined;
  const known = turns.map(fields) as {
    prompt?: string;
    answer?: string;
    outcome?: string;
    at: number;
    permissions?: NonNullable<Message['permissions']>;
  }[];
  // Each turn becomes a question and an answer with the same time. An answer `Here.` with the
  // outcome `Placed.` reads `Here.`, then on a new line `Application result: Placed.`
  const messages = known.flatMap(({ prompt = '', answer = '', outcome, at: time, permissions }): Message[] => {
    const rest = { time, ...(permissions && { permissions }) };
    const result = outcome ? `\nApplication result: ${outcome}` : '';
    return [
      { id: randomUUID(), role: 'user', text: prompt, ...rest },
      { id: randomUUID(), role: 'assistant', text: answer + result, ...rest },
    ];
  });
  // The id is made from owner and old id, so importing again gives the same one, while two owners
  // with an equal old id get different ones. The null character keeps the pair `ab`, `c` apart
  // from `a`, `bc`.
  return {
    id: `legacy-${sha256(`${owner}\0${id}`).slice(0, 24)}`,
    boardKey: id,
    title: startOf(known[0]?.prompt ?? 'Previous conversation', 55),
    messages,
    draft: isText(draft) ? draft : '',
    created: known[0]?.at ?? Number(at),
    updated: Number(at),
    importedLegacyId: id,
  };
}

/**
 * Starts the worker with the first question and keeps it for the later ones. After an exit the
 * next question starts another, which holds no texts; the save that meets this fails, and the one
 * after it sends everything.
 */
function inThread(path: string, key: Uint8Array): Pick<StateFile, 'read' | 'write'> {
  let worker: Worker | undefined;
  const start = (): Worker => {
    const thread = new Worker(new URL('./state-worker.js', import.meta.url), { workerData: { path, key } });
    // It can die for want of memory, also while nobody waits for it.
    return thread.on('error', console.error).once('exit', () => (worker = undefined));
  };
  // Answers don't say which question they belong to, so one question has to be settled before the
  // next is asked: reading ends before there is a `save`, and saves take turns.
  const asked = <Answer>(question: StateNews | 'read', hear: (answer: StateWorkerAnswer) => Answer | undefined) =>
    new Promise<Answer>((resolve, reject) => {
      const thread = (worker ??= start());
      const end = (settle: () => void) => {
        // The worker outlives the question, so its listeners would pile up, and an old one would
        // hear later answers.
        thread.off('message', listen).off('exit', stop);
        // It ends with the application, which waits for the saves themselves.
        thread.unref();
        settle();
      };
      const fail = (error: unknown) => end(() => reject(error));
      const stop = () => fail(new Error('The conversations could not be saved.'));
      const listen = (answer: StateWorkerAnswer) => {
        if ('error' in answer) return fail(new Error(answer.error));
        const result = hear(answer);
        if (result !== undefined) end(() => resolve(result));
      };
      thread.on('message', listen).on('exit', stop);
      // Keeps the process alive until the answer is there, even if the worker was released after
      // an earlier question.
      thread.ref();
      thread.postMessage(question);
    });

  return {
    // Passes on the whole answer, not its `state`: that is undefined when there is no file yet,
    // which `asked` would take for no answer and wait on.
    read: async () => (await asked('read', (answer) => ('state' in answer ? answer : undefined))).state,
    write: async (news) => void (await asked(news, (answer) => ('saved' in answer ? answer : undefined))),
  };
}
