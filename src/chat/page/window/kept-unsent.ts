// What has been written and not sent stays when the application ends: whoever closes it while the service can't be
// reached finds his message again, still to be sent.

import { hearAll } from '../../../page/announcement.ts';
import { keep as keepText, kept, keptFields } from '../../../page/storage.ts';
import type { Unsent } from '../../snapshot.ts';
import { draftsChanged } from '../composer/drafts.ts';
import { heardOutgoing, type LocalMessage, outgoingChanged } from '../composer/outgoing.ts';
import { inboxChanged, inboxMember, memberChanged } from '../inbox.ts';
import { me, stateChanged } from '../state.ts';
import { keepCurrent, takeUnsent, unsent } from './snapshot.ts';

/** In milliseconds. */
const pause = 300;
const keyOf = (member: string): string => `chat-unsent:${member}`;

export function keepUnsent(): void {
  /** Whose words are here again. Before that, there would be nothing but new ones to keep. */
  let member: string | null = null;
  let isOther = false;
  /** What is being written in the chat's own window, and beside a call. */
  const elsewhere = new Map<string, Unsent>();
  const keep = (): void => {
    if (!member) return;
    const all = [...[...elsewhere.values()].filter((other) => other.member === member), unsent()];
    const drafts = Object.assign({}, ...all.map((each) => each.drafts));
    const text = JSON.stringify({ drafts, outgoing: all.flatMap((each) => each.outgoing) });
    if (text !== kept(keyOf(member))) keepText(keyOf(member), text);
  };
  const bringBack = (): void => {
    // While the inbox can't be read, a board still tells who this is; but not after somebody else has signed in.
    const known = inboxMember ?? (isOther ? null : (me ?? null));
    if (!known || known === member) return;
    member = known;
    const { drafts = {}, outgoing = [] } = keptFields(keyOf(member)) as Partial<Unsent>;
    takeUnsent({ member, drafts, outgoing });
  };
  memberChanged.hear(() => {
    member = null;
    isOther = true;
  });
  hearAll([inboxChanged, stateChanged], bringBack);
  keepCurrent([draftsChanged, outgoingChanged], pause, () => {
    bringBack();
    keep();
  });
  board.onUnsentElsewhere(({ window, unsent }) => {
    if (unsent) elsewhere.set(window, unsent);
    else elsewhere.delete(window);
    heardOutgoing(window, (unsent?.outgoing ?? []) as LocalMessage[]);
    keep();
  });
  addEventListener('pagehide', keep);
}
