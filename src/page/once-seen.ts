// What costs a request begins when it comes near the view.

const waiting = new WeakMap<Element, () => void>();
/** By their margins. */
const watchers = new Map<number, IntersectionObserver>();

function watcher(margin: number): IntersectionObserver {
  const known = watchers.get(margin);
  if (known) return known;
  const watch = new IntersectionObserver(
    (entries) => {
      for (const { target, isIntersecting } of entries) {
        if (!isIntersecting) continue;
        watch.unobserve(target);
        waiting.get(target)?.();
        waiting.delete(target);
      }
    },
    // The second is for lists that scroll within the window.
    { rootMargin: `${margin}px`, scrollMargin: `${margin}px` },
  );
  watchers.set(margin, watch);
  return watch;
}

/** Calls once, when the element is so many pixels from being seen; never for one that leaves the page before. */
export function onceSeen(element: Element, margin: number, begin: () => void): void {
  waiting.set(element, begin);
  watcher(margin).observe(element);
}
