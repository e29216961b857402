// The browser tells some things late: that a dialog has closed, or that what had the focus is gone. Whoever doesn't wait has
// pressed the next key by then, which would go into what has closed, or be the board's. So they are dealt with before it.

const works = new Set<() => void>();
const lastWorks = new Set<() => void>();

/**
 * Calls `work` before each key that the user presses, if it says so after what others do. The key then goes to whoever has
 * the focus afterwards.
 */
export function beforeNextKey(work: () => void, isLast = false): void {
  if (!works.size && !lastWorks.size) listen();
  (isLast ? lastWorks : works).add(work);
}

/** Does so for a key that has waited. */
export function workForKey(): void {
  for (const work of [...works, ...lastWorks]) work();
}

function listen(): void {
  let before: Element | null = null;
  addEventListener(
    'keydown',
    ({ isTrusted }) => {
      before = document.activeElement;
      if (isTrusted) workForKey();
    },
    true,
  );
  // Heard apart from that, when all that waited for it has gone on.
  addEventListener(
    'keydown',
    (event) => {
      const now = document.activeElement;
      if (!event.isTrusted || !now || now === before) return;
      // The browser has settled whom it tells of the key. What the key writes goes to the new place by itself.
      event.stopImmediatePropagation();
      if (!now.dispatchEvent(new KeyboardEvent('keydown', event))) event.preventDefault();
    },
    true,
  );
}
