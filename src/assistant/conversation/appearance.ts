// The colours of the assistant's page and its bar: those of the board, kept readable over whatever lies behind them.

import { contrast } from '../../chrome/palette.ts';
import { channels, fromChannels, isColor } from '../../model/colors.ts';

export type BoardColors = { surface: string; text: string; accent: string; bg: string };

const standard: BoardColors = { surface: '#22252b', text: '#e6e8ec', accent: '#b7ee85', bg: '#17191e' };

const [black, white] = ['#000000', '#ffffff'];

export function palette(given: Partial<Record<keyof BoardColors, unknown>>): Record<string, string> {
  const color = (name: keyof BoardColors) => (isColor(given[name]) ? given[name] : standard[name]);
  const [surface, text, accent] = [color('surface'), color('text'), color('accent')];
  const stronger = contrast(white, surface) > contrast(black, surface) ? white : black;
  const readable = contrast(text, surface) >= 4.8 ? text : stronger;
  return {
    '--canvas-surface': surface,
    '--canvas-text': text,
    '--canvas-accent': accent,
    '--canvas-bg': color('bg'),
    '--assistant-text': readable,
    '--assistant-fill': glassFill(surface, readable),
    '--assistant-ink': contrast(white, accent) > contrast(standard.bg, accent) ? white : standard.bg,
  };
}

/** What shows of a surface that lets some of the colour below it through. */
export function blend(surface: string, underlay: string, opacity: number): string {
  const below = channels(underlay);
  return fromChannels(channels(surface).map((channel, at) => channel * opacity + below[at]! * (1 - opacity)));
}

/** How much of the surface has to cover what is below, for the text to stay readable over anything. */
export function glassFill(surface: string, text: string): string {
  const isReadable = (percent: number) =>
    [black, white].every((underlay) => contrast(text, blend(surface, underlay, percent / 100)) >= 4.5);
  let percent = 72;
  while (percent < 100 && !isReadable(percent)) percent++;
  return `${percent}%`;
}
