// Bars that get out of the way: pinned they always show, else they come when the pointer or the keyboard's focus
// reaches their edge of the window. The styles move them by the marks that are set here.

import { bottomBars } from '../../../page/toast.ts';
import { viewport } from '../board/camera.ts';
import { boardLoaded } from '../board/scene.ts';
import { reviewId } from '../board/shown.ts';
import { interaction } from '../gestures/gesture.ts';

type Edge = 'top' | 'left' | 'bottom';

const isMarked = (name: string): boolean => document.body.classList.contains(name);
const isShown = (edge: Edge): boolean => isMarked(`edge-${edge}`);

function show(edges: readonly Edge[], shown: boolean): void {
  for (const edge of edges) if (isShown(edge) !== shown) document.body.classList.toggle(`edge-${edge}`, shown);
}

/** Nobody has asked for the controls yet since the board was opened. */
let untouched = true;

/** Pins the controls, or lets them hide. */
export function toggleFocus(): void {
  const visible = isShown('left') || !!document.querySelector('#toolbox.panel-pinned');
  // Whoever has only met them at their edge so far wants them to stay.
  const hide = isMarked('controls-pinned') || (visible && !untouched && !isMarked('controls-hidden'));
  untouched = false;
  document.body.classList.toggle('controls-hidden', hide);
  document.body.classList.toggle('controls-pinned', !hide);
  show(['top', 'left', 'bottom'], false);
  document.getElementById('focus')!.textContent = hide ? 'Pin controls' : 'Auto-hide controls';
  document.dispatchEvent(new CustomEvent('controls-reveal', { detail: !hide }));
}

/** The bars at the top stay longer: one goes there for menus, and comes back to them. */
const patience = { top: 900, others: 220 };

export function installReveal(): void {
  let y = 0;
  let topTimer = 0;
  let othersTimer = 0;

  const hideTop = (): void => {
    topTimer = 0;
    if (y > 182 && !document.querySelector('#titlebar [aria-expanded="true"]')) show(['top'], false);
  };
  const follow = ({ clientX, clientY, target }: PointerEvent): void => {
    if (reviewId || isMarked('controls-pinned')) return;
    if (interaction) {
      show(['top', 'left', 'bottom'], false);
      return;
    }
    const isOn = (selector: string): boolean => target instanceof Element && !!target.closest(selector);
    const x = clientX - viewport.x;
    y = clientY - viewport.y;

    if (y <= (isShown('top') ? 182 : 64) || isOn('#titlebar')) {
      clearTimeout(topTimer);
      topTimer = 0;
      show(['top'], true);
    } else if (isShown('top')) topTimer ||= window.setTimeout(hideTop, patience.top);

    const wanted: Record<'left' | 'bottom', boolean> = {
      left: x < (isShown('left') ? 92 : 18) || isOn('#toolbox'),
      bottom: y > viewport.h - (isShown('bottom') ? 44 : 18) || isOn('#focus-exit, #ai-panel'),
    };
    const edges = ['left', 'bottom'] as const;
    show(
      edges.filter((edge) => wanted[edge]),
      true,
    );
    clearTimeout(othersTimer);
    const left = edges.filter((edge) => isShown(edge) && !wanted[edge]);
    if (left.length) othersTimer = window.setTimeout(show, patience.others, left, false);
  };
  addEventListener('pointermove', follow);
  bottomBars.add(() => document.getElementById('focus-exit'));
  // A title bar may report that the pointer has left though it is still there, so what is at the top stays.
  document.documentElement.addEventListener('pointerleave', () => show(['left', 'bottom'], false));
  addEventListener('blur', () => show(['top', 'left', 'bottom'], false));
  boardLoaded.hear(() => {
    untouched = true;
  });
}
