// What follows the pointer while it is held down on an element: a grip, an edge, a picture.

type Hold = { move(to: PointerEvent): void; end?(): void };

/** `begin` hears the press of the first button, and answers nothing if it has no use for it. */
export function whileHeld(element: HTMLElement, begin: (press: PointerEvent) => Hold | undefined): void {
  element.addEventListener('pointerdown', (press) => {
    const hold = press.button === 0 ? begin(press) : undefined;
    if (!hold) return;
    press.preventDefault();
    element.setPointerCapture(press.pointerId);
    element.onpointermove = hold.move;
    element.onlostpointercapture = () => {
      element.onpointermove = element.onlostpointercapture = null;
      hold.end?.();
    };
  });
}
