// The fixed controls of the review, by their ids.

export const byId = <E extends HTMLElement = HTMLButtonElement>(id: string): E => document.getElementById(id) as E;

/** Writes an attribute or a text only if it differs: the transport follows every frame. */
export function say<E extends HTMLElement, P extends keyof E>(element: E, property: P, value: E[P]): void {
  if (element[property] !== value) element[property] = value;
}
