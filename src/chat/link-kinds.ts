// What a link leads to, as far as its address tells.

import type { LinkPreview } from './link-preview.ts';

/**
 * Only `kind` and `provider` are certain to be set; a plain link or a media file gets nothing
 * else.
 */
export type LinkKind = Pick<LinkPreview, 'kind' | 'provider' | 'embed'> & {
  /** Where the service answers with title and author. */
  oEmbed?: string;
  /**
   * Set for YouTube alone, where the address of the picture follows from the id.
   */
  poster?: string;
};

const extensions: readonly [LinkPreview['kind'], RegExp][] = [
  ['video', /\.(mp4|webm|m4v|mov)$/i],
  ['audio', /\.(mp3|m4a|ogg|wav)$/i],
  ['image', /\.(png|jpe?g|gif|webp|avif)$/i],
];

/** `site` is the online service's address, which YouTube's player wants to know. */
export function classify(url: URL, site: string): LinkKind {
  const host = url.hostname.replace(/^www\./, '');
  const video = youTubeId(host, url);
  if (video) {
    // Encoded as a whole, because it has a "?" and a "=" of its own and becomes one value in
    // another query.
    const watch = encodeURIComponent(`https://www.youtube.com/watch?v=${video}`);
    return {
      ...{ kind: 'youtube', provider: 'YouTube' },
      embed: `https://www.youtube-nocookie.com/embed/${video}?autoplay=0&origin=${encodeURIComponent(site)}`,
      oEmbed: `https://www.youtube.com/oembed?format=json&url=${watch}`,
      poster: `https://i.ytimg.com/vi/${video}/hqdefault.jpg`,
    };
  }
  // Reads the number at the end of the path and a key behind it: "/video/123/ab4f" gives 123 and
  // "ab4f". Without a match both are undefined.
  const [, film, pathKey] = /(?:^|\/)(?:video\/)?(\d+)(?:\/([\da-f]+))?\/?$/.exec(url.pathname) ?? [];
  if (/^(player\.)?vimeo\.com$/.test(host) && film) {
    // A key in the path goes before one in the query.
    const key = pathKey ?? url.searchParams.get('h');
    return {
      ...{ kind: 'vimeo', provider: 'Vimeo' },
      embed: `https://player.vimeo.com/video/${film}?autoplay=0&dnt=1${key ? `&h=${encodeURIComponent(key)}` : ''}`,
      oEmbed: `https://vimeo.com/api/oembed.json?url=${encodeURIComponent(url.href)}`,
    };
  }
  // Only the path is tested, so "/a.MP4?x=1" is still a video.
  return { kind: extensions.find(([, ending]) => ending.test(url.pathname))?.[0] ?? 'link', provider: host };
}

function youTubeId(host: string, { pathname, searchParams }: URL): string | undefined {
  let id: string | null | undefined;
  if (host === 'youtu.be') id = pathname.split('/')[1];
  else if (/^(m\.)?youtube(-nocookie)?\.com$/.test(host))
    id = searchParams.get('v') ?? /^\/(?:shorts|embed|live)\/([^/]+)/.exec(pathname)?.[1];
  // Exactly eleven letters, digits, "_" or "-", which is why classify can put the id into
  // addresses without encoding it. Whatever else stood there makes the link an ordinary one.
  return id && /^[\w-]{11}$/.test(id) ? id : undefined;
}
