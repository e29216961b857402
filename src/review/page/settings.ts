// What the reviewer has chosen: how times read, which notes show, how long drawings last. The controls hold it; some
// of it is kept in this page's storage for the next start.

import { drawingSeconds, frameRate, frameRates, type TimeDisplay, timeLabel } from '../../media/time.ts';
import { announcement, openList } from '../../page/announcement.ts';
import { byId } from '../../page/elements.ts';
import { keep, kept } from '../../page/storage.ts';
import type { NoteFilter } from '../comments.ts';

const lasting = ['review-note-filter', 'review-author', 'review-format', 'review-fps'];
const others = ['review-resolved', 'review-duration-unit', 'review-onion', 'review-onion-frames'];

export const settingsChanged = announcement();

const value = (id: string): string => byId<HTMLInputElement | HTMLSelectElement>(id).value;
const isOn = (id: string): boolean => byId<HTMLInputElement>(id).checked;

export const fps = (): number => frameRate(value('review-fps'));
const timeDisplay = (): TimeDisplay => value('review-format') as TimeDisplay;
/** Times are those of frames, except for the length of a video. */
export const reviewLabel = (time: number, isFrame = true): string => timeLabel(time, timeDisplay(), fps(), isFrame);
export const noteFilter = (): NoteFilter => value('review-note-filter') as NoteFilter;
/** Whoever knows the user's name adds it. On a team board, "You" would be whoever reads it. */
export const ownNames = openList<() => string | undefined>();
export const author = (): string => value('review-author').trim() || [...ownNames].map((name) => name()).join('');
export const showsResolved = (): boolean => isOn('review-resolved');

const drawingUnit = (): 'frames' | 'seconds' => value('review-duration-unit') as 'frames' | 'seconds';
export const newDrawingSeconds = (): number => drawingSeconds(value('review-duration'), drawingUnit(), fps());
export const onionSkins = (): { onion: boolean; frames: number } => ({
  onion: isOn('review-onion'),
  frames: Number(value('review-onion-frames')) || 2,
});

/** Frames are spoken of, so it matters how many make a second. */
export const needsFrameRate = (): boolean => timeDisplay() !== 'standard' || drawingUnit() === 'frames';

export function installReviewSettings(): void {
  byId('review-fps').append(
    ...frameRates.map(
      (rate) => new Option(`${rate} fps`, `${rate}`, rate === frameRate(undefined), rate === frameRate(undefined)),
    ),
  );
  for (const id of lasting) {
    const control = byId<HTMLInputElement | HTMLSelectElement>(id);
    const last = kept(id);
    const isChoice = control instanceof HTMLSelectElement;
    if (last && (!isChoice || [...control.options].some((option) => option.value === last))) control.value = last;
    control.addEventListener('change', () => keep(id, control.value.trim()));
  }
  for (const id of [...lasting, ...others]) byId(id).addEventListener('change', () => settingsChanged.tell());
}
