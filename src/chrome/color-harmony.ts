// Colours as the picker sees them: hue in degrees, saturation and value from 0 to 1; and the rules that
// suggest colours which go with another.

import { channels, fromChannels, isColor } from '../model/colors.ts';

type Hsv = { readonly hue: number; readonly saturation: number; readonly value: number };

const offsets = {
  pair: [0, 180],
  nearby: [-30, 0, 30],
  trio: [0, 120, 240],
  split: [0, 150, 210],
} as const;
export type Rule = keyof typeof offsets;

/** A grey has no hue of its own. */
export function toHsv(color: string): Omit<Hsv, 'hue'> & { readonly hue: number | undefined } {
  const [r, g, b] = channels(color).map((channel) => channel / 255) as [number, number, number];
  const value = Math.max(r, g, b);
  const d = value - Math.min(r, g, b);
  const saturation = value && d / value;
  if (!d) return { hue: undefined, saturation, value };
  const sextant = value === r ? ((g - b) / d + 6) % 6 : value === g ? (b - r) / d + 2 : (r - g) / d + 4;
  return { hue: 60 * sextant, saturation, value };
}

export function fromHsv({ hue, saturation, value }: Hsv): string {
  const channel = (n: number) => {
    const k = (n + hue / 60) % 6;
    return 255 * value * (1 - saturation * Math.max(0, Math.min(k, 4 - k, 1)));
  };
  return fromChannels([channel(5), channel(3), channel(1)]);
}

/** The colours that a rule suggests for a colour, itself among them. */
export function harmonyColors(color: string, rule: string): string[] {
  if (!isColor(color) || !Object.hasOwn(offsets, rule)) return [];
  const { hue = 0, saturation, value } = toHsv(color);
  return offsets[rule as Rule].map((offset) => fromHsv({ hue: (hue + offset + 360) % 360, saturation, value }));
}
