// Where the pages of our windows stand, as the browser sees it.

import type { WindowOptions } from './host.ts';

export const hostOf = (page: string): string => (page === 'board' ? 'board.localhost' : 'shell.localhost');

export function addressOf({ page, query }: Pick<WindowOptions, 'page' | 'query'>): string {
  const search = query ? `?${new URLSearchParams(query)}` : '';
  return `http://${hostOf(page)}/${page}/${search}`;
}
