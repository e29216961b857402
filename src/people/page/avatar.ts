// The round picture of a person, or the initials of a name without one.

import { make } from '../../page/elements.ts';
import { initials } from '../../text/initials.ts';

export type Pictured = { readonly name?: string; readonly avatar?: string };

const shown = new WeakMap<HTMLElement, string>();

/** Writes what differs, and keeps the element's other classes. */
export function drawAvatar(element: HTMLElement, { name = '', avatar = '' }: Pictured, isOnline = false): void {
  const next = avatar || initials(name) || '?';
  if (shown.get(element) !== next) {
    shown.set(element, next);
    element.classList.add('avatar');
    // The name stands beside it.
    const picture = avatar ? make('img', { src: avatar, alt: '', draggable: false }) : make('span', {}, next);
    picture.ariaHidden = 'true';
    element.replaceChildren(picture);
  }
  const dot = element.querySelector(':scope > .online');
  if (isOnline && !dot) element.append(make('i', { className: 'online', role: 'img', ariaLabel: 'Online' }));
  else if (!isOnline) dot?.remove();
}

export function avatar(person: Pictured): HTMLElement {
  const element = make('span');
  drawAvatar(element, person);
  return element;
}
