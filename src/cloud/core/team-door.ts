// The way to a team's service: Home takes the link of an invitation, or the team's address, and leads back to the service
// of this computer.

import type { Team } from '../home-bridge.ts';
import { accountRoutes } from '../routes.ts';
import { isHostInvitation, isOnlyHere, isServiceAddress, readTeamLink, type TeamLink } from '../team-link.ts';
import { type CloudFetch, Refused } from './cloud-fetch.ts';
import type { ChosenAddress } from './service-address.ts';
import { steadily } from './steadily.ts';

const noInvitation = 'This isn’t an invitation. Copy the whole link once more.';
const toBoard =
  'This invitation is to a board on somebody’s computer. Paste it on your canvas, in the File menu under “Share board…”.';
const notFromHere = 'This link only opens on the computer that made it. Ask for one with https:// in front.';

export function teamDoor(cloudFetch: CloudFetch, address: ChosenAddress) {
  /** The link that led here, until somebody has signed in. With the code of an invitation, that one signs up. */
  let followed: { invited?: string | undefined } | undefined;

  /** Whether the service at an address knows the invitation; fails when there is none. */
  async function knows({ origin, invited: code = '' }: TeamLink): Promise<boolean> {
    const { path } = accountRoutes.invitation;
    const asked = steadily(cloudFetch, `${origin}${path}?${new URLSearchParams({ code })}`, { longest: 15_000 });
    const answer = await asked.catch((error) => {
      if (error instanceof Refused) throw error;
    });
    // A web server that stands in front of it may answer in its place.
    if (!answer || answer.status >= 500)
      throw new Error(`${new URL(origin).host} doesn’t answer. Try again in a moment.`);
    const { isOpen } = Object(answer.ok && (await answer.json().catch(() => undefined))) as { isOpen?: unknown };
    if (typeof isOpen !== 'boolean') throw new Error(noInvitation);
    return isOpen;
  }

  return {
    invited: (): string | undefined => followed?.invited,
    /** It has been used. */
    forget: (): void => void (followed = undefined),
    team(): Team {
      const hostOf = (text: string): string => (URL.canParse(text) ? new URL(text).host : text);
      const last = hostOf(address.lastTeam);
      if (address.team) return { name: hostOf(address.team), last };
      return { name: followed ? 'this computer' : '', last };
    },
    async join(pasted: string): Promise<void> {
      if (isHostInvitation(pasted)) throw new Error(toBoard);
      const link = readTeamLink(pasted);
      if (!link) throw new Error(noInvitation);
      if (!isServiceAddress(link.origin)) throw new Error(notFromHere);
      const isOwn = isOnlyHere(link.origin) && !address.team && link.origin === (await address.origin());
      // Somebody else's computer has the same address, so only the service that made the link counts.
      const isOpen = await knows(link).catch((error) => {
        throw isOnlyHere(link.origin) ? new Error(notFromHere) : error;
      });
      if (isOnlyHere(link.origin) && link.invited && !isOpen) throw new Error(notFromHere);
      if (!isOwn) address.choose(link.origin);
      // Who has used it already has an account, and signs in.
      followed = { invited: isOpen ? link.invited : undefined };
    },
    leave(): void {
      followed = undefined;
      address.choose('');
    },
    goBack(): void {
      if (address.lastTeam) address.choose(address.lastTeam);
    },
  };
}
