// The playback bar that lies over a board video while the pointer or the focus is on it.

import { make } from '../../page/elements.ts';
import { iconButton, keepIcon } from '../../page/icons.ts';
import { closeIfHuge } from './no-picture.ts';
import { knownLength } from './video-length.ts';
import { openVideoOverlay } from './video-overlay.ts';

/**
 * After each of these, something in the bar may be out of date. `emptied` is among them because
 * the position changes, too, when the video loses its file.
 */
const changes = ['loadedmetadata', 'timeupdate', 'durationchange', 'play', 'pause', 'volumechange', 'emptied'];

/**
 * The controls change the video, not the bar: the events that the video fires then bring
 * `refresh`, so the bar is also right when something else plays or mutes it. Call this once for
 * each video, since a second call would add another bar and another set of listeners.
 */
export function installVideoControls(element: HTMLElement, video: HTMLVideoElement): void {
  closeIfHuge(video);
  const play = make('button', { type: 'button', onclick: togglePlay });
  const time = make('span', { className: 'vq-video-time' });
  const position = make('input', {
    ...{ type: 'range', min: '0', step: '0.01', ariaLabel: 'Video position', className: 'vq-video-position' },
    oninput: () => {
      // Without metadata, a seek would only set where playback is to start later.
      if (video.readyState) video.currentTime = position.valueAsNumber;
    },
  });
  const sound = make('button', { type: 'button', onclick: () => (video.muted = !video.muted) });
  const volume = make('input', {
    ...{ type: 'range', min: '0', max: '1', step: '0.05', ariaLabel: 'Video volume', className: 'vq-video-volume' },
    oninput: () => {
      video.volume = volume.valueAsNumber;
      // Leaving 0 must also unmute: on a muted video, `refresh` would otherwise send the slider
      // straight back to 0.
      video.muted = volume.valueAsNumber === 0;
    },
  });
  const large = make('button', { type: 'button', onclick: () => openVideoOverlay(video) });
  iconButton(large, 'fit', 'Fullscreen video');

  const bar = make('div', { className: 'vq-video-controls', role: 'group', ariaLabel: 'Video playback' });
  bar.append(play, time, position, sound, volume, large);
  // Presses in the bar are no presses on the board.
  for (const name of ['click', 'pointerdown', 'dblclick', 'keydown'])
    bar.addEventListener(name, (event) => event.stopPropagation());
  leaveKeys(bar);
  for (const name of changes) video.addEventListener(name, refresh);
  // A video that is loaded already may fire nothing for a while, so the bar is filled once by
  // hand.
  refresh();
  element.append(bar);

  function duration(): number {
    return knownLength(video) ?? 0;
  }
  function togglePlay(): void {
    // A refused start shows by itself: the button keeps saying "Play".
    if (video.paused) video.play().catch(() => {});
    else video.pause();
  }
  function refresh(): void {
    keepIcon(play, video.paused ? 'play' : 'pause', video.paused ? 'Play video' : 'Pause video');
    keepIcon(sound, video.muted ? 'mute' : 'sound', video.muted ? 'Unmute video' : 'Mute video');
    sound.ariaPressed = String(!video.muted);
    time.textContent = `${minutes(video.currentTime)} / ${minutes(duration())}`;
    // The maximum goes first, because a range input cuts its value to it: with the default of 100,
    // a video at 150 of 200 seconds would show its position as 100.
    position.max = String(duration());
    position.valueAsNumber = video.currentTime;
    volume.valueAsNumber = video.muted ? 0 : video.volume;
    bar.classList.toggle('portrait', video.videoHeight > video.videoWidth);
  }
}

/** What was used with the pointer must not keep the keys: they are for the board again. */
export function leaveKeys(bar: HTMLElement): void {
  // Keys pressed within the bar don't reach the board, so a button that kept the focus after a
  // click would swallow them. Focus that came by keyboard stays.
  bar.addEventListener('pointerup', () => {
    const { activeElement } = document;
    if (activeElement instanceof HTMLElement && bar.contains(activeElement)) activeElement.blur();
  });
}

function minutes(seconds: number): string {
  // Minutes aren't split into hours: 125.7 seconds read 2:05, and 3725 read 62:05.
  const whole = Number.isFinite(seconds) ? Math.floor(seconds) : 0;
  return `${Math.floor(whole / 60)}:${String(whole % 60).padStart(2, '0')}`;
}
