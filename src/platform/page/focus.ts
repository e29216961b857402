// Whoever has been pressed in a frame may take the keyboard again whenever its page likes, and would hear what is typed
// beside it. So a press or key beside a frame ends its right to do so. Where that comes too late, each frame tells of
// every press, and one that takes the keyboard without a press or Tab gives it back.

import { controls } from './edges.ts';

/** In milliseconds: how much later than the keyboard the word of a press may come. */
const patience = 400;

/** In a frame, or one within it. Its page never learns the word, and can't put functions of its own in the place of these. */
export function tellPresses(word: string): void {
  const page = window.top!;
  const tell = page.postMessage.bind(page);
  const { MessageChannel } = window;
  addEventListener('pointerdown', (event) => event.isTrusted && tell(word, '*', [new MessageChannel().port1]), true);
}

/** In the page around it. A frame that has to give the keyboard back hears "keyboard-taken"; cancelled, it keeps it. */
export function guardFocus(word: string): void {
  let pressed: Window | null = null;
  let left: HTMLElement | undefined;
  let hasTabbed = false;
  let isTouch = false;
  addEventListener('pointerdown', ({ target }) => !isControl(target) && endTurns(), true);
  for (const type of ['keydown', 'focusin'] as const)
    addEventListener(type, ({ target }) => isWritten(target) && endTurns(), true);
  addEventListener('message', (event) => {
    // To read a message may take long, which is for others to judge. Those about a press come with a port.
    if (!event.ports.length || event.data !== word) return;
    event.stopImmediatePropagation();
    pressed = event.source as Window | null;
    while (pressed && pressed.parent !== window) pressed = pressed.parent;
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
    if (!frame.dispatchEvent(new Event('keyboard-taken', { cancelable: true }))) return;
    frame.blur();
    window.focus();
    before?.focus({ preventScroll: true });
  });
}

const isWritten = (target: EventTarget | null): boolean => target instanceof Element && target.matches(':read-write');
/** What it does may need the press: to choose a file, for instance. */
const isControl = (target: EventTarget | null): boolean =>
  target instanceof Element && !isWritten(target) && !!target.closest(controls);

/**
 * The browser lets a frame take the keyboard for five seconds after a press or key in it. Whoever hands on a right, if
 * only to himself, uses up the last press, and with it those of all frames.
 */
function endTurns(): void {
  // One frame is always there, and ours.
  if (frames.length < 2 || !navigator.userActivation.isActive) return;
  const toItself: WindowPostMessageOptions & { delegate: string } = {
    targetOrigin: location.origin,
    delegate: 'fullscreen',
  };
  window.postMessage('', toItself);
}
