// Where the pages of our windows stand, as the browser sees it.

import type { WindowOptions } from './host.ts';

/** They may be let use the microphone and the camera. Permissions belong to a host, so each has one of its own. */
export const callPages: readonly string[] = ['call', 'direct-call'];
const apart = ['board', ...callPages];
/** Of pages without a window, which read files of strangers. */
export const unseenHost = 'unseen.localhost';
export const pageHosts = [...[...apart, 'shell'].map((name) => `${name}.localhost`), unseenHost];

/** Where the browser finds the way to sites; see gate.ts. */
export const gateAddress = 'http://gate.localhost:80';

export const hostOf = (page: string): string => `${apart.includes(page) ? page : 'shell'}.localhost`;

export function addressOf({ page, query }: Pick<WindowOptions, 'page' | 'query'>): string {
  const search = query ? `?${new URLSearchParams(query)}` : '';
  return `http://${hostOf(page)}/${page}/${search}`;
}
