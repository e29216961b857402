// The strip of connections below the panel's head: one card for each, of which at most one is open.

import { isText } from '../../../../model/reading.ts';
import { button } from '../../../../page/dialog.ts';
import { make } from '../../../../page/elements.ts';
import { attempt, pressedOnce } from '../../../../page/results.ts';
import { markOf } from './marks.ts';

/**
 * The keys also name the cards in the map, the data-provider attribute and the ids of the bodies.
 */
export const providerNames = { gmail: 'Gmail', dropbox: 'Dropbox', chatgpt: 'ChatGPT', anthropic: 'Claude' } as const;
export type CardName = keyof typeof providerNames;

export type Card = {
  element: HTMLElement;
  row: HTMLElement;
  body: HTMLElement;
  /** Stands below the strip, also while the card is closed. */
  use: HTMLElement;
  toggle: HTMLButtonElement;
  expand(isOpen: boolean): void;
  /** Opens it as the user does. */
  open(): void;
  linked(isLinked: boolean): void;
};

/**
 * Shared by all cards of a panel. Through the map each card can close the others.
 */
export type Strip = { element: HTMLElement; cards: Map<CardName, Card> };

export const connectionStrip = (): Strip => ({
  element: make('div', { className: 'assistant-connections' }),
  cards: new Map(),
});

/**
 * Adds the card to the strip and the map, so the order of calls is the order on screen. Call it
 * once for each provider: a second call would repeat the id that aria-controls points to and
 * replace the card in the map.
 */
export function connectionRow({ element: strip, cards }: Strip, provider: CardName): Card {
  const name = providerNames[provider];
  const dot = make('span', { className: 'assistant-connection-dot', role: 'img' });
  const body = make('div', {
    ...{ id: `assistant-${provider}-details`, className: 'assistant-connection-body', hidden: true },
  });
  const toggle = make('button', {
    ...{ type: 'button', className: 'assistant-connection-toggle' },
    ...{ ariaLabel: `${name} options`, ariaExpanded: 'false' },
  });
  toggle.setAttribute('aria-controls', body.id);
  const row = make(
    'div',
    { className: 'assistant-connection-row' },
    ...[markOf(provider), make('span', {}, name), dot, toggle],
  );
  const use = make('div', { className: 'assistant-connection-use' });
  const element = make('div', { className: 'assistant-connection' }, row, body, use);
  element.dataset['provider'] = provider;
  strip.append(element);

  const card: Card = {
    ...{ element, row, body, use, toggle },
    expand(isOpen) {
      // Closing another card passes false, so this doesn't run on from card to card.
      if (isOpen) for (const other of cards.values()) if (other !== card) other.expand(false);
      body.hidden = !isOpen;
      toggle.ariaExpanded = String(isOpen);
    },
    // A click, not expand, so that listeners added to the toggle elsewhere run too, such as the
    // one that loads models. An open card stays as it is.
    open: () => body.hidden && toggle.click(),
    linked(isLinked) {
      dot.classList.toggle('linked', isLinked);
      dot.ariaLabel = `${name} ${isLinked ? 'connected' : 'not linked'}`;
    },
  };
  // Added before the card is handed out, so listeners added later find the body already opened or
  // closed.
  toggle.addEventListener('click', () => card.expand(!!body.hidden));
  // Gives the dot its label before anything is known of the account.
  card.linked(false);
  cards.set(provider, card);
  return card;
}

/** `message` says what came of the work. */
export function workButton(
  label: string,
  message: HTMLElement,
  work: () => Promise<unknown>,
  failed = (): void => {},
): HTMLButtonElement {
  const say = (text: string): void => void (message.textContent = text);
  const press = async (): Promise<void> => {
    // Only a text is shown as the outcome. Work that answers nothing leaves the message as it
    // stands, and failed runs when the attempt didn't succeed.
    const isDone = await attempt(say, async () => {
      const said = await work();
      // Or a refresh has said why it failed.
      if (isText(said)) say(said);
    });
    if (!isDone) failed();
  };
  return button(label, (from) => pressedOnce(from, press));
}
