// Where a team's service is, and the links that lead to it.

/** Tokens leave this computer encrypted or not at all. */
export function isServiceAddress(text: string): boolean {
  const { protocol, hostname } = URL.canParse(text) ? new URL(text) : new URL('about:blank');
  return protocol === 'https:' || (protocol === 'http:' && hostname === '127.0.0.1');
}

/** Nobody on another computer can open a link that begins so. */
export const isOnlyHere = (address: string): boolean => /^http:\/\/(127\.0\.0\.1|localhost)[:/]/.test(`${address}/`);

/** Of a board that somebody hosts from their own computer: it is joined on the board, not on Home. */
export const isHostInvitation = (pasted: string): boolean => /^\s*PN1\./i.test(pasted);

export type TeamLink = { origin: string; invited?: string };

/** What somebody pastes to get to a team: the link of an invitation, or the address of the service alone. */
export function readTeamLink(pasted: string): TeamLink | undefined {
  const text = pasted.trim();
  // An address is often written without its beginning.
  const full = /^\w+:\/\//.test(text) ? text : `https://${text}`;
  if (!text || /\s/.test(text) || !URL.canParse(full)) return undefined;
  const { origin, protocol, pathname, searchParams } = new URL(full);
  if (!/^https?:$/.test(protocol)) return undefined;
  if (pathname === '/') return { origin };
  const invited = searchParams.get('invited') ?? '';
  return pathname === '/auth/signin' && /^[\w-]{22}$/.test(invited) ? { origin, invited } : undefined;
}
