// The field in which saturation and brightness are picked, with the hue beside it. It keeps its own hue and
// place: a grey has no hue, and rounding would make both drift while the pointer moves.

import { clamp } from '../../model/clamp.ts';
import { make } from '../../page/elements.ts';
import { whileHeld } from '../../page/held.ts';
import { fromHsv, toHsv } from '../color-harmony.ts';

/**
 * Dragging, arrow keys and the hue slider all end in pick, which limits the values, repaints and
 * reports the colour. Showing a colour from outside only repaints, so it never calls onPick.
 */
export function colorField(onPick: (color: string) => void): { element: HTMLElement; show(color: string): void } {
  let saturation = 0;
  let value = 0;

  const marker = make('span', { className: 'color-marker' });
  const field = make(
    'div',
    { className: 'color-field', role: 'slider', tabIndex: 0, ariaLabel: 'Saturation and brightness' },
    marker,
  );
  const hue = make('input', {
    ...{ type: 'range', className: 'color-hue', min: '0', max: '359', step: '1', ariaLabel: 'Hue' },
    oninput: () => pick(saturation, value),
  });
  hue.value = '90';

  // The press itself already picks, so a click without any movement counts.
  whileHeld(field, (press) => {
    pickAt(press);
    return { move: pickAt };
  });
  field.addEventListener('keydown', (event) => {
    const step = event.shiftKey ? 0.1 : 0.01;
    const [x, y] = { ArrowLeft: [-1, 0], ArrowRight: [1, 0], ArrowUp: [0, 1], ArrowDown: [0, -1] }[event.key] ?? [];
    // Other keys, Tab among them, keep their usual effect.
    if (x === undefined || y === undefined) return;
    event.preventDefault();
    pick(saturation + x * step, value + y * step);
  });

  function pickAt(event: PointerEvent): void {
    const box = field.getBoundingClientRect();
    // Brightness grows upwards while page coordinates grow downwards, hence the 1 - …. In a box
    // 200 wide, a pointer 50 from its left edge gives a saturation of 0.25.
    pick((event.clientX - box.left) / box.width, 1 - (event.clientY - box.top) / box.height);
  }
  function pick(s: number, v: number): void {
    // A drag may leave the field; the marker then stays at the edge.
    saturation = clamp(s, 0, 1);
    value = clamp(v, 0, 1);
    paint();
    onPick(fromHsv({ hue: hue.valueAsNumber, saturation, value }));
  }
  function paint(): void {
    const [across, up] = [saturation, value].map((share) => Math.round(share * 100)) as [number, number];
    field.style.backgroundColor = fromHsv({ hue: hue.valueAsNumber, saturation: 1, value: 1 });
    marker.style.left = `${saturation * 100}%`;
    marker.style.top = `${(1 - value) * 100}%`;
    field.ariaValueNow = String(across);
    field.ariaValueText = `Saturation ${across} %, brightness ${up} %`;
  }

  return {
    element: make('div', { className: 'color-pad' }, field, hue),
    show(color) {
      const hsv = toHsv(color);
      ({ saturation, value } = hsv);
      // A grey leaves the slider where it was. The slider ends at 359, so a hue of 359.6, rounded
      // to 360, becomes 0.
      if (hsv.hue !== undefined) hue.value = String(Math.round(hsv.hue) % 360);
      paint();
    },
  };
}
