// Colours as boards keep them: "#" and six hexadecimal digits.

export const isColor = (value: unknown): value is string => typeof value === 'string' && /^#[\da-f]{6}$/i.test(value);

/** Red, green and blue, from 0 to 255. */
export function channels(color: string): [red: number, green: number, blue: number] {
  const value = Number.parseInt(color.slice(1), 16);
  return [value >> 16, (value >> 8) & 255, value & 255];
}

export const fromChannels = (rgb: readonly number[]): string =>
  `#${rgb.map((channel) => Math.round(channel).toString(16).padStart(2, '0')).join('')}`;

/** How much light a colour gives off, from 0 to 1: what the contrast between two is reckoned from. */
export function luminance(color: string): number {
  const [red, green, blue] = channels(color).map((channel) => {
    const part = channel / 255;
    return part <= 0.04045 ? part / 12.92 : ((part + 0.055) / 1.055) ** 2.4;
  }) as [number, number, number];
  return 0.2126 * red + 0.7152 * green + 0.0722 * blue;
}

/** How bright a colour looks, from 0 to 255. */
export function brightness(color: string): number {
  const [red, green, blue] = channels(color);
  // In thousandths, so that a middle grey is exactly 128.
  return (299 * red + 587 * green + 114 * blue) / 1000;
}

/** The ink, dark or white, that reads well on a colour. */
export const readableInk = (color: string): '#252321' | '#ffffff' => (luminance(color) > 0.36 ? '#252321' : '#ffffff');
