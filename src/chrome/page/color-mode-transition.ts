// Changes of the colour mode, one after another, each as a short cross-fade of the whole window.

/** Answers a runner: it resolves when its change has been applied, though the window may still be fading. */
export function colorModeTransition(page = document): (update: () => unknown) => Promise<void> {
  let last: Promise<void> = Promise.resolve();
  let fade: ViewTransition | undefined;

  async function run(update: () => unknown): Promise<void> {
    fade?.skipTransition();
    if (matchMedia('(prefers-reduced-motion: reduce)').matches) {
      await update();
      return;
    }
    const mine = page.startViewTransition(async () => void (await update()));
    fade = mine;
    // A fade may be cut short; only the change itself matters.
    mine.ready.catch(() => {});
    mine.finished.catch(() => {}).finally(() => fade === mine && (fade = undefined));
    await mine.updateCallbackDone;
  }

  let missed = false;
  /** What is fading hears no press, so the first one ends the fade and is made again on what lies there. */
  function pressAgain(event: MouseEvent): void {
    if (!event.isTrusted) return;
    const isLost = event.target === page.documentElement;
    if (event.type === 'pointerdown') missed = isLost && !!fade;
    if (!missed || !isLost) return;
    fade?.skipTransition();
    event.stopImmediatePropagation();
    const Again = event.constructor as typeof MouseEvent;
    const under = page.elementFromPoint(event.clientX, event.clientY);
    if (!under?.dispatchEvent(new Again(event.type, event))) event.preventDefault();
    // Only a real press gives a field the focus by itself.
    else if (event.type === 'click' && under instanceof HTMLElement) under.focus();
  }
  for (const type of ['pointerdown', 'click', 'contextmenu'] as const) page.addEventListener(type, pressAgain, true);

  return (update) => {
    const mine = last.then(() => run(update));
    last = mine.catch(() => {});
    return mine;
  };
}
