// Whoever writes may choose a font or a size in a bar, and goes on writing.

/** `back` gives the keys to where one was writing. */
export function returnKeys(bar: HTMLElement, back: () => void): void {
  bar.addEventListener('change', ({ target }) => {
    if (!(target instanceof HTMLSelectElement)) return;
    // The list takes the focus when it closes, and the next letter would choose another entry. Whoever came by keyboard
    // may want that.
    setTimeout(() => document.activeElement === target && !target.matches(':focus-visible') && back());
  });
  bar.addEventListener('keydown', (event) => {
    const { target, key } = event;
    const isSize = target instanceof HTMLInputElement && target.type === 'number';
    if (!isSize || (key !== 'Enter' && key !== 'Escape')) return;
    // The key would go on to the text.
    event.preventDefault();
    event.stopPropagation();
    back();
  });
}
