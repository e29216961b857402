// What stays open beside the work (a side panel, a range of cells) and closes with Escape: the newest first, one for
// each press. Dialogs and popovers need none of this, the browser closes them before.

const open: (() => void)[] = [];

/** Escape calls `close` when nothing newer is open. Answers the way to take it out again. */
export function onEscape(close: () => void): () => void {
  const entry = (): void => close();
  open.push(entry);
  return () => {
    const at = open.indexOf(entry);
    if (at >= 0) open.splice(at, 1);
  };
}

/** Closes the newest. Answers whether there was one. */
export function closeNewest(): boolean {
  const close = open.pop();
  close?.();
  return !!close;
}
