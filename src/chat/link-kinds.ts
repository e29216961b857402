// What a link leads to, as far as its address tells.

import type { LinkPreview } from './link-preview.ts';

export type LinkKind = Pick<LinkPreview, 'kind' | 'provider'> & {
  /** Where the service answers with title and author. */
  oEmbed?: string;
  poster?: string;
};

const extensions: readonly [LinkPreview['kind'], RegExp][] = [
  ['video', /\.(mp4|webm|m4v|mov)$/i],
  ['audio', /\.(mp3|m4a|ogg|wav)$/i],
  ['image', /\.(png|jpe?g|gif|webp|avif)$/i],
];

export function classify(url: URL): LinkKind {
  const host = url.hostname.replace(/^www\./, '');
  const video = youTubeId(host, url);
  if (video) {
    const watch = encodeURIComponent(`https://www.youtube.com/watch?v=${video}`);
    return {
      ...{ kind: 'youtube', provider: 'YouTube' },
      oEmbed: `https://www.youtube.com/oembed?format=json&url=${watch}`,
      poster: `https://i.ytimg.com/vi/${video}/hqdefault.jpg`,
    };
  }
  if (/^(player\.)?vimeo\.com$/.test(host) && /(^|\/)(video\/)?\d+(\/[\da-f]+)?\/?$/.test(url.pathname))
    return {
      ...{ kind: 'vimeo', provider: 'Vimeo' },
      oEmbed: `https://vimeo.com/api/oembed.json?url=${encodeURIComponent(url.href)}`,
    };
  return { kind: extensions.find(([, ending]) => ending.test(url.pathname))?.[0] ?? 'link', provider: host };
}

function youTubeId(host: string, { pathname, searchParams }: URL): string | undefined {
  let id: string | null | undefined;
  if (host === 'youtu.be') id = pathname.split('/')[1];
  else if (/^(m\.)?youtube(-nocookie)?\.com$/.test(host))
    id = searchParams.get('v') ?? /^\/(?:shorts|embed|live)\/([^/]+)/.exec(pathname)?.[1];
  return id && /^[\w-]{11}$/.test(id) ? id : undefined;
}
