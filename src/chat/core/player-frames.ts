// Which frames the windows with a chat may show for its links.

import type { FrameNavigation } from '../../platform/host.ts';
import { mayShowPlayer, playerAt, youTube } from '../../platform/players.ts';

export type PlayerFrames = (frame: FrameNavigation) => boolean | { referrer: string };

/** `site` is the online service's address: YouTube plays for nobody who doesn't say where. */
export const playerFrames =
  (site: () => string): PlayerFrames =>
  (frame) =>
    mayShowPlayer(frame) && (playerAt(frame.address) === youTube ? { referrer: `${site()}/` } : true);
