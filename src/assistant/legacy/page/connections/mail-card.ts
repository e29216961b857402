// Gmail: whether it is linked, and whether the next request may read it.

import { make } from '../../../../page/elements.ts';
import { call } from '../../../../page/results.ts';
import type { AssistantFailure } from '../../../failure.ts';
import type { Strip } from './card.ts';
import { note, type SourceCard, sourceCard } from './source-card.ts';

/**
 * Keeps the user's wish to use mail apart from the state of the link. Both are needed before a
 * request may read mail.
 */
export function mailCard(strip: Strip) {
  let isUsed = false;
  const use = make('input', { type: 'checkbox', ariaLabel: 'Use email for this request' });
  use.addEventListener('change', () => (isUsed = use.checked));
  // Setting checked from code fires no change event, so the box and the variable are set together.
  const setUsed = (value: boolean): void => {
    isUsed = use.checked = value;
  };

  // The call only begins the authorization. The text given as then tells the user how to go on.
  const link = (label: string, then: string) =>
    source.button(label, async () => {
      await call(board.ai('email-link'));
      return then;
    });
  const unlink = () =>
    source.button('Unlink email…', async () => {
      const question = [make('strong', {}, 'Unlink email?'), note('Assistant will lose access to this inbox.')];
      // The account is unlinked only by this callback, once the question is confirmed.
      source.confirm(question, async () => {
        const { revoked } = await call(board.ai('email-unlink'));
        // Cleared before the refresh, so the wish is gone even if the refresh fails.
        setUsed(false);
        await source.refresh();
        return revoked
          ? undefined
          : 'Unlinked from Quillfen. Remove the remaining grant in your Google Account connections.';
      });
    });

  // link and unlink read source only when a paint calls them, so nothing may be painted before
  // this call returns.
  const source: SourceCard = sourceCard(strip, 'gmail', {
    load: () => call(board.ai('email-status')),
    refreshLabel: 'Refresh connection',
    paint({ linked, email, configured, driveConnected }) {
      // Takes the box away and clears its tick, so an account linked later starts unused.
      if (!linked) {
        source.card.use.replaceChildren();
        setUsed(false);
        return [
          note('Find project details in your inbox.'),
          link('Link email', 'Complete Google authorization, then return here.'),
          note(configured ? 'Gmail · Read-only access' : 'Gmail connection setup is pending.'),
        ];
      }
      // The same input goes into a new label at each paint, so its tick outlasts a refresh.
      source.card.use.replaceChildren(make('label', {}, use, 'Use email'));
      const allow = 'Allow Drive access in Google, then refresh this connection.';
      return [
        make('p', {}, email),
        note(driveConnected ? 'Read-only Gmail and Drive access' : 'Read-only Gmail access'),
        ...(driveConnected ? [] : [link('Allow Drive imports', allow)]),
        unlink(),
      ];
    },
    // A status that couldn't be read counts as no permission: the box goes and the wish is
    // cleared.
    paintFailed() {
      source.card.use.replaceChildren();
      setUsed(false);
      return [note('Sign in to Quillfen to connect Gmail.')];
    },
  });

  return {
    toggle: source.card.toggle,
    // Checked anew at each call, so a lost link counts at once, whatever the box says.
    isUsed: () => source.isLinked() && isUsed,
    /** Fails where the mailbox is wanted and not linked. */
    async use(value: boolean): Promise<void> {
      // Refreshes first, so that the check below sees an account linked since the last look.
      // Turning the use off needs neither step.
      if (value) await source.refresh();
      if (value && !source.isLinked()) throw Object.assign(new Error('Link Gmail first.'), { failure: notLinked });
      setUsed(value);
    },
    dispose: source.dispose,
  };
}

/**
 * Travels on the error as its failure. The action is the name that openFor in the connections
 * turns into the Gmail card.
 */
const notLinked: Partial<AssistantFailure> = {
  title: 'Connect Gmail to run this widget',
  message: 'The requested Gmail account is not linked or could not be checked.',
  next: 'Open Gmail settings, connect or refresh the account, then run the button again.',
  action: 'gmail-settings',
};
