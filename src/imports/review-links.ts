// Links to reviews that somebody shares on Frame.io: to one video, or to a file or folder of a project.

import { reviewHost, shortReviewHost } from './hosts.ts';
import { isPlainHttps } from './project-links.ts';

/** Answers the link in one form, or fails with the sentence. */
const reader =
  (path: RegExp, refusal: string) =>
  (link: string): string => {
    const url = URL.canParse(link) ? new URL(link) : undefined;
    const isShared =
      url &&
      isPlainHttps(url) &&
      ((url.hostname === shortReviewHost && /^\/[\w-]+\/?$/.test(url.pathname)) ||
        (url.hostname === reviewHost && path.test(url.pathname)));
    if (!isShared) throw new Error(refusal);
    return url.href;
  };

export const videoShareURL = reader(/^\/share\/[\w-]+(\/view\/[\w-]+)?\/?$/, 'Use a Frame.io V4 shared review link.');

export const projectShareURL = reader(
  /^\/share\/[\w-]+(\/(view\/)?[\w-]+)?\/?$/,
  'Use a Frame.io shared file or folder link.',
);

/** The share and the file that a page shows, by its address. */
export function shownFile(address: string): { share: string; file: string } | undefined {
  const { hostname, pathname } = new URL(address);
  const [, share, file] = /^\/share\/([\w-]+)\/view\/([\w-]+)\/?$/.exec(pathname) ?? [];
  return hostname === reviewHost && share && file ? { share, file } : undefined;
}
