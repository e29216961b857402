// Where a guest writes. What hasn't been sent stays with its file: on another file, after a failure and after a reload.

import { timeLabel } from '../../../media/time.ts';
import { hearAll } from '../../../page/announcement.ts';
import { byId } from '../../../page/elements.ts';
import { nextFrame } from '../../../page/frames.ts';
import { uid } from '../../../page/ids.ts';
import { keep, kept } from '../../../page/storage.ts';
import { type Line, linesOf } from '../../links/threads.ts';
import { draftsAt } from '../../page/drafts.ts';
import { draw as drawOn, isDrawing, lines, linesChanged, setLines } from './ink.ts';
import { destination, moved, pause, playhead, underWay } from './playback.ts';
import { choose, file, fileShown, nameFirst, say, shown, threads } from './review.ts';
import { canDraw, surfaceChanged, video } from './stage.ts';

type Draft = { id: string; text: string; time: number; end: number | null; lines: readonly Line[] };

const field = (): HTMLTextAreaElement => byId('text');
const name = (): HTMLInputElement => byId('name');
const drafts = draftsAt<Draft>(`drafts ${location.pathname}`);
const nameKey = 'review-guest';

/** Where the comment goes. It follows the playhead until something has been written or drawn, and the film `comes` to rest. */
let place: { start: number; end: number | null; comes?: object | undefined } = { start: 0, end: null };
/** The comment is about a stretch that ends at the playhead. */
let isOpenEnded = false;
/** A repeat after a lost answer has the same one. */
let id = uid();

const hasBegun = (): boolean => !!field().value.trim() || lines.length > 0;

function follow(): void {
  if (!video) place = { start: 0, end: null };
  else if (isOpenEnded) place = { start: place.start, end: destination() > place.start ? destination() : null };
  else if ((!hasBegun() || place.comes) && place.end === null)
    place = { start: destination(), end: null, comes: underWay() };
}

function draw(): void {
  follow();
  const { start, end } = place;
  const chip = byId('place');
  chip.hidden = !video;
  chip.textContent = end === null ? timeLabel(start) : `${timeLabel(start)} – ${timeLabel(end)}`;
  byId('stretch').hidden = !video;
  byId('stretch').ariaPressed = String(isOpenEnded || end !== null);
  const about = {
    image: 'Comment on this picture',
    video: 'Comment at this moment',
    pdf: 'Comment on this PDF',
    note: 'Comment on this note',
  };
  const words = isOpenEnded
    ? 'Go to where it ends'
    : lines.length
      ? 'With your drawing'
      : end === null
        ? about[file().type]
        : 'Comment on this stretch';
  byId('about').textContent = words;
  byId('begin').textContent = video ? `Comment at ${timeLabel(playhead())}…` : 'Leave a comment…';
  const pen = byId<HTMLButtonElement>('draw');
  pen.hidden = !canDraw;
  pen.ariaPressed = String(isDrawing);
  byId<HTMLButtonElement>('pen-undo').disabled = !lines.length;
}

function complain(sentence = ''): void {
  byId('failure').textContent = sentence;
  byId('failure').hidden = !sentence;
  byId('reads').hidden = !!sentence;
}

function keepDraft(): void {
  const draft: Draft = { id, text: field().value, time: place.start, end: place.end, lines };
  drafts.keep(shown, hasBegun() ? draft : undefined);
}

function takeDraft(): void {
  const draft = { ...drafts.all()[shown] } as Partial<Draft>;
  const { text = '', time = 0, end = null } = draft;
  id = draft.id ?? uid();
  field().value = text;
  isOpenEnded = false;
  place = { start: time, end };
  const known = Array.isArray(draft.lines) ? draft.lines : [];
  setLines(linesOf({ strokes: known.map(({ stroke }) => stroke), styles: known.map(({ style }) => style) }));
  drawOn(false);
  complain();
}

/** What has been written and drawn on a file, as it is kept. */
function begunOn(at: number): string {
  const { text, lines } = { ...drafts.all()[at] } as Partial<Draft>;
  return JSON.stringify([text, lines]);
}

async function post(): Promise<void> {
  const button = byId<HTMLButtonElement>('post');
  if (button.disabled) return;
  if (!hasBegun()) {
    complain('Write a comment first.');
    field().focus();
    return;
  }
  if (!name().value.trim()) {
    complain(nameFirst);
    name().focus();
    return;
  }
  button.disabled = true;
  complain();
  const known = new Set(threads.keys());
  const at = shown;
  const sent = begunOn(at);
  try {
    await say({
      ...{ id, file: at, author: name().value, text: field().value, time: place.start, end: place.end },
      strokes: lines.map(({ stroke }) => stroke),
      styles: lines.map(({ style }) => style),
    });
  } catch (error) {
    if (at === shown) complain((error as Error).message);
    return;
  } finally {
    button.disabled = false;
  }
  // Who has gone on writing meanwhile keeps it all: sent again, it takes the place of what was sent now.
  if (begunOn(at) !== sent) return;
  drafts.keep(at);
  if (at !== shown) return;
  takeDraft();
  const mine = [...threads.values()].findLast((thread) => !known.has(thread.id) && thread.origin === 'guest');
  if (mine) choose(mine.id);
  if (document.body.dataset['view'] === 'write') history.back();
}

export function installComposer(): void {
  const soon = (): void => nextFrame(draw);
  hearAll([moved, linesChanged, surfaceChanged], soon);
  fileShown.hear(() => {
    takeDraft();
    soon();
  });
  linesChanged.hear(keepDraft);
  name().value = kept(nameKey) ?? '';
  name().addEventListener('input', () => keep(nameKey, name().value.trim()));
  field().addEventListener('focus', () => {
    pause();
    // The stretch ends where the guest begins to write of it.
    isOpenEnded = false;
    soon();
  });
  field().addEventListener('input', () => {
    complain();
    keepDraft();
    soon();
  });
  byId('place').addEventListener('click', () => {
    pause();
    isOpenEnded = false;
    place = { start: playhead(), end: null };
    keepDraft();
    soon();
  });
  byId('stretch').addEventListener('click', () => {
    isOpenEnded = !isOpenEnded && place.end === null;
    if (!isOpenEnded) place = { start: place.start, end: null };
    soon();
  });
  byId('draw').addEventListener('click', () => drawOn(!isDrawing));
  byId('write').addEventListener('submit', (event) => {
    event.preventDefault();
    void post();
  });
  field().addEventListener('keydown', (event) => {
    const isPhone = document.body.dataset['view'] === 'write';
    // In Safari, a composition is over before the Enter that accepts it; this code is all that tells.
    const isComposing = event.isComposing || event.keyCode === 229;
    if (event.key !== 'Enter' || event.shiftKey || isComposing || isPhone) return;
    event.preventDefault();
    void post();
  });
}
