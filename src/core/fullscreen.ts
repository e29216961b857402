// The system, too, may take a window out of full screen, or into it.

import type { HostWindow } from '../platform/host.ts';

export function hearFullscreen(window: HostWindow, tell: (isFull: boolean) => void): void {
  let isFull = false;
  window.on('resize', async () => {
    // A window that closes changes its size as well.
    const now = await window.bounds().catch(() => undefined);
    if (!now || (now.state === 'fullscreen') === isFull) return;
    isFull = !isFull;
    tell(isFull);
  });
}
