// With Ctrl or Cmd down, the wheel magnifies the whole page, and the browser remembers that for good. Only a listener
// that may cancel keeps it from that. One slows every frame of a full board, so it is there only as long as the key is.

export function guardWheel(): void {
  let isHeld = false;
  const look = ({ ctrlKey, metaKey }: KeyboardEvent | PointerEvent): void => {
    if ((ctrlKey || metaKey) === isHeld) return;
    isHeld = !isHeld;
    if (isHeld) addEventListener('wheel', cancel, { passive: false });
    else removeEventListener('wheel', cancel);
  };
  addEventListener('keydown', look, true);
  addEventListener('keyup', look, true);
  // The key may go down or up while another window or frame has the keyboard.
  addEventListener('pointermove', look, true);
}

const cancel = (event: Event): void => event.preventDefault();
