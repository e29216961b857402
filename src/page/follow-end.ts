// A list that stays at its end while messages arrive and pictures load, until the user scrolls away from there.

/** In pixels, from the end: so near it, a reader who comes down means to follow, */
const near = 90;
/** and one who goes up doesn't, once he is so far from it. */
const left = 8;
/** In pixels. */
const someLines = 60;
/** In milliseconds: so long a scroll counts as the user's after the page has shown what he did. */
const intent = 500;
/** In milliseconds: so long what was brought into view stays where it is, while messages around it get their height. */
const settling = 2000;

/** Where a list stands: at its end, or with a message that far below its upper edge. It holds in a wider list, too. */
export type ListPlace = { readonly isFollowing: boolean; readonly message?: string; readonly offset?: number };

export type Follow = {
  isFollowing(): boolean;
  place(): ListPlace;
  /** The names of the messages of which at least some lines can be read. */
  inView(): string[];
  restore(place: ListPlace | undefined): void;
  /** Goes to the end, and stays there. */
  latest(): void;
  /** Brings what it holds to its top, its middle or its end: 0, 0.5 or 1. */
  reveal(element: HTMLElement, at: number): void;
  /** Stays where it is. */
  leave(): void;
  /** Keeps the place while the list is drawn by `work`, whatever comes above it. */
  during(work: () => void): void;
};

/**
 * `content` is all that the list scrolls; what is in it has names as `data-message`. `changed` hears whenever the list has
 * been scrolled, or begins or ends to follow.
 */
export function followEnd(list: HTMLElement, content: HTMLElement, changed: () => void): Follow {
  let following = true;
  let lastTop = list.scrollTop;
  let height = list.clientHeight;
  let isHeld = false;
  let until = 0;
  let frame = 0;
  /** `top`: how far below the list's upper edge. */
  let shown: { element: HTMLElement; top(): number; until: number } | undefined;

  const distance = (): number => list.scrollHeight - list.scrollTop - list.clientHeight;
  const toEnd = (): void => {
    list.scrollTop = list.scrollHeight;
  };
  /** What is being marked to be copied must not run away. */
  const isMarking = (): boolean => {
    const selection = getSelection();
    return isHeld || (selection?.type === 'Range' && list.contains(selection.anchorNode));
  };
  const set = (next: boolean): void => {
    following = next;
    changed();
  };
  const isSettling = (): boolean => !!shown && performance.now() < shown.until && list.contains(shown.element);
  const toShown = (): void => {
    list.scrollTop += below(shown!.element) - shown!.top();
    set(distance() < 1);
  };
  const show = (element: HTMLElement, top: () => number): void => {
    shown = { element, top, until: performance.now() + settling };
    toShown();
  };
  const mean = (): void => {
    // A busy page hears of the scroll with its next frame, which may take long.
    until = Infinity;
    cancelAnimationFrame(frame);
    frame = requestAnimationFrame(() => {
      frame = requestAnimationFrame(() => (until = performance.now() + intent));
    });
  };
  const release = (): void => {
    isHeld = false;
    mean();
  };
  for (const type of ['wheel', 'touchmove', 'keydown', 'focusin']) list.addEventListener(type, mean, { passive: true });
  // The scroll bar may be held for long.
  list.addEventListener('pointerdown', () => {
    isHeld = true;
    addEventListener('pointerup', release, { once: true });
    addEventListener('pointercancel', release, { once: true });
  });
  list.addEventListener(
    'scroll',
    () => {
      const isUp = list.scrollTop < lastTop;
      lastTop = list.scrollTop;
      if (list.clientHeight !== height) return;
      const isMeant = isHeld || performance.now() < until;
      if (isMeant) shown = undefined;
      if (isSettling()) return;
      if (following && !isMeant) {
        if (distance() > 1) toEnd();
      } else set(distance() < (isUp ? left : near));
    },
    { passive: true },
  );
  const sizes = new ResizeObserver(() => {
    height = list.clientHeight;
    if (isSettling()) toShown();
    else if (following && !isMarking()) toEnd();
  });
  sizes.observe(list);
  sizes.observe(content);

  const below = (row: Element): number => row.getBoundingClientRect().top - list.getBoundingClientRect().top;
  const rows = (): HTMLElement[] => [...content.querySelectorAll<HTMLElement>(':scope > [data-message]')];
  /** The first message in view. */
  const firstSeen = (): HTMLElement | undefined => {
    const edge = list.getBoundingClientRect().top;
    return rows().find((row) => row.getBoundingClientRect().bottom > edge);
  };

  const inView = (): string[] => {
    const { top, bottom } = list.getBoundingClientRect();
    return rows().flatMap((row) => {
      const each = row.getBoundingClientRect();
      const seen = Math.min(each.bottom, bottom) - Math.max(each.top, top);
      return seen > 0 && seen >= Math.min(each.height - 1, someLines) ? row.dataset['message']! : [];
    });
  };

  return {
    isFollowing: () => following,
    inView,
    place() {
      const row = following ? undefined : firstSeen();
      return { isFollowing: following, ...(row && { message: row.dataset['message']!, offset: below(row) }) };
    },
    restore({ isFollowing = true, message, offset = 0 } = { isFollowing: true }) {
      shown = undefined;
      const rows = [...content.children] as HTMLElement[];
      const row = isFollowing ? undefined : rows.find(({ dataset }) => dataset['message'] === message);
      if (row) show(row, () => offset);
      else {
        set(true);
        toEnd();
      }
    },
    latest() {
      shown = undefined;
      set(true);
      toEnd();
    },
    reveal(element, at) {
      show(element, () => at * (list.clientHeight - element.offsetHeight));
    },
    leave() {
      shown = undefined;
      set(false);
    },
    during(work) {
      if (isSettling()) {
        work();
        if (isSettling()) toShown();
        return;
      }
      if (following && !isMarking()) {
        work();
        toEnd();
        return;
      }
      const row = firstSeen();
      const before = row && below(row);
      work();
      if (row?.isConnected) list.scrollTop += below(row) - before!;
    },
  };
}
