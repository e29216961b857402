// What a card under a message shows of a link.

export type LinkPreview = {
  url: string;
  kind: 'youtube' | 'vimeo' | 'video' | 'audio' | 'image' | 'link';
  provider: string;
  title: string;
  author?: string;
  description?: string;
  /** A data address. */
  thumbnail?: string;
  /** The address of another site's player. */
  embed?: string;
  /** The address of a video or a sound, for `loadable`. */
  media?: string;
  /** Whether there is anything worth showing. */
  available: boolean;
};
