// Whoever has been pressed in a frame may take the keyboard again whenever its page likes, and would hear what is typed
// beside it. So each frame tells of every press, and one that takes the keyboard without a press or Tab gives it back.

/** In milliseconds: how much later than the keyboard the word of a press may come. */
const patience = 400;

/** In a frame. Its page never learns the word, and can't put functions of its own in the place of these. */
export function tellPresses(word: string): void {
  const tell = window.parent.postMessage.bind(window.parent);
  const { MessageChannel } = window;
  addEventListener('pointerdown', (event) => event.isTrusted && tell(word, '*', [new MessageChannel().port1]), true);
}

/** In the page around it. A frame that had to give the keyboard back hears "keyboard-taken". */
export function guardFocus(word: string): void {
  let pressed: MessageEventSource | null = null;
  let left: HTMLElement | undefined;
  let hasTabbed = false;
  let isTouch = false;
  addEventListener('message', (event) => {
    // To read a message may take long, which is for others to judge. Those about a press come with a port.
    if (!event.ports.length || event.data !== word) return;
    event.stopImmediatePropagation();
    pressed = event.source;
    setTimeout(() => (pressed = null), patience);
  });
  addEventListener('pointerover', ({ pointerType }) => (isTouch = pointerType === 'touch'), true);
  addEventListener(
    'keydown',
    ({ key }) => {
      hasTabbed = key === 'Tab';
      setTimeout(() => (hasTabbed = false), patience);
    },
    true,
  );
  addEventListener('focusout', ({ target }) => {
    left = target as HTMLElement;
    setTimeout(() => (left = undefined), patience);
  });
  addEventListener('blur', async ({ target }) => {
    const frame = document.activeElement;
    if (target !== window || !(frame instanceof HTMLIFrameElement) || hasTabbed) return;
    const before = left;
    const isPressed = (): boolean => pressed === frame.contentWindow;
    // Nobody presses where the pointer isn't.
    const end = performance.now() + (isTouch || frame.matches(':hover') ? patience : 0);
    // At least once: while the browser still hands the keyboard over, nobody can take it back.
    do await new Promise((next) => setTimeout(next, 10));
    while (!isPressed() && performance.now() < end);
    if (isPressed() || document.activeElement !== frame) return;
    frame.blur();
    window.focus();
    before?.focus({ preventScroll: true });
    frame.dispatchEvent(new Event('keyboard-taken'));
  });
}
