// What the user decides when changes to a team board never reached the service, or when that can't be reached.

import type { ShowDialog } from '../../chrome/core/message-box.ts';
import { isolated } from '../../model/isolated.ts';
import type { HostWindow } from '../../platform/host.ts';
import type { RecoveryChoice, RecoveryQuestion } from './cloud-scenes.ts';

/**
 * The order of `answers` is the order of the buttons: the first is the default, and the last has
 * to be `cancel`, since closing the dialog counts as that one.
 */
type Case = { message: string; answers: Partial<Record<RecoveryChoice, string>> };

const offlineCase: Case = {
  message: 'Your local changes are safe. The saved online version could not be reached.',
  answers: { local: 'Open recovery copy', cancel: 'Cancel' },
};
/**
 * Shares the answers of `offlineCase`: here too there is no online version to open, so `server`
 * isn't offered.
 */
const lostCase: Case = {
  ...offlineCase,
  message: 'The online service no longer has this board. It may have gone back to an older copy.',
};
const resumeCase: Case = {
  message: 'An upload was interrupted. Recover your latest local changes, or open the version already saved online.',
  answers: { recover: 'Recover changes', server: 'Open saved board', cancel: 'Cancel' },
};
const otherCase: Case = {
  message:
    'Local changes were not uploaded, and the saved online version may be different. Open a separate recovery copy to keep both versions.',
  answers: { local: 'Open recovery copy', server: 'Open saved board', cancel: 'Cancel' },
};

/** Stands there while a board doesn't come, until `heard`. Answers once the user no longer wants it. */
export const waitingQuestion =
  (parent: () => HostWindow, showDialog: ShowDialog) =>
  async (who: string, heard: AbortSignal | undefined): Promise<null> => {
    const [title, message, detail] = ['Opening board', `${who} doesn’t answer.`, 'The board opens as soon as it does.'];
    await showDialog(parent(), { title, message, detail, buttons: ['Cancel'], isUnasked: true }, heard);
    // Cancel is the only button, so what the dialog answered makes no difference.
    return null;
  };

export const recoveryQuestions =
  (parent: () => HostWindow, showDialog: ShowDialog) =>
  async (
    { name, offline, isLost, canResume, completeCache, hasNone }: RecoveryQuestion,
    signal?: AbortSignal,
  ): Promise<RecoveryChoice> => {
    // This comes before the cases below, as there is nothing to choose between: however the wait
    // ends, the answer is `cancel`.
    if (hasNone) {
      await waitingQuestion(parent, showDialog)('The online service', signal);
      return 'cancel';
    }
    // The first that holds wins: a lost board is told as lost even when `offline` is set too, and
    // `canResume` counts only while the service has the board and can be reached.
    const { message, answers } = isLost ? lostCase : offline ? offlineCase : canResume ? resumeCase : otherCase;
    // `undefined` and `false` differ here: without a value the text speaks of a backup, with
    // `false` of a snapshot that lacks some files.
    const known =
      completeCache === undefined
        ? 'A portable backup has been preserved.'
        : completeCache
          ? 'A complete local snapshot and its original media are available.'
          : 'A local snapshot is available, without the files that haven’t reached this computer.';
    const next = canResume
      ? 'Recovered changes will retry saving to this team board.'
      : 'The recovery copy will open as a local scene without replacing the team board.';
    // Keys and values of an object come in the same order, so the number of a button is also the
    // place of its choice in this list.
    const choices = Object.keys(answers) as RecoveryChoice[];
    const question = {
      ...{ title: `Recover ${isolated(name)}`, message, detail: `${known} ${next}` },
      ...{ buttons: Object.values(answers), defaultId: 0, cancelId: choices.length - 1 },
      // It comes after some seconds, in which the user may have begun to write in the chat.
      isUnasked: !!signal,
    };
    const { response } = await showDialog(parent(), question, signal);
    // In `resumeCase`, response 1 is "Open saved board" and gives `server`. A number that belongs
    // to no button counts as `cancel`.
    return choices[response] ?? 'cancel';
  };
