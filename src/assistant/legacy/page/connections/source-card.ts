// A mailbox or a Dropbox that the online service has linked: the card shows what the service says, whenever the user comes
// back from the browser.

import { sentence } from '../../../../bridge/bridge.ts';
import { make } from '../../../../page/elements.ts';
import { type Card, type CardName, connectionRow, type Strip, workButton } from './card.ts';

type Linked = { linked: boolean; email: string };

export type SourceCard = {
  card: Card;
  /** Whether it is linked, as far as is known. */
  isLinked(): boolean;
  refresh(): Promise<void>;
  /** A button of the card: what fails says so at the card's end. What it answers is said there, too. */
  button(label: string, work: () => Promise<unknown>): HTMLButtonElement;
  /** Asks once more before an account is unlinked. */
  confirm(question: readonly (Node | string)[], unlink: () => Promise<string | undefined>): void;
  dispose(): void;
};

export function sourceCard<Status extends Linked>(
  strip: Strip,
  provider: CardName,
  setting: {
    load(): Promise<Status>;
    refreshLabel: string;
    /** What stands in the card above its last button. */
    paint(status: Status): readonly (Node | string)[];
    /** The same where nobody could say. */
    paintFailed(): readonly (Node | string)[];
  },
): SourceCard {
  const card = connectionRow(strip, provider);
  const { body } = card;
  const message = make('p', { role: 'status' });
  const listening = new AbortController();
  const { signal } = listening;
  let isLinked = false;
  let refreshing: Promise<void> | undefined;

  const source: SourceCard = {
    card,
    isLinked: () => isLinked,
    refresh: () => (refreshing ??= load().finally(() => (refreshing = undefined))),
    button: (label, work) => workButton(label, message, work, () => card.expand(true)),
    confirm(question, unlink) {
      const box = make('div', { className: 'assistant-confirm' }, ...question);
      const cancel = make('button', { type: 'button', onclick: () => box.remove() }, 'Cancel');
      box.append(cancel, source.button('Unlink', unlink));
      body.querySelector('.assistant-confirm')?.remove();
      message.before(box);
    },
    dispose: () => listening.abort(),
  };
  const refresh = source.button(setting.refreshLabel, () => source.refresh());

  async function load(): Promise<void> {
    try {
      const status = await setting.load();
      if (signal.aborted) return;
      isLinked = status.linked;
      if (isLinked) message.textContent = '';
      card.linked(isLinked);
      body.replaceChildren(...setting.paint(status), refresh, message);
    } catch (error) {
      if (signal.aborted) return;
      isLinked = false;
      card.linked(false);
      message.textContent = sentence(error);
      body.replaceChildren(...setting.paintFailed(), message);
      card.expand(true);
    }
  }

  addEventListener('focus', () => void source.refresh(), { signal });
  void source.refresh();
  return source;
}

export const note = (text: string): HTMLElement => make('p', { className: 'hint' }, text);
