// With Ctrl or Cmd down, the wheel magnifies the whole page, and the browser remembers that for good. Only a listener
// that may cancel keeps it from that. One slows every frame of a full board, so it is there only as long as the key is,
// or nobody would hear of the key: another window or a frame has the keyboard.

export function guardWheel(): void {
  let isHeld = false;
  let hearsKeys = document.hasFocus();
  let isGuarded = false;
  const settle = (): void => {
    const isNeeded = isHeld || !hearsKeys;
    if (isNeeded === isGuarded) return;
    isGuarded = isNeeded;
    if (isNeeded) addEventListener('wheel', cancel, { passive: false });
    else removeEventListener('wheel', cancel);
  };
  const look = ({ type, ctrlKey, metaKey }: KeyboardEvent | PointerEvent): void => {
    isHeld = ctrlKey || metaKey;
    hearsKeys ||= type !== 'pointermove';
    settle();
  };
  const turn = ({ type, target }: Event): void => {
    if (target !== window) return;
    hearsKeys = type === 'focus';
    settle();
  };
  addEventListener('focus', turn);
  addEventListener('blur', turn);
  addEventListener('keydown', look, true);
  addEventListener('keyup', look, true);
  // The key may go down or up while another window or frame has the keyboard.
  addEventListener('pointermove', look, true);
  settle();
}

const cancel = (event: WheelEvent): void => {
  if (event.ctrlKey || event.metaKey) event.preventDefault();
};
