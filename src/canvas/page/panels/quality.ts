// How much memory the board's media may take: the user's choice, kept for the next start.

import { announcement } from '../../../page/announcement.ts';

const modes = ['auto', 'saver', 'full'] as const;
export type Quality = (typeof modes)[number];

const key = 'performance-mode';

export let quality: Quality = 'auto';

/** Whoever loads media follows it. */
export const qualityChanged = announcement();

export function setPerformanceMode(value: unknown): void {
  quality = modes.find((mode) => mode === value) ?? 'auto';
  for (const list of lists()) list.value = quality;
  const toggle = document.getElementById('saver-toggle')!;
  toggle.ariaPressed = String(quality === 'saver');
  toggle.textContent = quality === 'saver' ? 'Memory Saver · on' : 'Memory Saver';
  try {
    localStorage.setItem(key, quality);
  } catch {
    // The choice then holds until the page closes.
  }
  qualityChanged.tell();
}

export function installQuality(): void {
  for (const list of lists()) list.addEventListener('change', () => setPerformanceMode(list.value));
  document
    .getElementById('saver-toggle')!
    .addEventListener('click', () => setPerformanceMode(quality === 'saver' ? 'auto' : 'saver'));
  setPerformanceMode(stored());
}

/** One among the board's controls, one beside a review. */
const lists = (): NodeListOf<HTMLSelectElement> =>
  document.querySelectorAll<HTMLSelectElement>('#performance-mode, #review-performance');

function stored(): unknown {
  try {
    return localStorage.getItem(key);
  } catch {
    return undefined;
  }
}
