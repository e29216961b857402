// What a window shows and where its main frame may go: to the page of ours that the core has chosen, and with a site to
// that site's pages, as far as the window's owner lets it.

import { addressOf } from './addresses.ts';
import type { WindowOptions } from './host.ts';

export class Course {
  readonly #site: string | undefined;
  #own: string | undefined;
  #shown: string;

  constructor({ page, site }: Pick<WindowOptions, 'page' | 'site'>) {
    this.#site = site && checkedOrigin(site.origin);
    this.#own = addressOf({ page });
    this.#shown = page;
  }

  /** The name of one of our pages, or a whole address outside. */
  get shown(): string {
    return this.#shown;
  }
  get isOutside(): boolean {
    return this.#shown.includes('://');
  }

  /** The address of a page that the core wants to show. */
  set(place: string): string {
    if (place.includes('://')) return place;
    this.#own = addressOf({ page: place });
    return this.#own;
  }

  allows(address: string, ask: ((address: string) => boolean) | undefined): boolean {
    if (address.split('?')[0] === this.#own) return true;
    // The owner hears of other addresses as well, and may open them elsewhere.
    const isWanted = !!this.#site && ask?.(address) !== false;
    return isWanted && new URL(address).origin === this.#site;
  }

  went(address: string): void {
    // Another page of ours was on its way when the core changed its mind, and the wanted one follows.
    const own = this.#own && new URL(address).origin === new URL(this.#own).origin;
    this.#shown = own ? new URL(address).pathname.replaceAll('/', '') : address;
    // From now on none of our pages can be reached but by the core.
    if (!own) this.#own = undefined;
  }
}

function checkedOrigin(address: string): string {
  const { origin, protocol, hostname } = new URL(address);
  if (protocol === 'https:' || (protocol === 'http:' && hostname === '127.0.0.1')) return origin;
  throw new Error('The address of the online service must begin with "https://".');
}
