// What the board's page asks about hosted boards.

import type { BoardOpener } from '../../boards/core/opening.ts';
import { answerActions } from '../../core/answers.ts';
import { hostingMembers } from '../bridge.ts';
import type { Collaboration } from './collaboration.ts';
import { requireHostable } from './hosted-media.ts';

export function answerHosting(collaboration: Collaboration, opener: Pick<BoardOpener, 'openUntitled'>): void {
  answerActions(hostingMembers.collaborate, {
    host: (data) => collaboration.host(data),
    join: (data) => opener.openUntitled(() => collaboration.join(data)),
    resume: () => opener.openUntitled(() => collaboration.resume()),
    admit: (id) => requireHostable(id),
    publish: (edit) => collaboration.publish(edit),
    invite: (data) => collaboration.invite(data),
    storage: () => collaboration.storage(),
    cleanup: (ids) => collaboration.cleanup(ids),
    leave: () => collaboration.leave(),
    stop: () => collaboration.stop(),
  });
}
