// GIFs from GIPHY. Whatever names one, a search or somebody's message, is only believed when its pictures lie at
// GIPHY's own hosts.

import { fields, isText, isWithin } from '../model/reading.ts';
import type { Gif } from './messages.ts';

/** How many a search answers at once. */
export const gifsOnPage = 12;

export type GifSearch = {
  readonly key: string;
  /** Without one, those that are popular now. */
  readonly query: string;
  readonly offset: number;
};

export function giphyMedia(value: unknown): value is string {
  if (!isText(value, 2499) || !URL.canParse(value)) return false;
  const { protocol, username, password, port, hostname } = new URL(value);
  return protocol === 'https:' && !username && !password && !port && /^(media\d*|i)\.giphy\.com$/.test(hostname);
}

export function validGif(value: unknown): value is Gif {
  const { id, title, url, preview, width, height } = fields(value);
  return (
    isText(id) &&
    /^[a-z0-9]{1,100}$/i.test(id) &&
    isText(title, 200) &&
    giphyMedia(url) &&
    giphyMedia(preview) &&
    [width, height].every((side) => isWithin(side, 0, 4096) && side > 0)
  );
}

/** What GIPHY's answer holds, in the form that messages carry. */
export function readGifs(answer: unknown): Gif[] {
  const { data } = fields(answer);
  if (!Array.isArray(data)) return [];
  return data
    .map((entry) => {
      const { id, title, images } = fields(entry);
      const all = fields(images);
      const shown = fields(all['fixed_width'] ?? all['downsized'] ?? all['original']);
      const small = fields(all['fixed_width_small'] ?? shown);
      return {
        id,
        title: (isText(title) && title ? title : 'GIF').slice(0, 200),
        url: shown['url'],
        preview: small['url'],
        width: Number(shown['width']),
        height: Number(shown['height']),
      };
    })
    .filter(validGif);
}
