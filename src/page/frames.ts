// One pass for each animation frame: first all that measure the page, then all that write to it, so that
// no write forces the browser to lay out the page again for the next measurement.

/** When the window drew the page for the first time, among the page's performance entries. */
export const firstFrame = 'first-frame';

/** Most of it only draws: the function itself is enough then. */
type FrameWork = { measure?(): void; draw?(): void } | (() => void);

const waiting = new Set<FrameWork>();

/** Runs the work once in the next frame, however often it is asked for. */
export function nextFrame(work: FrameWork): void {
  if (!waiting.size) requestAnimationFrame(drawAll);
  waiting.add(work);
}

/** Does at once what waits for the next frame. */
export function drawNow(work: FrameWork): void {
  if (!waiting.delete(work)) return;
  attempt(work, 'measure');
  attempt(work, 'draw');
}

/**
 * Work for when something that moves has come to rest; each movement calls `wait` again. What the user does during a long
 * frame is heard only after it, and counts as movement: else a slow moment would bring the heaviest work of all.
 */
export function atRest(work: () => void): { wait(): void; cancel(): void } {
  let [timer, frame] = [0, 0];
  const cancel = (): void => {
    clearTimeout(timer);
    cancelAnimationFrame(frame);
  };
  return {
    cancel,
    wait() {
      cancel();
      timer = window.setTimeout(() => (frame = requestAnimationFrame(work)), 150);
    },
  };
}

/** Resolves once what has changed can be seen, or soon in a window that nobody looks at. */
export const painted = (): Promise<void> =>
  new Promise((resolve) => {
    const late = setTimeout(resolve, 250);
    requestAnimationFrame(() => {
      clearTimeout(late);
      setTimeout(resolve);
    });
  });

function drawAll(): void {
  const now = [...waiting];
  waiting.clear();
  for (const work of now) attempt(work, 'measure');
  for (const work of now) attempt(work, 'draw');
}

function attempt(work: FrameWork, step: 'measure' | 'draw'): void {
  try {
    if (typeof work !== 'function') work[step]?.();
    else if (step === 'draw') work();
  } catch (error) {
    reportError(error);
  }
}
