// What the panel is connected to: the accounts that it may read, and the models of the user's own.

import { call } from '../../../../page/results.ts';
import type { Connections as Known } from '../../requests.ts';
import { type CardName, connectionStrip } from './card.ts';
import { dropboxCard } from './dropbox-card.ts';
import { type KeyCard, keyCard } from './key-cards.ts';
import { mailCard } from './mail-card.ts';

export type Connections = ReturnType<typeof connectionCards>;

/** `changed` hears whenever there is news of the models. */
export function connectionCards(changed: () => void) {
  const strip = connectionStrip();
  const mail = mailCard(strip);
  const dropbox = dropboxCard(strip);
  let known: Known | undefined;
  let keys: KeyCard[] = [];

  async function refresh(): Promise<void> {
    known = await call(board.ai('status'));
    if (!keys.length) keys = (['openai', 'anthropic'] as const).map((provider) => keyCard(strip, provider, refresh));
    for (const card of keys) card.draw(known);
    changed();
  }

  return {
    element: strip.element,
    refresh,
    changed,
    isConnected: () => known?.connected === true,
    usesMail: mail.isUsed,
    useMail: mail.use,
    toggleMail: () => mail.toggle.click(),
    /** Opens the settings of the models. */
    choose(): void {
      strip.cards.get('chatgpt')?.open();
      keys[0]?.model.focus();
    },
    /** Opens the card that the action of a failure names. */
    openFor(action: string): void {
      const model = known?.provider === 'anthropic' ? 'anthropic' : 'chatgpt';
      const names: Record<string, CardName> = { 'gmail-settings': 'gmail', 'dropbox-settings': 'dropbox' };
      strip.cards.get(names[action] ?? model)?.open();
    },
    dispose(): void {
      mail.dispose();
      dropbox.dispose();
    },
  };
}
