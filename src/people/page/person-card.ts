// The card of a person: it opens while the pointer rests on a name or a picture, and offers what can be done with them.

import { openList } from '../../page/announcement.ts';
import { button } from '../../page/dialog.ts';
import { make } from '../../page/elements.ts';
import { placeBeside } from '../../page/floating.ts';
import { signedIn } from './news.ts';
import { openProfile, type Place, writers } from './profile.ts';

export type Person = { readonly id: string; readonly name: string };

/** What else can be done with somebody on a board or in a conversation, such as calling them. */
export type PersonAction = {
  readonly label: string;
  fits(person: Person, place: Place): boolean;
  act(person: Person, place: Place): unknown;
};
export const personActions = openList<PersonAction>();

/** In milliseconds. */
const [untilShown, untilHidden] = [250, 350];

type Card = { readonly element: HTMLElement; readonly anchor: HTMLElement };
let card: Card | undefined;
let showing = 0;
let hiding = 0;

export function bindPersonCard(anchor: HTMLElement, person: Person, place: Place): void {
  const soon = (): void => {
    clearTimeout(showing);
    if (card?.anchor === anchor) clearTimeout(hiding);
    else showing = window.setTimeout(() => anchor.isConnected && showPersonCard(anchor, person, place), untilShown);
  };
  // Not what comes to lie under a pointer that rests: whoever writes meanwhile would find the card in his way.
  for (const type of ['pointermove', 'focus']) anchor.addEventListener(type, soon);
  for (const type of ['pointerleave', 'blur']) anchor.addEventListener(type, hideSoon);
}

function showPersonCard(anchor: HTMLElement, person: Person, place: Place): void {
  hidePersonCard();
  const row = (label: string, act: () => unknown): HTMLElement => {
    const choose = (): unknown => {
      hidePersonCard();
      return act();
    };
    return button(label, choose, { className: 'vq-menu-row', role: 'menuitem' });
  };
  const isOther = person.id !== signedIn();
  const more = isOther ? [...personActions].filter(({ fits }) => fits(person, place)) : [];
  const element = make(
    'div',
    { className: 'vq-menu-surface person-card', role: 'menu', ariaLabel: person.name || 'Teammate', popover: 'manual' },
    make('strong', { className: 'menu-name one-line', dir: 'auto' }, person.name || 'Teammate'),
    row('View profile', () => openProfile(person.id, place)),
    ...(isOther ? [...writers].map((write) => row('Direct message', () => write(person.id))) : []),
    ...more.map(({ label, act }) => row(label, () => act(person, place))),
  );
  element.addEventListener('pointerenter', () => clearTimeout(hiding));
  element.addEventListener('pointerleave', hideSoon);
  element.addEventListener('focusin', () => clearTimeout(hiding));
  element.addEventListener('focusout', hideSoon);
  // Within an open dialog, or it could not be used.
  (anchor.closest('dialog[open]') ?? document.body).append(element);
  element.showPopover();
  placeBeside(element, anchor, { gap: 4 });
  card = { element, anchor };
  addEventListener('keydown', leave, true);
}

export function hidePersonCard(): void {
  clearTimeout(showing);
  clearTimeout(hiding);
  if (!card) return;
  removeEventListener('keydown', leave, true);
  card.element.remove();
  card = undefined;
}

function hideSoon(): void {
  clearTimeout(showing);
  clearTimeout(hiding);
  hiding = window.setTimeout(hidePersonCard, untilHidden);
}

/** Before anybody else's keys: it would close what the card stands on. */
function leave(event: KeyboardEvent): void {
  if (event.key !== 'Escape' || !card) return;
  event.preventDefault();
  event.stopPropagation();
  const { anchor } = card;
  hidePersonCard();
  anchor.focus({ preventScroll: true });
  // The focus alone would bring it back.
  clearTimeout(showing);
}
