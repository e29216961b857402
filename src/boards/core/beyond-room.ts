// What a board's own file can't hold is refused when it comes onto the board: once it is there, nothing of the board could
// be saved any more.

import { keyOf } from '../../core/file-version.ts';
import { findAsset } from '../../media/core/assets.ts';
import { byteLimit } from '../../model/byte-limit.ts';
import { isolated } from '../../model/isolated.ts';
import { isList } from '../../model/reading.ts';
import { ARCHIVE_LIMITS, type ArchiveLimits } from '../archive.ts';
import { openBoard } from './open-board.ts';

/** What is there stays, whatever it takes. */
const boundless = { entry: Infinity, archive: Infinity };

/** The reasons, by media, against those of `coming` that have no room beside the ones that are there. */
export function beyondRoom(there: unknown, coming: unknown): Record<string, string> {
  const reasons: Record<string, string> = {};
  // Another place has limits of its own, and says so itself.
  if (openBoard().place || !isList(there) || !isList(coming)) return reasons;
  // The archive holds each file once.
  const files = new Set<string>();
  let total = 0;
  /** Answers the reason if it has no room. */
  function take(id: unknown, most: Pick<ArchiveLimits, 'entry' | 'archive'>): string | undefined {
    const asset = findAsset(id);
    if (!asset || files.has(keyOf(asset))) return undefined;
    const size = Number.parseInt(asset.version ?? '0', 10);
    const name = `“${isolated(asset.name)}”`;
    if (size > most.entry)
      return `A board of this computer takes files of up to ${byteLimit(most.entry)}. ${name} is larger.`;
    if (total + size > most.archive)
      return `A board of this computer holds up to ${byteLimit(most.archive)}. ${name} has no room left.`;
    files.add(keyOf(asset));
    total += size;
    return undefined;
  }
  for (const id of there) take(id, boundless);
  for (const id of coming) {
    const reason = take(id, ARCHIVE_LIMITS);
    if (reason) reasons[String(id)] = reason;
  }
  return reasons;
}
