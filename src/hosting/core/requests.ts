// What the board's page asks about hosted boards.

import { join } from 'node:path';
import { inBackground } from '../../boards/core/in-background.ts';
import { putAside } from '../../boards/core/last-copy.ts';
import { type OpenBoard, openBoard } from '../../boards/core/open-board.ts';
import type { BoardOpener } from '../../boards/core/opening.ts';
import { recoveryFolder } from '../../boards/core/recovery.ts';
import { autosaveFile, nameOfCopy, untitled } from '../../boards/core/recovery-startup.ts';
import { areRelated, lacks } from '../../boards/core/revisions.ts';
import { queueWrite } from '../../boards/core/write-queue.ts';
import { answerActions } from '../../core/answers.ts';
import { hostingMembers } from '../bridge.ts';
import type { HostedBoard } from '../requests.ts';
import type { Collaboration } from './collaboration.ts';
import { requireHostable } from './hosted-media.ts';

export type HostingParts = {
  profile: string;
  collaboration: Collaboration;
  opener: Pick<BoardOpener, 'openUntitled' | 'openOwn'>;
  /** Tells the user of a recovery copy. */
  tellKept(name: string): void;
};

export function answerHosting({ profile, collaboration, opener, tellKept }: HostingParts): void {
  /** What a board without a file was as it began to be hosted. Its tables stay as they are until that ends. */
  const untitledFile = join(profile, 'shared-own.pelliton');

  /** The board that was shared last. Should it get a file later, that is where it goes on. */
  let last: OpenBoard | undefined;

  const keepUntitled = (from = autosaveFile(profile)) => inBackground([untitledFile], 'keepAs', from, untitledFile);
  async function ownFile(): Promise<string | undefined> {
    last = openBoard();
    if (last.path) return last.path;
    return (await queueWrite(() => keepUntitled())) ? untitledFile : undefined;
  }

  /** Of the board that was joined last: copies of it are found by that. */
  let name: string = untitled;
  async function openShared(find: () => Promise<HostedBoard | null>): Promise<HostedBoard | null> {
    const board = await opener.openUntitled(find);
    if (!board) return null;
    name = board.name;
    if (!openBoard().path) openBoard().copyOf = name;
    return board;
  }

  answerActions(hostingMembers.collaborate, {
    host: async (data) => collaboration.host(data, await ownFile()),
    join: (data) => openShared(() => collaboration.join(data)),
    resume: () =>
      openShared(async () => {
        const board = await collaboration.resume();
        if (!board) return null;
        const { hosting, own: known } = collaboration.session ?? {};
        const file = hosting ? (last?.path ?? known) : undefined;
        const base = file && (await collaboration.base(board.id));
        if (base && file === untitledFile) {
          await putAside(profile);
          const copy = await inBackground([untitledFile], 'copyFrom', profile, base.has);
          if (copy) await keepUntitled(copy);
        }
        const there = file && (await inBackground([file], 'knownFile', file));
        // Without the file there is still all that the others have. Another board may lie there by now.
        const isHis = there && (!base || areRelated(there.has, base.has));
        const own = isHis && (await opener.openOwn(file, file === untitledFile).catch(() => undefined));
        if (!own) return board;
        last = openBoard();
        // What he had never seen on it he can't have deleted.
        const isWhole = base && lacks(last.revisions, base.has) !== 'work';
        return { ...board, own, base: isWhole ? base.scene : undefined };
      }),
    known: () =>
      collaboration.known(openBoard() === last && !last.path ? untitledFile : (openBoard().path ?? undefined)),
    same: (pairs) => collaboration.same(pairs),
    async keepOwn(): Promise<true> {
      const { path } = openBoard();
      if (!path) return true;
      const copy = nameOfCopy(path) ?? name;
      await queueWrite(() => inBackground([path], 'preserveRecovery', path, recoveryFolder(profile), copy));
      tellKept(copy);
      return true;
    },
    admit: (id) => requireHostable(id),
    publish: (edit) => collaboration.publish(edit),
    bring: (id) => collaboration.bring(id),
    retry: (id) => collaboration.retry(id),
    look: (ids) => collaboration.look(ids),
    invite: (data) => collaboration.invite(data),
    storage: () => collaboration.storage(),
    cleanup: (ids) => collaboration.cleanup(ids),
    leave: () => collaboration.leave(),
    stop: () => collaboration.stop(),
  });
}
