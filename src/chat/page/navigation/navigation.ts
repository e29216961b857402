// The way between conversations: which of the two tabs is chosen, and what the list of conversations shows.

import { announcement } from '../../../page/announcement.ts';
import type { Tab } from '../../naming.ts';
import { context, contextChanged } from '../state.ts';

/** Only while there is no conversation that would decide it. */
let chosen: Tab | undefined;
export let isListOpen = false;
/** What is searched for in the list. */
export let query = '';

/** A conversation has come up that the user didn't choose: what he types isn't meant for whoever that is. */
export let isOffered = false;
export const setOffered = (offered: boolean): void => void (isOffered = offered);

export const navigationChanged = announcement();

export const tab = (): Tab => chosen ?? (context?.kind ? 'direct' : 'board');

export function navigate(next: { tab?: Tab; isListOpen?: boolean; query?: string }): void {
  chosen = next.tab ?? chosen;
  isListOpen = next.isListOpen ?? isListOpen;
  query = next.query ?? query;
  navigationChanged.tell();
}

contextChanged.hear(() => {
  chosen = undefined;
  isListOpen = isOffered = false;
  navigationChanged.tell();
});
