// The fonts that texts may have. Boards keep the name; where the font is missing, the nearest one shows.

import type { Font } from '../model/scene.ts';

const stacks: Record<Font, string> = {
  'Segoe UI': '"Segoe UI", "Radio Canada Big", "Noto Color Emoji", system-ui, sans-serif',
  Arial: 'Arial, "Liberation Sans", Helvetica, "Noto Color Emoji", sans-serif',
  Georgia: 'Georgia, Gelasio, "Liberation Serif", "Noto Serif", "Noto Color Emoji", serif',
  'Courier New': '"Courier New", "Liberation Mono", "Noto Color Emoji", monospace',
};

export const fontStack = (font: Font | undefined): string => stacks[font ?? 'Segoe UI'] ?? stacks['Segoe UI'];
