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

  return (update) => {
    const mine = last.then(() => run(update));
    last = mine.catch(() => {});
    return mine;
  };
}
