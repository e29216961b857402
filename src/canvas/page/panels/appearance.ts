// How the board looks to this user: the colour mode, the file names under assets, and snapping to the grid.
// Colours are chosen in our own picker, whichever field asks for one.
// The core keeps the colour mode for all windows; the rest is this page's own.

import { type ColorMode, colorMode, colorModes, isColorMode, isDark } from '../../../chrome/color-modes.ts';
import { colorModeTransition } from '../../../chrome/page/color-mode-transition.ts';
import type { Preferences } from '../../../model/preferences.ts';
import { toast } from '../../../page/toast.ts';
import { looksChanged, prefs, storePreferences } from '../board/preferences.ts';
import { pickColor } from '../view/pick-color.ts';

export async function installAppearance(): Promise<void> {
  const names = document.getElementById('filename-mode') as HTMLSelectElement;
  const snap = document.getElementById('snap-grid')!;
  names.addEventListener('change', () => storePreferences({ names: names.value as Preferences['names'] }));
  snap.addEventListener('click', () => storePreferences({ snap: !prefs.snap }));

  const paint = (): void => {
    // The styles show the names by this mark.
    document.body.dataset['names'] = prefs.names;
    names.value = prefs.names;
    snap.ariaPressed = String(prefs.snap);
    snap.title = snap.ariaLabel = `Snap to grid: ${prefs.snap ? 'on' : 'off'}`;
  };
  looksChanged.hear(paint);
  paint();

  addEventListener('click', openPicker, true);

  const fade = colorModeTransition();
  document.addEventListener('color-mode-request', ({ detail: mode }) => {
    if (!isColorMode(mode)) return;
    fade(async () => {
      await applyColors(colorModes[mode]);
      storePreferences({ theme: { ...colorModes[mode] } });
    }).catch(() => toast('Could not change color mode. Please try again.', true));
  });

  // Another window's choice, or one from before this page's storage was lost, counts more than our own copy.
  const stored = await board.theme().catch(() => null);
  if (stored && typeof stored === 'object') storePreferences({ theme: { name: prefs.theme.name, ...stored } });
  // A core that can't keep them has others, which this page then has too.
  await applyColors(prefs.theme).catch(() => {});
}

/** In place of the browser's own picker. The bar that formats texts opens ours by itself. */
function openPicker(event: MouseEvent): void {
  const { target } = event;
  if (!(target instanceof HTMLInputElement) || target.type !== 'color' || target.closest('#text-format')) return;
  event.preventDefault();
  event.stopPropagation();
  pickColor(target);
}

/** Resolves when every window shows the colours. If they can't be kept, none does. */
async function applyColors({ name, ...look }: Preferences['theme']): Promise<void> {
  const mode = colorMode(look);
  await board.theme(look);
  Object.assign(document.documentElement.dataset, { theme: isDark(mode) ? 'dark' : 'light', colorMode: mode });
  document.dispatchEvent(new CustomEvent('color-mode-applied', { detail: mode }));
}

declare global {
  interface DocumentEventMap {
    'color-mode-request': CustomEvent<ColorMode>;
    'color-mode-applied': CustomEvent<ColorMode>;
  }
}
