// The links of a profile, as they are offered to others. Whatever isn't a plain address is left out.

import { networks, readSocials } from '../cloud/profile.ts';
import type { Profile } from '../cloud/routes.ts';
import { safeLink } from '../text/links.ts';

export type ProfileLink = { readonly sign: string; readonly name: string; readonly url: string };

const signs = { Facebook: 'f', Instagram: '◎', X: '𝕏', YouTube: '▶', LinkedIn: 'in', Website: '↗' } as const;

/** A second website has the same name as the first. */
export const networkLabel = (name: string): string => (name === 'Website' ? 'Additional website' : name);

export function profileLinks({
  email,
  website,
  socials,
}: Pick<Profile, 'email' | 'website' | 'socials'>): ProfileLink[] {
  const links = readSocials(socials);
  return [
    // What follows a question mark would fill in the letter.
    { sign: '✉', name: 'Email', url: email && `mailto:${encodeURIComponent(email).replace('%40', '@')}` },
    { sign: '↗', name: 'Website', url: safeLink(website) ?? '' },
    ...networks.map((name) => ({ sign: signs[name], name: networkLabel(name), url: safeLink(links[name]) ?? '' })),
  ].filter(({ url }) => url);
}
