// Elements by their ids, and new ones: pages may not parse markup, and so much of it is tag, properties, children.

/** An element that the page's markup holds. */
export const byId = <E extends HTMLElement>(id: string): E => document.getElementById(id) as E;

/** `make('button', { title: 'Close', onclick: close }, '×')`; ARIA attributes are properties too (`ariaLabel`). */
export function make<Tag extends keyof HTMLElementTagNameMap>(
  tag: Tag,
  properties: Partial<HTMLElementTagNameMap[Tag]> = {},
  ...children: (Node | string)[]
): HTMLElementTagNameMap[Tag] {
  const element = Object.assign(document.createElement(tag), properties);
  element.append(...children);
  return element;
}

/** Writes what differs. For what is written anew the browser works as if it had changed. */
export function update<E extends Node>(element: E, properties: Partial<E>): void {
  for (const [name, value] of Object.entries(properties) as [keyof E, E[keyof E]][])
    if (element[name] !== value) element[name] = value;
}

/** Ends loading an image that isn't in the page. One that loses its `src` there would stay in memory for ever. */
export function unload(image: HTMLImageElement): void {
  image.src = '';
}

/** Takes a player's file away. Without a word of that, its decoder would stay open. */
export function closePlayer(player: HTMLMediaElement): void {
  player.removeAttribute('src');
  player.load();
}

/**
 * Gives an element a class, or takes it away. Most of what is on a board has none of them, and a `classList` that was
 * once asked for stays in memory as long as the element.
 */
export function setClass(element: Element, name: string, isOn: boolean): void {
  if (element.matches(`.${name}`) !== isOn) element.classList.toggle(name, isOn);
}

/** Like `document.querySelector`, but past what lies on the board: that can be thousands of elements. */
export function findBesideBoard<E extends HTMLElement>(selector: string): E | null {
  const board = document.getElementById('world');
  const find = (parent: Element): Element | null => {
    for (const child of parent.children) {
      if (child === board) continue;
      if (child.matches(selector)) return child;
      const found = child.contains(board) ? find(child) : child.querySelector(selector);
      if (found) return found;
    }
    return null;
  };
  return find(document.body) as E | null;
}

/** Hears each press beside the elements of that selector, before what is pressed does. */
export function hearBeside(selector: string, pressed: () => unknown): void {
  const hear = ({ target }: Event): unknown => (target instanceof Element && target.closest(selector)) || pressed();
  addEventListener('pointerdown', hear, true);
}

/** Hears what is dragged over an element. "dragover" alone comes up to 0.3 s late, and a drop before it would be lost. */
export function hearDrag(element: EventTarget, over: (event: DragEvent) => void): void {
  for (const type of ['dragenter', 'dragover']) element.addEventListener(type, over as EventListener);
}
