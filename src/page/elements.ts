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
