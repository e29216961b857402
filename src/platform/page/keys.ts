// Every chord reaches the page first; what the page leaves uncancelled, the browser carries out: F5 reloads,
// Ctrl+W closes, Ctrl+N opens a browser window. This guard cancels those as the last listener of all, and
// leaves text editing, Tab and the clipboard alone.

/** With Shift, C would open the browser's tools for developers. */
const editing = { plain: 'ACVXYZ', shifted: 'VZ' };
const browserKeys = /^(F([1-9]|1[0-2])|Browser\w+|Launch\w+)$/;

function isBrowserChord(event: KeyboardEvent): boolean {
  const { key, keyCode, ctrlKey, metaKey, altKey, shiftKey } = event;
  // Alt+F4 closes the window, which the core may refuse.
  if (browserKeys.test(key)) return !(altKey && key === 'F4');
  if (ctrlKey || metaKey) {
    // AltGr types characters, and reports Ctrl and Alt together.
    // Accents are all called "Dead". On German keyboards, one of them makes everything larger, and nothing leads back.
    if (key.length === 1 || key === 'Dead' || key > '\u007f') {
      // By the key's own code, as the browser finds them: on a Cyrillic keyboard, Ctrl+С copies too.
      const letter = String.fromCharCode(keyCode);
      return !altKey && !editing[shiftKey ? 'shifted' : 'plain'].includes(letter);
    }
    return key === 'Tab' || key === 'PageUp' || key === 'PageDown' || (shiftKey && key === 'Delete');
  }
  if (altKey) return key === 'ArrowLeft' || key === 'ArrowRight' || key === 'Home' || /^[a-z]$/i.test(key);
  // Alone, it stops whatever is still loading.
  return key === 'Escape' && (shiftKey || document.readyState !== 'complete');
}

const cancel = (event: Event): void => event.preventDefault();

export function guardKeys(): void {
  addEventListener(
    'keydown',
    (event) => {
      removeEventListener('keydown', cancel);
      if (!isBrowserChord(event)) return;
      // Added anew for each press, and so after every listener of the page.
      addEventListener('keydown', cancel);
      for (const stop of ['stopPropagation', 'stopImmediatePropagation'] as const)
        event[stop] = () => {
          event.preventDefault();
          Event.prototype[stop].call(event);
        };
    },
    true,
  );
}
