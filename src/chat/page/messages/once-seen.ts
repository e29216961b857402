// What costs a request begins when it comes into view.

const waiting = new WeakMap<Element, () => void>();
const watch = new IntersectionObserver(
  (entries) => {
    for (const { target, isIntersecting } of entries) {
      if (!isIntersecting && target.isConnected) continue;
      watch.unobserve(target);
      if (isIntersecting) waiting.get(target)?.();
      waiting.delete(target);
    }
  },
  { rootMargin: '240px 0px' },
);

/** Calls once, when the element is about to be seen; never for one that leaves the page before. */
export function onceSeen(element: Element, begin: () => void): void {
  waiting.set(element, begin);
  watch.observe(element);
}
