// Panels that the user can move and pin. What being pinned means is up to each panel; this module keeps the
// pin and the place, also for the next start.

import { clamp } from '../../model/clamp.ts';
import { make } from '../../page/elements.ts';
import { iconButton } from '../../page/icons.ts';
import { keep, keptFields } from '../../page/storage.ts';
import { dragPanel, isControl } from './drag.ts';

type Layout = { x?: number; y?: number; pinned?: boolean };

const words: Partial<Record<string, string>> = { tools: 'toolbar', chat: 'chat' };
/** These stand at the window's edge and have only a pin. */
const docked = ['tools', 'chat'];

/** Gives a panel its grip and its pin, in the handle by which it is moved. Answers the way to stop. */
export function panelLayout(panel: HTMLElement, handle: HTMLElement, key: string): () => void {
  const storageKey = `panel:${key}`;
  const word = words[key] ?? 'panel';
  const movable = !docked.includes(key);
  const layout = read(storageKey, movable);
  const listening = new AbortController();
  const { signal } = listening;

  const store = (): void => keep(storageKey, JSON.stringify(layout));

  const pin =
    handle.querySelector<HTMLElement>(':scope > .panel-pin') ??
    make('button', { type: 'button', className: 'panel-pin' });
  const paintPin = (): void => {
    const { pinned = false } = layout;
    iconButton(pin, pinned ? 'pin' : 'unpin', `${pinned ? 'Unpin' : 'Pin'} ${word}`);
    pin.classList.toggle('active', pinned);
    pin.ariaPressed = String(pinned);
    panel.classList.toggle('panel-pinned', pinned);
  };
  pin.addEventListener(
    'click',
    () => {
      layout.pinned = !layout.pinned;
      // From here on the rail's own pin decides whether it shows.
      if (key === 'tools') document.body.classList.remove('controls-pinned', 'controls-hidden');
      store();
      paintPin();
    },
    { signal },
  );
  paintPin();
  handle.append(pin);

  if (movable) {
    const grip = make('button', { type: 'button', className: 'panel-grip', ariaLabel: 'Move panel' }, '⠿');
    grip.title = 'Drag to move; double-click to reset position';
    handle.prepend(grip);

    const place = (): void => {
      const { x, y } = layout;
      if (x === undefined || y === undefined) return;
      const left = clamp(x, 0, innerWidth - Math.min(panel.offsetWidth, innerWidth));
      const top = clamp(y, 0, innerHeight - 60);
      Object.assign(panel.style, { left: `${left}px`, top: `${top}px`, right: 'auto', bottom: 'auto' });
      panel.style.maxHeight = `${innerHeight - top - 12}px`;
    };
    grip.addEventListener(
      'dblclick',
      () => {
        delete layout.x;
        delete layout.y;
        Object.assign(panel.style, { left: '', top: '', right: '', bottom: '', maxHeight: '' });
        store();
      },
      { signal },
    );
    handle.addEventListener(
      'pointerdown',
      (press) => {
        const onGrip = press.target instanceof Node && grip.contains(press.target);
        if (press.button !== 0 || (isControl(press.target) && !onGrip)) return;
        const move = (x: number, y: number): void => {
          Object.assign(layout, { x, y });
          place();
        };
        // Whoever holds the pointer gets the double-click as well.
        const end = dragPanel(press, onGrip ? grip : handle, panel, move, store);
        signal.addEventListener('abort', end);
      },
      { signal },
    );
    addEventListener('resize', place, { signal });
    place();
  }
  return () => listening.abort();
}

function read(storageKey: string, movable: boolean): Layout {
  const { x, y, pinned } = keptFields(storageKey);
  const placed = movable && Number.isFinite(x) && Number.isFinite(y);
  return { ...(placed && { x: x as number, y: y as number }), pinned: pinned === true };
}
