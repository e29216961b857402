// Imports for the board that is open: what a link shares is downloaded beside the other media, and waits there until
// the board has it.

import { rm, writeFile } from 'node:fs/promises';
import { dirname } from 'node:path';
import type { OpenBoard } from '../../boards/core/open-board.ts';
import type { ImportProgress, OnProgress } from '../../bridge/progress.ts';
import { findAsset, registerAsset } from '../../media/core/assets.ts';
import { intactAsset } from '../../media/core/intact.ts';
import { byteLimit } from '../../model/byte-limit.ts';
import { isText } from '../../model/reading.ts';
import { sharedLinkHosts } from '../hosts.ts';
import type { ImportRequests } from '../requests.ts';
import { withTimes } from '../review-comments.ts';
import type { SharedLink } from '../shared-file.ts';
import { downloadSource } from './download-source.ts';
import { timing } from './frame-rate.ts';
import { readFrame, readFrameComments } from './review-video.ts';
import { largestStaging, type Shares, stagedBytes } from './share-page.ts';

export type SourceSetting = {
  readonly shares: Shares;
  /** Where downloads wait. */
  readonly folder: string;
  /** Another record for each board that is opened. */
  openBoard(): OpenBoard;
  /** Resolves when the service has the medium, and the board has taken the file over. */
  deliver(board: string, assetId: string, onProgress: OnProgress): Promise<void>;
  /** Tells the page how far its request has come. */
  tell(progress: ImportProgress & { id: string }): void;
  readonly fetcher?: typeof fetch;
};

export type SourceAnswers = {
  readonly [Action in keyof ImportRequests]: (
    data: Parameters<ImportRequests[Action]>[0],
  ) => Promise<ReturnType<ImportRequests[Action]>>;
};

/** With this mark beside it, the file goes at the next start. */
const dropLater = (path: string): Promise<void> => writeFile(`${path}.uploaded`, '');

export function sourceImports(setting: SourceSetting): SourceAnswers {
  const { shares, folder, openBoard, deliver, tell, fetcher = fetch } = setting;
  const telling = (id: string) => (progress: ImportProgress) => tell({ ...progress, id });

  /** The board that is open, for somebody who may change it. */
  function editable(): OpenBoard {
    const board = openBoard();
    if (board.team?.access === 'viewer') throw new Error('This board is view only.');
    return board;
  }

  /** The file of a medium that waits here. */
  function staged(assetId: unknown): string | undefined {
    const { path = '' } = findAsset(assetId) ?? {};
    return dirname(path) === folder ? path : undefined;
  }

  return {
    async source({ source, progressId }) {
      if ((await stagedBytes(folder)) > largestStaging)
        throw new Error(
          `Temporary imports have reached ${byteLimit(largestStaging)}. Finish saving this board and restart to clear completed imports before importing more. Unsaved media is preserved.`,
        );
      const board = editable();
      const { provider, url } = source ?? {};
      if (!isText(url) || !Object.hasOwn(sharedLinkHosts, provider)) throw new Error('Choose a shared link.');
      const onProgress = telling(progressId);
      const review = provider === 'frameio' ? await readFrame(shares, { url, dir: folder, onProgress }) : undefined;
      const { path, name } =
        review ?? (await downloadSource({ provider, url } as SharedLink, folder, { fetcher, onProgress }));
      try {
        if (openBoard() !== board) throw new Error('Board changed during import.');
        const assets = [await registerAsset(path, name)];
        if (!review) return { assets, errors: [] };
        const { fileId, comments } = review;
        return { assets, errors: [], frameio: { fileId, comments } };
      } catch (error) {
        await rm(path, { force: true });
        throw error;
      }
    },

    async 'source-complete'({ assetId, progressId }) {
      const path = staged(assetId);
      const { team, place } = openBoard();
      if (!path) return true;
      if (team) await deliver(team.id, assetId, telling(progressId));
      // The board may still show it from here. One that is kept elsewhere may need it longer.
      else if (!place) await dropLater(path);
      return true;
    },

    async 'source-drop'({ assetId, mayReturn }) {
      const path = staged(assetId);
      if (path) await (mayReturn ? dropLater(path) : rm(path, { force: true }));
      return true;
    },

    async 'frame-comments'({ source: { url }, assetId, fileId }) {
      const board = editable();
      const video = await intactAsset(assetId);
      if (!video) throw new Error('Linked media is unavailable.');
      const rate = await timing(video.path);
      const review = await readFrameComments(shares, { url, dir: folder });
      if (openBoard() !== board) throw new Error('Board changed during fetch.');
      if (review.fileId !== fileId) throw new Error('This source points to a different video version.');
      return withTimes(review, rate);
    },
  };
}
