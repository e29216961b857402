// What the canvas asks of the core about review links.

import type { Canvas } from '../../boards/core/canvas.ts';
import { openBoard } from '../../boards/core/open-board.ts';
import type { ApiSetting } from '../../cloud/core/api.ts';
import type { Session } from '../../cloud/core/session.ts';
import { answerActions } from '../../core/answers.ts';
import { intactAsset } from '../../media/core/intact.ts';
import { stillAddresses } from '../../media/core/media.ts';
import type { Stills } from '../../media/core/stills.ts';
import type { Host } from '../../platform/host.ts';
import { reviewActions } from '../../review/core/review-links.ts';
import { boardBridge } from '../board-bridge.ts';

type Parts = { host: Host; setting: ApiSetting; session: Session; canvas: Canvas; stills: Stills };

/** In pixels: as sharp as guests' thumbnails need on any screen. */
const stillSize = 200;

/**
 * Connects the review actions with the parts of the core that they work on. The board's access and
 * the canvas window are looked up inside functions, at each call, so the answers follow whatever
 * is open by then. Sharing is refused only to viewers: without a team, access is undefined, which
 * passes.
 */
export function answerReviewRequests({ host, setting, session, canvas, stills }: Parts): void {
  answerActions(
    boardBridge.reviewShare,
    reviewActions({
      api: session.api,
      profile: setting.profile,
      secrets: host.secrets,
      clipboard: host.clipboard,
      openLink: host.openLink,
      origin: setting.address.origin,
      findAsset: intactAsset,
      // The lookup takes a list of pairs of id and size. Here it gets a single pair, and a missing
      // address becomes null.
      stillOf: async (id) => (await stillAddresses(stills, [[id, stillSize]]))[0] ?? null,
      canShare: () => openBoard().team?.access !== 'viewer',
      progress: (progress) => canvas.window().tell(boardBridge.onReviewShareProgress.channel, progress),
    }),
  );
}
