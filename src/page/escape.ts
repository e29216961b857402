// What stays open beside the work (a side panel, the details of something) and closes with Escape: the newest first, one
// for each press. Dialogs and popovers need none of this, the browser closes them before.

type Entry = { readonly element: Element; readonly close: () => void };

const open: Entry[] = [];

// So does a list that drops down, but what it stands in would hear of the key.
addEventListener(
  'keydown',
  (event) => {
    if (event.key === 'Escape' && document.querySelector('select:open')) event.stopImmediatePropagation();
  },
  true,
);

/** Escape calls `close` when nothing newer is in view. Answers the way to take it out, for when it has closed. */
export function onEscape(element: Element, close: () => void): () => void {
  const entry = { element, close };
  open.push(entry);
  return () => {
    const at = open.indexOf(entry);
    if (at >= 0) open.splice(at, 1);
  };
}

/** Escape first closes what is open above the page, and ends what is being written in another alphabet. */
export const isForPage = (event: KeyboardEvent): boolean =>
  !event.defaultPrevented && !event.isComposing && !document.querySelector('dialog[open], :popover-open');

/** Closes the newest of those in view. Answers whether there was one. */
export function closeNewest(): boolean {
  const newest = open.findLast(({ element }) => element.checkVisibility({ visibilityProperty: true }));
  newest?.close();
  return !!newest;
}
