// How much memory the board's media may take: the user's choice, kept for the next start, and what comes of it.

import type { MediaStats } from '../../../media/page/resource-manager.ts';
import { hearAll } from '../../../page/announcement.ts';
import { atRest } from '../../../page/frames.ts';
import { keep, kept } from '../../../page/storage.ts';
import { camera, cameraMoved, isFar } from '../board/camera.ts';
import { boardChanged } from '../board/edits.ts';
import { boardLoaded } from '../board/scene.ts';
import { selectionChanged } from '../board/selection.ts';
import { shownChanged } from '../board/shown.ts';
import { budget, gifsCounted, mediaCounted } from '../kinds/budget.ts';

const key = 'performance-mode';

function setPerformanceMode(value: unknown): void {
  budget.setMode(value);
  const { mode } = budget;
  for (const list of lists()) list.value = mode;
  const toggle = document.getElementById('saver-toggle')!;
  toggle.ariaPressed = String(mode === 'saver');
  toggle.textContent = mode === 'saver' ? 'Memory Saver · on' : 'Memory Saver';
  toggle.title = toggle.ariaLabel = `Memory Saver - ${mode === 'saver' ? 'on' : 'off'}`;
  keep(key, mode);
}

export function installQuality(): void {
  for (const list of lists()) list.addEventListener('change', () => setPerformanceMode(list.value));
  document
    .getElementById('saver-toggle')!
    .addEventListener('click', () => setPerformanceMode(budget.mode === 'saver' ? 'auto' : 'saver'));
  setPerformanceMode(kept(key));

  const soon = (): void => budget.schedule();
  hearAll([selectionChanged, shownChanged, boardChanged], soon);
  const rest = atRest(soon);
  let zoom = 0;
  cameraMoved.hear(() => {
    // Each picture would come in size after size, and from afar hundreds of small ones come and go with every move.
    if (isFar() || camera().z !== zoom) rest.wait();
    else {
      rest.cancel();
      soon();
    }
    zoom = camera().z;
  });
  boardLoaded.hear(() => budget.refresh());
  mediaCounted.hear(showStats);
  mediaCounted.hear(freeMemory);
  gifsCounted.hear(({ active, paused }) => {
    document.getElementById('gif-state')!.hidden = active || !paused;
  });
  followActivity();
}

/** Nothing moves on the board while the user works in another window. */
function followActivity(): void {
  let isInFront = true;
  const tell = (): void => budget.setActive(isInFront && !document.hidden);
  board.onActivity((now) => {
    isInFront = now;
    tell();
  });
  document.addEventListener('visibilitychange', tell);
}

function showStats({ optimizing, loaded, total, previews }: MediaStats): void {
  const status = document.getElementById('performance-status')!;
  status.hidden = !optimizing;
  status.textContent = `Saver · ${loaded}/${total} loaded`;
  status.title = `${loaded} full media sources loaded; ${previews} lightweight previews. Originals are retained.`;
}

/** Of pictures that come and go, so many make it worth while to tidy up; and so long the board rests before, in ms. */
const many = 64;
const pause = 3000;
let tidied = 0;
let timer = 0;

/** The browser remembers decoded pictures long after they have left the board. */
function freeMemory({ left }: MediaStats): void {
  clearTimeout(timer);
  if (left - tidied < many) return;
  timer = window.setTimeout(() => {
    tidied = left;
    board.freeMemory();
  }, pause);
}

/** One among the board's controls, one beside a review. */
const lists = (): NodeListOf<HTMLSelectElement> =>
  document.querySelectorAll<HTMLSelectElement>('#performance-mode, #review-performance');
