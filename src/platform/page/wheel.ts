// With Ctrl or Cmd down, the wheel magnifies the whole page, and the browser remembers that for good. Only a listener
// that may cancel keeps it from that: the browser then asks the page about each turn before it does anything.

export function guardWheel(): void {
  if (window !== window.top) {
    addEventListener('wheel', cancel, { passive: false });
    return;
  }
  // One that hears all of a full board slows its every frame. So this one lies on an empty mat below the page: where
  // there is any, the browser asks. Whatever lies upon it cancels when its turn comes.
  const mat = document.createElement('div');
  mat.style.cssText = 'position:fixed;z-index:-2147483648;inset:0';
  mat.addEventListener('wheel', cancel, { passive: false });
  addEventListener('DOMContentLoaded', () => document.documentElement.append(mat));
  addEventListener(
    'wheel',
    ({ target, ctrlKey, metaKey }) => {
      if (ctrlKey || metaKey)
        target?.addEventListener('wheel', cancel as EventListener, { passive: false, once: true });
    },
    { capture: true, passive: true },
  );
}

const cancel = (event: WheelEvent): void => {
  if (event.ctrlKey || event.metaKey) event.preventDefault();
};
