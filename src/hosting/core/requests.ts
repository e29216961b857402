// What the board's page asks about hosted boards.

import type { BoardOpener } from '../../boards/core/opening.ts';
import { answer } from '../../core/answers.ts';
import { boardBridge } from '../../shell/board-bridge.ts';
import type { HostingActions } from '../requests.ts';
import type { Collaboration } from './collaboration.ts';

type Answers = {
  readonly [Action in keyof HostingActions]: (
    data: HostingActions[Action][0],
  ) => HostingActions[Action][1] | Promise<HostingActions[Action][1]>;
};

export function answerHosting(collaboration: Collaboration, opener: Pick<BoardOpener, 'openUntitled'>): void {
  const answers: Answers = {
    host: (data) => collaboration.host(data),
    join: (data) => opener.openUntitled(() => collaboration.join(data)),
    resume: () => opener.openUntitled(() => collaboration.resume()),
    publish: (edit) => collaboration.publish(edit),
    invite: (data) => collaboration.invite(data),
    storage: () => collaboration.storage(),
    cleanup: (ids) => collaboration.cleanup(ids),
    leave: () => collaboration.leave(),
    stop: () => collaboration.stop(),
  };
  answer(boardBridge.collaborate, (action, data) => {
    if (!Object.hasOwn(answers, action)) throw new Error('Unknown collaboration action.');
    return answers[action as keyof HostingActions](data as never);
  });
}
