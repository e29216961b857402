// The web addresses that tables hold: plain links, and media shared through a storage provider.

import { isAmong, type Provider, sharedLinkHosts } from '../../imports/hosts.ts';
import type { Link } from '../table.ts';

const addressLimit = 4000;

export function isWebAddress(value: unknown): value is string {
  return typeof value === 'string' && value.length <= addressLimit && /^https?:\/\//i.test(value);
}

/** Whether the address is a shared link of this provider: no user name, no port, no other host. */
export function isSharedLink(provider: unknown, address: string): boolean {
  if (provider !== 'dropbox' && provider !== 'google' && provider !== 'frameio') return false;
  const host = /^https:\/\/([a-z\d.-]+)(?:[/?#]|$)/i.exec(address)?.[1];
  return host !== undefined && isAmong(sharedLinkHosts[provider], host.toLowerCase());
}

/** What a link that the user has pasted shares, and its address in one form. */
export function detectSource(text: string): { provider: Provider; url: string } {
  const { protocol, username, password, port, hostname, href } = new URL(text.trim());
  if (protocol !== 'https:' || username || password || port)
    throw new Error('Use a shared HTTPS link from Dropbox, Google Drive or Frame.io.');
  const providers = Object.keys(sharedLinkHosts) as Provider[];
  const provider = providers.find((provider) => isAmong(sharedLinkHosts[provider], hostname));
  if (!provider) throw new Error('Supported sources: Dropbox, Google Drive and Frame.io.');
  return { provider, url: href };
}

/** A link with the short label that cells show: its own, else the host without its "www.". */
export function compactLink(link: string | Link): Link {
  const { url = '', label = '' } = typeof link === 'string' ? { url: link } : link;
  return { url, label: label || hostOf(url) || url };
}

function hostOf(url: string): string {
  try {
    return new URL(url).hostname.replace(/^www\./i, '');
  } catch {
    return '';
  }
}
