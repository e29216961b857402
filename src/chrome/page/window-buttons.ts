// The window's own buttons, since it has no system frame, and the one that keeps it above all others.

import { call, run } from '../../page/results.ts';
import { toast } from '../../page/toast.ts';

export function installWindowButtons(): void {
  for (const command of ['minimize', 'maximize', 'close'] as const)
    document.getElementById(command)!.addEventListener('click', () => board.window(command));
  const pin = document.getElementById('pin')!;
  pin.onclick = run(async () => {
    const onTop = await call(board.pin());
    pin.classList.toggle('active', onTop);
    pin.ariaPressed = String(onTop);
    toast(onTop ? 'Window stays on top.' : 'Window floats normally.');
  });
}
