// Playing a video and going through it frame by frame, with what was said and drawn as marks above its timeline.

import { framePlayer, playerNews } from '../../../media/page/frame-player.ts';
import { followFrames, frameLength, scoutOf } from '../../../media/page/shown-frames.ts';
import { nearestRate, timeLabel } from '../../../media/time.ts';
import { announcement, hearAll } from '../../../page/announcement.ts';
import { byId, closePlayer } from '../../../page/elements.ts';
import { nextFrame } from '../../../page/frames.ts';
import { keepIcon } from '../../../page/icons.ts';
import type { Entry } from '../../markers.ts';
import { timelineStrip } from '../../page/marks.ts';
import { noteLength } from './files.ts';
import { choose, chosen, fileShown, shown, threads, threadsChanged, threadsOn } from './review.ts';
import { surfaceChanged, video } from './stage.ts';

/** The video has moved, started or stopped. */
export const moved = announcement();

/** No browser knows the rate of a video, but two frames that follow each other tell it. */
const fps = (): number => nearestRate(video ? frameLength(video) : 1 / 24);
const frames = framePlayer({ player: () => video, fps, moved: () => moved.tell() });
export const { duration, frame, playhead, destination, underWay, pause } = frames;

// A browser that refuses shows it: the button still says "Play".
const toggle = (): Promise<void> => frames.toggle().catch(() => {});

/** Two frames that follow each other were seen, or are looked for. */
let measured: Promise<void> | undefined;

/** To the next frame (1), or the one before (-1). */
async function step(by: 1 | -1): Promise<void> {
  pause();
  await (measured ??= measure(video!));
  frames.step(by);
}

/** Looks for them at the film's beginning, in a player that nobody sees. */
async function measure(film: HTMLVideoElement): Promise<void> {
  const player = await scoutOf(film);
  const { seek, arrived, frame } = framePlayer({ player: () => player, fps, moved() {} });
  const look = async (time: number): Promise<number> => {
    seek(time);
    await arrived();
    return frame().begin;
  };
  // At 50 and more frames a second, there is one between them.
  await look((await look(1 / 24)) / 2);
  closePlayer(player);
}

/** Shows the moment of a thread, and chooses it if it is a comment. */
export function jumpTo(id: string): void {
  const thread = threads.get(id);
  if (!thread) return;
  if (video) {
    pause();
    // A drawing shows from the first frame on that begins then.
    frames.seek(thread.time, thread.strokes.length > 2);
  }
  choose(thread.isDrawing ? undefined : id);
}

function follow(player: HTMLVideoElement): void {
  for (const type of playerNews) player.addEventListener(type, () => player === video && moved.tell());
  player.addEventListener('pause', () => player === video && frames.stay());
  measured = undefined;
  player.addEventListener('frame', () => {
    if (player === video && !player.paused) measured ??= Promise.resolve();
  });
  followFrames(player, true);
}

function entries(): Entry[] {
  return threadsOn(shown).flatMap(({ id, time, end_time: end, text, author, isDrawing, strokes }) => [
    ...(isDrawing ? [] : [{ kind: 'comment' as const, id, start: time, end, text, author }]),
    ...(strokes.length > 2 ? [{ kind: 'drawing' as const, id, start: time, text: isDrawing ? text : 'Drawing' }] : []),
  ]);
}

function draw(): void {
  if (!video) return;
  const length = duration() ?? 0;
  const time = playhead();
  const share = `${length ? (time / length) * 100 : 0}%`;
  byId('played').style.width = share;
  byId('knob').style.left = share;
  const slider = byId<HTMLInputElement>('position');
  slider.max = String(length || 1);
  slider.valueAsNumber = time;
  slider.ariaValueText = timeLabel(time);
  byId('now').textContent = frames.loads() ? `Loading… ${timeLabel(time)}` : timeLabel(time);
  byId('length').textContent = timeLabel(length);
  const isSilent = video.muted || video.volume === 0;
  if (video.paused) keepIcon(byId('play'), 'play', 'Play');
  else keepIcon(byId('play'), 'pause', 'Pause');
  if (isSilent) keepIcon(byId('mute'), 'mute', 'Sound on');
  else keepIcon(byId('mute'), 'sound', 'Sound off');
  byId<HTMLInputElement>('volume').valueAsNumber = video.muted ? 0 : video.volume;
}

export function installPlayback(): void {
  const strip = timelineStrip(byId('marks'), {
    label: (time) => timeLabel(time),
    isChosen: ({ id }) => id === chosen,
    jumpTo: ({ id }) => jumpTo(id),
    look: ({ id }) => (threads.get(id)?.origin === 'app' ? 'team' : ''),
  });
  const marks = (): void => strip.show(video ? entries() : [], duration());
  let known: number | undefined;
  moved.hear(() => {
    nextFrame(draw);
    const length = duration();
    if (length === known) return;
    known = length;
    if (length) noteLength(shown, length);
    nextFrame(marks);
  });
  hearAll([threadsChanged, surfaceChanged], () => nextFrame(marks));
  new ResizeObserver(() => nextFrame(marks)).observe(byId('marks'));
  fileShown.hear(() => {
    known = undefined;
    if (video) follow(video);
    nextFrame(draw);
  });

  const on = (id: string, type: string, act: (player: HTMLVideoElement) => unknown): void =>
    byId(id).addEventListener(type, () => void (video && act(video)));
  on('play', 'click', toggle);
  on('back', 'click', () => step(-1));
  on('forth', 'click', () => step(1));
  on('medium', 'click', () => !document.body.classList.contains('drawing') && toggle());
  on('position', 'input', () => {
    pause();
    frames.seek(byId<HTMLInputElement>('position').valueAsNumber);
  });
  on('mute', 'click', (player) => (player.muted = !player.muted));
  on('volume', 'input', (player) => {
    player.volume = byId<HTMLInputElement>('volume').valueAsNumber;
    player.muted = player.volume === 0;
  });
  byId('fullscreen').addEventListener('click', fullscreen);
  document.addEventListener('keydown', key);
}

/** Phones may only show the video itself in this way. */
function fullscreen(): void {
  const stage = byId('stage');
  const player = video as (HTMLVideoElement & { webkitEnterFullscreen?(): void }) | undefined;
  if (document.fullscreenElement) void document.exitFullscreen();
  else if (document.fullscreenEnabled) stage.requestFullscreen().catch(() => {});
  else player?.webkitEnterFullscreen?.();
}

function key(event: KeyboardEvent): void {
  const { target, key, ctrlKey, metaKey, altKey } = event;
  if (!video || ctrlKey || metaKey || altKey || !(target instanceof HTMLElement)) return;
  if (target.matches('textarea, input:not([type="range"])')) return;
  const by = key === 'ArrowLeft' ? -1 : key === 'ArrowRight' ? 1 : undefined;
  if (by && target.id !== 'volume') void step(by);
  else if (key === ' ' && !target.matches('button, a')) void toggle();
  else return;
  event.preventDefault();
}
