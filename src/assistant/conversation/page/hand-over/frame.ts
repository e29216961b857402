// The board holds this page in a frame. In a window of its own, nobody is told anything.

export const isFramed = parent !== window;

export function tellDock(type: 'state' | 'ready' | 'collapse' | 'expand' | 'focus' | 'key', more: object = {}): void {
  if (isFramed) parent.postMessage({ type: `quillfen-${type}`, ...more }, '*');
}
