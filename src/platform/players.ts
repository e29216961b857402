// The players of two other sites, which pages of ours may show in a frame: where they stand, and what they ask for.

import type { FrameNavigation } from './host.ts';

type Player = {
  readonly origin: string;
  readonly path: RegExp;
  /** Its page, pictures and films come from there, and from all hosts below. */
  readonly hosts: readonly string[];
};

export const youTube: Player = {
  origin: 'https://www.youtube-nocookie.com',
  path: /^\/embed\/[\w-]{11}$/,
  hosts: [
    ...['youtube-nocookie.com', 'youtube.com', 'googlevideo.com', 'ytimg.com', 'ggpht.com', 'jnn-pa.googleapis.com'],
    ...['www.gstatic.com', 'fonts.gstatic.com', 'www.google.com'],
  ],
};
const vimeo: Player = {
  origin: 'https://player.vimeo.com',
  path: /^\/video\/\d+$/,
  hosts: ['vimeo.com', 'vimeocdn.com', 'vod-adaptive.akamaized.net', 'vod-progressive.akamaized.net'],
};
const players = [youTube, vimeo];

export const playerOrigins: readonly string[] = players.map(({ origin }) => origin);

/** The player at this very address. */
export function playerAt(address: string): Player | undefined {
  const url = URL.canParse(address) ? new URL(address) : undefined;
  if (!url || url.username || url.password) return undefined;
  return players.find(({ origin, path }) => url.origin === origin && path.test(url.pathname));
}

/** A page may show a player in a new frame of its own. What the player then shows in there is its own affair. */
export function mayShowPlayer({ address, shown, around }: FrameNavigation): boolean {
  const outermost = around.length > 1 ? around.at(-2)! : shown;
  if (playerAt(outermost)) return address.startsWith('https://');
  return around.length === 1 && !shown && !!playerAt(address);
}
