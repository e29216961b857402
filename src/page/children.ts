// The children of an element that lives on. What is there already isn't moved: focus, videos and frames go on.

/** Moves an element without taking the focus from what is in it, where the browser can. */
export function put(parent: Element, element: Element, before: Element | null): void {
  if (element.parentNode === parent && 'moveBefore' in parent) parent.moveBefore(element, before);
  else parent.insertBefore(element, before);
}

/** Makes these the only children, in this order. */
export function setChildren(parent: Element, wanted: readonly Element[]): void {
  const stays = new Set<Node>(wanted);
  for (const child of [...parent.childNodes]) if (!stays.has(child)) child.remove();
  let next = parent.firstElementChild;
  for (const element of wanted) {
    if (element === next) next = next.nextElementSibling;
    else put(parent, element, next);
  }
}
