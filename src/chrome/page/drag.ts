// What the page's drags have in common: which presses belong to a control, how a panel follows the pointer, and how to
// keep the pointer's moves from frames that lie in the way.

const controls =
  'button, a, input, select, textarea, summary, [role="button"], [contenteditable]:not([contenteditable="false"]), .name-hotspot';

/** A press here is the control's own and moves nothing. */
export const isControl = (target: EventTarget | null): boolean =>
  target instanceof Element && target.closest(controls) !== null;

/**
 * Moves a panel from this press on until it is let go, wherever that happens: `move` hears where its corner is to be.
 * Answers the way to end it.
 */
export function dragPanel(
  press: PointerEvent,
  handle: HTMLElement,
  panel: HTMLElement,
  move: (left: number, top: number) => void,
  ended?: () => void,
): () => void {
  const { pointerId, clientX, clientY } = press;
  const { left, top } = panel.getBoundingClientRect();
  const letFrames = holdFrames(panel);
  const listening = new AbortController();
  const { signal } = listening;
  const end = (): void => {
    if (signal.aborted) return;
    listening.abort();
    letFrames();
    ended?.();
  };
  press.preventDefault();
  press.stopPropagation();
  handle.setPointerCapture(pointerId);
  const follow = (event: PointerEvent): void => {
    if (event.pointerId !== pointerId) return;
    event.preventDefault();
    if (event.buttons & 1) move(left + event.clientX - clientX, top + event.clientY - clientY);
    else end();
  };
  addEventListener('pointermove', follow, { signal, capture: true });
  // A release and a cancelled pointer end the capture as well.
  addEventListener('lostpointercapture', (event) => event.pointerId === pointerId && end(), { signal });
  addEventListener('blur', end, { signal });
  return end;
}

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
