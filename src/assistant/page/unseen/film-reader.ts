// Looks at a film for the core, in a page that nobody sees: how long and how large it is, and stills of it.

import type { ReadFilm, Still } from '../../film.ts';

/**
 * Only var makes the name a property of globalThis for the type checker.
 */
declare global {
  var inspectReference: (address: string, times?: readonly number[]) => Promise<ReadFilm>;
}

/** In milliseconds. */
const patience = 30_000;
/** In pixels. */
const widest = 960;
const [columns, cellWidth, caption] = [2, 320, 24];

globalThis.inspectReference = async (address, wanted) => {
  // Else its pixels couldn't be read.
  const film = Object.assign(document.createElement('video'), { muted: true, crossOrigin: 'anonymous' });
  const happened = hearing(film);
  film.preload = 'metadata';
  film.src = address;
  await happened('loadedmetadata');
  const { duration, videoWidth: width, videoHeight: height } = film;
  // The duration is NaN while unknown and infinite for a stream without an end; neither could be
  // divided into times.
  if (!(Number.isFinite(duration) && duration > 0)) throw new Error('Video duration is unavailable.');
  // A film of 200 seconds gives stills at 0, 50, 100, 150 and 196.
  const times = wanted ?? [0, 0.25, 0.5, 0.75, 0.98].map((part) => part * duration);
  // All times are checked before the first seek, so one outside the film refuses the whole
  // request.
  if (!times.every((time) => Number.isFinite(time) && time >= 0 && time <= duration))
    throw new Error('Choose a timestamp within the reference video.');

  // Scales down only: 1920 by 1080 becomes 960 by 540, while a film 640 wide stays as it is.
  const scale = Math.min(1, widest / width);
  const picture = canvas(Math.round(width * scale), Math.max(1, Math.round(height * scale)));
  // At 1920 by 1080 a picture is 180 high and its cell 204 with the caption; five stills take
  // three rows, 612 in all.
  const cellHeight = Math.round((cellWidth * height) / width) + caption;
  const sheet = canvas(columns * cellWidth, Math.ceil(times.length / columns) * cellHeight);
  sheet.fillStyle = '#202122';
  sheet.fillRect(0, 0, sheet.canvas.width, sheet.canvas.height);
  sheet.fillStyle = '#fff';
  sheet.font = '14px sans-serif';
  const frames: Still[] = [];
  for (const [at, time] of times.entries()) {
    // Nothing is shown of the very end.
    const seconds = Math.max(0, Math.min(time, duration - 0.02));
    film.currentTime = seconds;
    // One element shows one moment at a time, so each seek must end before drawing. The event
    // comes in a later task, so listening after the time is set is early enough.
    await happened('seeked');
    picture.drawImage(film, 0, 0, picture.canvas.width, picture.canvas.height);
    frames.push({ time: seconds, url: jpeg(picture) });
    // The third still, at index 2, starts the second row: column 0, row 1.
    const [x, y] = [(at % columns) * cellWidth, Math.floor(at / columns) * cellHeight];
    sheet.drawImage(film, x, y, cellWidth, cellHeight - caption);
    sheet.fillText(`${seconds.toFixed(2)} s`, x + 8, y + cellHeight - 7);
  }
  return { duration, width, height, frames, url: jpeg(sheet) };
};

/**
 * Whichever comes first settles the promise: the event, an error or the timer. Later calls change
 * nothing, so the timer may run out after a success.
 */
const hearing = (film: HTMLVideoElement) => (event: string) =>
  new Promise<void>((resolve, reject) => {
    const fail = (sentence: string) => () => reject(new Error(sentence));
    film.addEventListener(event, () => resolve(), { once: true });
    film.addEventListener('error', fail('This video codec could not be decoded.'), { once: true });
    setTimeout(fail('Video decoding timed out.'), patience);
  });

const canvas = (width: number, height: number): CanvasRenderingContext2D =>
  Object.assign(document.createElement('canvas'), { width, height }).getContext('2d')!;

const jpeg = ({ canvas }: CanvasRenderingContext2D): string => canvas.toDataURL('image/jpeg', 0.8);
