// How much of the computer's memory the application uses, in the menu of performance settings. It is asked for
// only while someone can see the answer.

import { keep, kept } from '../../page/storage.ts';

const key = 'memory-meter';

export function installMemoryMeter(): void {
  const toggle = document.getElementById('memory-usage')!;
  const row = document.getElementById('memory-meter')!;
  const meter = row.querySelector('meter')!;
  const text = row.querySelector('output')!;
  // Anything but a stored 'on', including nothing stored yet, starts with the row hidden.
  let on = kept(key) === 'on';

  function paint(): void {
    row.hidden = !on;
    toggle.ariaPressed = String(on);
    toggle.title = toggle.ariaLabel = on ? 'Hide memory usage' : 'Show memory usage';
  }
  async function refresh(): Promise<void> {
    // False while the popover is closed as well as while the row is hidden, so a click has to
    // paint before it refreshes.
    if (!row.checkVisibility() || document.hidden) return;
    try {
      const { bytes, total } = await board.memory();
      meter.value = Math.min(1, bytes / total);
      // 512 × 2^20 of 16 × 2^30 bytes reads "512 MB / 16.0 GB", with the meter at 0.03125.
      text.value = `${Math.round(bytes / 2 ** 20)} MB / ${(total / 2 ** 30).toFixed(1)} GB`;
      meter.title = meter.ariaValueText = `App processes: ${text.value} installed RAM`;
    } catch {
      // Only the tooltip changes; the last figures stay.
      meter.title = 'Memory usage unavailable';
    }
  }

  toggle.addEventListener('click', () => {
    on = !on;
    keep(key, on ? 'on' : 'off');
    paint();
    void refresh();
  });
  let timer = 0;
  row.closest('[popover]')!.addEventListener('toggle', (event) => {
    // Runs on closing and on opening alike, so at most one timer is ever left.
    clearInterval(timer);
    if ((event as ToggleEvent).newState !== 'open') return;
    void refresh();
    timer = window.setInterval(refresh, 5000);
  });
  paint();
}
