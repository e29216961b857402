// What the page's drags have in common: which presses belong to a control, and how to keep the pointer's
// moves from frames that lie in the way.

const controls =
  'button, a, input, select, textarea, summary, [role="button"], [contenteditable]:not([contenteditable="false"]), .name-hotspot';

/** A press here is the control's own and moves nothing. */
export const isControl = (target: EventTarget | null): boolean =>
  target instanceof Element && target.closest(controls) !== null;

/** Keeps the frames in an element from taking pointer events; answers the way to let them again. */
export function holdFrames(element: HTMLElement): () => void {
  const frames = [...element.querySelectorAll('iframe')].map((frame) => ({ frame, was: frame.style.pointerEvents }));
  for (const { frame } of frames) frame.style.pointerEvents = 'none';
  return () => {
    for (const { frame, was } of frames) frame.style.pointerEvents = was;
  };
}

/** Listens before any other handler of the page. */
export function hearFirst<Type extends keyof WindowEventMap>(
  type: Type,
  listener: (event: WindowEventMap[Type]) => void,
): void {
  addEventListener(type, listener, { capture: true, passive: false });
}
