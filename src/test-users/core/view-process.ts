// The application a second time, with the eyes of a test user: in a profile folder of its own, and in touch with the one
// that has started it.

import { type ChildProcess, spawn } from 'node:child_process';
import { mkdir } from 'node:fs/promises';
import { join } from 'node:path';
import { writeMetadata } from '../../core/json-file.ts';

/** What the two tell each other. */
export type ViewMessage =
  /** Its canvas has loaded. */
  | { type: 'test-view-ready' }
  | { type: 'test-view-auth'; token: string; boardId?: string }
  | { type: 'test-view-focus'; boardId?: string }
  /** Everything is saved, and it ends. */
  | { type: 'test-view-return' };

type View = {
  readonly child: ChildProcess;
  /** Its canvas has loaded. */
  isReady: boolean;
  /** To be opened by then. */
  boardId: string | undefined;
};
type Grant = { user: { id: string; name: string }; token: string };
type Options = {
  profile: string;
  /** The built application. */
  main: string;
  /** Where the online service is. */
  origin(): Promise<string>;
  /** The owner's own window is to come back. */
  comeBack(): void;
};

export const infoFile = (profile: string): string => join(profile, 'test-user-view.json');

export function viewProcesses({ profile, main, origin, comeBack }: Options) {
  const running = new Map<string, View>();

  async function start({ user, token }: Grant, boardId: string | undefined): Promise<string> {
    const folder = join(profile, 'test-user-views', user.id);
    await mkdir(folder, { recursive: true, mode: 0o700 });
    await writeMetadata(infoFile(folder), user);
    const { QUILLFEN_QA_CHILD_DEBUG_PORT: port = '', PELLITON_TEST_PROFILE: isTest, ...env } = process.env;
    const child = spawn(
      process.execPath,
      [...process.execArgv, main, ...(isTest && /^\d{4,5}$/.test(port) ? [`--remote-debugging-port=${port}`] : [])],
      {
        env: {
          ...env,
          PELLITON_TEST_PROFILE: folder,
          QUILLFEN_TEST_USER_VIEW: '1',
          QUILLFEN_SERVICE: await origin(),
          // The owner's application looks after these.
          QUILLFEN_UPDATES: '',
        },
        stdio: ['ignore', 'ignore', 'ignore', 'ipc'],
        windowsHide: true,
      },
    );
    const view: View = { child, isReady: false, boardId };
    running.set(user.id, view);
    const forget = (): void => {
      if (running.get(user.id) === view) running.delete(user.id);
    };
    child.on('message', (message: ViewMessage) => {
      if (message.type === 'test-view-return') comeBack();
      if (message.type !== 'test-view-ready') return;
      view.isReady = true;
      tell(child, { type: 'test-view-auth', token, ...(view.boardId && { boardId: view.boardId }) });
    });
    child.on('error', forget);
    child.on('exit', () => {
      forget();
      if (view.isReady) comeBack();
    });
    return folder;
  }

  return {
    /** Answers false when no view of this user runs. */
    focus(user: string, boardId: string | undefined): boolean {
      const view = running.get(user);
      if (view?.isReady) tell(view.child, { type: 'test-view-focus', ...(boardId && { boardId }) });
      else if (view) view.boardId = boardId ?? view.boardId;
      return !!view;
    },
    start,
  };
}

const tell = (child: ChildProcess, message: ViewMessage): void =>
  // Whoever has just ended hears nothing any more.
  void (child.connected && child.send(message, () => {}));
