// Test users, as this application has to do with them: it looks after them, or shows what one of them sees.

import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Canvas } from '../../boards/core/canvas.ts';
import type { ServiceAddress } from '../../cloud/core/service-address.ts';
import type { Session } from '../../cloud/core/session.ts';
import { answerActions, askPage } from '../../core/answers.ts';
import { spoken } from '../../core/file-failure.ts';
import { succeeds } from '../../model/succeeds.ts';
import type { Host } from '../../platform/host.ts';
import { testUserHost, type View } from '../../test-users/core/test-user-host.ts';
import { infoFile, type ViewMessage, viewProcesses } from '../../test-users/core/view-process.ts';
import { boardBridge } from '../board-bridge.ts';

type Parts = {
  host: Pick<Host, 'secrets' | 'quit'>;
  app: string;
  profile: string;
  address: ServiceAddress;
  session: Session;
  canvas: Canvas;
  showBoard(id: string): Promise<boolean>;
  hasPending(): boolean;
};

/** Whose view this is; nothing in the application of somebody real. */
function viewedUser(profile: string): View['user'] | undefined {
  const isView = process.env['QUILLFEN_TEST_USER_VIEW'] === '1' && existsSync(infoFile(profile));
  return isView ? JSON.parse(readFileSync(infoFile(profile), 'utf8')) : undefined;
}

const tellOwner = (message: ViewMessage): void => void process.send?.(message, () => {});

export function answerTestUserRequests(parts: Parts): { started(): void } {
  const { host, app, profile, address, session, canvas, showBoard, hasPending } = parts;
  const user = viewedUser(profile);
  const tell = (member: { channel: string }, news: unknown): void => canvas.window().tell(member.channel, news);

  answerActions(
    boardBridge.testUsers,
    testUserHost({
      ...{ profile, secrets: host.secrets, api: session.api, showBoard, hasPending },
      processes: viewProcesses({
        ...{ profile, main: join(app, 'core/main.cjs'), origin: address.origin },
        comeBack: () => void canvas.show(),
      }),
      showRecord: (record) => tell(boardBridge.onTestUserRecord, record),
      view: user && {
        user,
        isSaved: () => askPage(canvas.window(), boardBridge.onTestUserReturn, undefined),
        leave() {
          tellOwner({ type: 'test-view-return' });
          canvas.allowClose(true);
          // The page hears first that it may go.
          setTimeout(() => void host.quit(), 50);
        },
      },
    }),
  );

  async function openBoard(id: string | undefined): Promise<void> {
    if (!id || !/^[\da-f-]{36}$/.test(id)) return;
    try {
      if (await showBoard(id)) tell(boardBridge.onTestUserBoard, {});
    } catch (error) {
      tell(boardBridge.onTestUserBoard, { error: spoken(error) });
    }
  }
  async function signIn(token: string): Promise<void> {
    if (!(await host.secrets.available())) throw new Error('Secure credential storage is required.');
    await session.keep(token);
    // The call itself checks whose token it is.
    await session.api('/api/me');
  }

  async function take(message: ViewMessage): Promise<void> {
    if (message.type === 'test-view-auth') {
      const isIn = await succeeds(signIn(message.token));
      // Also after a failure, which the page then shows.
      tell(boardBridge.onTestUserIdentity, null);
      if (isIn) await openBoard(message.boardId);
    }
    if (message.type === 'test-view-focus') {
      await openBoard(message.boardId);
      canvas.show();
    }
  }

  return {
    /** The canvas has loaded. */
    started() {
      if (!user) return;
      // One after the other: the board that the owner has chosen last is the one that stays.
      let taken = Promise.resolve();
      process.on('message', (message: ViewMessage) => {
        taken = taken.then(() => take(message)).catch(console.error);
      });
      // Its owner has gone.
      process.on('disconnect', () => canvas.window().close());
      tellOwner({ type: 'test-view-ready' });
    },
  };
}
