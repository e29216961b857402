// Has the core upload original files of the board to Dropbox, and leaves a note on the board that says what came of it.

import { edit } from '../../../canvas/page/board/edits.ts';
import { prefs } from '../../../canvas/page/board/preferences.ts';
import { scene } from '../../../canvas/page/board/scene.ts';
import { isolated } from '../../../model/isolated.ts';
import { demand } from '../../../model/reading.ts';
import { uid } from '../../../page/ids.ts';
import { call } from '../../../page/results.ts';
import { toast } from '../../../page/toast.ts';
import { freePlaces } from '../../plan/free-place.ts';
import type { Action } from '../../plan/plan.ts';
import { boardInSight, wayTo } from './in-sight.ts';

/** In characters: what a note may hold. */
const longestReport = 50_000;

export async function uploadFiles(actions: readonly Action[]): Promise<string> {
  // Kept to notice, after each wait for an upload, whether another board has taken this one's
  // place.
  const open = scene;
  const lines: [string, string][] = [];
  for (const { assetIds, folder } of actions) {
    const ids = assetIds as string[];
    // Checked for each action just before its own upload, so files of earlier actions may already
    // be uploaded when this fails.
    demand(
      ids.every((id) => scene.items.some(({ assetId }) => assetId === id)),
      'An upload file is no longer on this board.',
    );
    const { results, failures } = await call(board.ai('dropbox-upload', { ids, folder: String(folder) }));
    for (const { name, path, alreadyPresent } of results)
      lines.push([`${alreadyPresent ? 'Already present' : 'Uploaded'}: ${isolated(name)}`, path]);
    for (const { name, error } of failures) lines.push([`Needs attention: ${isolated(name)}`, error]);
    // Failing here keeps the report from landing on a board that the files don't belong to.
    demand(scene === open, 'Board changed. Completed Dropbox uploads remain in the destination.');
  }
  const size = { w: 480, h: 500 };
  const [place] = freePlaces(scene, [size], boardInSight());
  // Each file takes two lines, what came of it and then its path or error, with an empty line
  // between files.
  const text = lines.map((line) => line.join('\n')).join('\n\n');
  edit(() =>
    scene.items.push({
      ...{ id: uid(), type: 'note', name: 'Dropbox transfer report', text: text.slice(0, longestReport) },
      ...{ ...place!, ...size, locked: false, noteColor: prefs.noteColor },
    }),
  );
  // There is no way if the note is already in sight, and then no toast either.
  const go = wayTo([{ ...place!, ...size }]);
  if (go) toast('Kestle has left a report of the upload on the board.', false, { label: 'Show', go });
  // The answer holds all lines, even where the note's text was cut at its limit.
  return lines.flat().join('\n');
}
