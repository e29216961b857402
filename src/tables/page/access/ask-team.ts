// What only the online service does for tables.

import type { AskTeam } from '../../changes/requests.ts';
import { needsCloud } from '../state/local-store.ts';
import { place } from '../state/tables.ts';

/** Fails on boards that are kept on this computer. */
export const askTeam: AskTeam = async (action, ...data) => ofTeam()(action, ...data);

/** For what has to be known before the user goes to any trouble. */
export function ofTeam(): AskTeam {
  if (!place?.askTeam) throw new Error(needsCloud);
  return place.askTeam;
}
