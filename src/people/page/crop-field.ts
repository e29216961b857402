// The profile's picture: chosen from a file, moved and zoomed until the face is where it should be.

import { byteLimit } from '../../model/byte-limit.ts';
import type { Point } from '../../model/scene.ts';
import { make } from '../../page/elements.ts';
import { whileHeld } from '../../page/held.ts';
import { cropped, cropSize } from '../crop.ts';

/** In bytes. */
const largestFile = 5 * 1024 * 1024;

export type CropField = {
  element: HTMLElement;
  /** As a data address; '' to have none, nothing when it stays as it was. */
  value(): string | undefined;
  /** Lets go of the picture. */
  end(): void;
};

export function cropField(avatar: string): CropField {
  const canvas = make('canvas', { width: cropSize, height: cropSize, hidden: !avatar });
  const context = canvas.getContext('2d')!;
  const frame = make('div', { className: 'crop' }, canvas);
  const zoom = make('input', { type: 'range', min: '1', max: '4', step: '0.01', value: '1', hidden: true });
  zoom.ariaLabel = 'Zoom';
  const file = make('input', { type: 'file', accept: 'image/png,image/jpeg,image/webp', ariaLabel: 'Profile image' });
  const remove = make('button', { type: 'button', className: 'bare small', hidden: !avatar }, 'Remove image');
  const hint = make('p', { role: 'status' });

  let picture: ImageBitmap | undefined;
  let offset: Point = { x: 0, y: 0 };
  let zoomed = 1;
  let isRemoved = false;
  /** Counts the choices: one that takes longer to read than the next is dropped. */
  let choice = 0;

  if (avatar) {
    const image = make('img', { src: avatar });
    // The stored picture loads slowly at times. If a file was chosen or the picture removed by
    // then, it must not be drawn over that.
    const before = choice;
    image.decode().then(
      () => before === choice && context.drawImage(image, 0, 0, cropSize, cropSize),
      () => {},
    );
  }

  function paint(): void {
    if (!picture) return;
    const place = cropped({ w: picture.width, h: picture.height }, Number(zoom.value), offset);
    // The offset that cropped answers is taken over, so the next drag or zoom starts from what is
    // really drawn.
    ({ offset } = place);
    context.clearRect(0, 0, cropSize, cropSize);
    context.drawImage(picture, place.x, place.y, place.w, place.h);
  }

  function drop(): void {
    // Counted here too: a file that is still being read when the picture is removed, or the field
    // is let go, finds another number and is closed.
    choice++;
    picture?.close();
    picture = undefined;
  }

  function show(isThere: boolean): void {
    canvas.hidden = remove.hidden = !isThere;
    // Only a picture chosen here can be zoomed and moved. The stored one is shown as it was
    // cropped before.
    zoom.hidden = !picture;
    frame.classList.toggle('is-movable', !!picture);
  }

  file.addEventListener('change', async () => {
    const [chosen] = file.files ?? [];
    if (!chosen) return;
    // If a first file gets 1 and a second gets 2 while the first is still being read, the first
    // finds 2 on its return and is dropped, together with its error.
    const mine = ++choice;
    try {
      if (chosen.size > largestFile) throw new Error(`Choose an image smaller than ${byteLimit(largestFile)}.`);
      const decoded = await createImageBitmap(chosen).catch((cause) => {
        throw new Error('Choose a PNG, JPEG or WebP image.', { cause });
      });
      if (mine !== choice) return decoded.close();
      // The one before is released only now, so a file that is too large or can't be read leaves
      // it in place.
      picture?.close();
      picture = decoded;
      isRemoved = false;
      offset = { x: 0, y: 0 };
      zoom.value = '1';
      zoomed = 1;
      hint.className = '';
      hint.textContent = 'Drag to reposition. Use the slider to zoom.';
      show(true);
      paint();
    } catch (error) {
      if (mine !== choice) return;
      hint.className = 'field-error';
      hint.textContent = (error as Error).message;
    }
  });
  zoom.addEventListener('input', () => {
    const next = Number(zoom.value);
    // What is in the middle stays there.
    offset = { x: (offset.x * next) / zoomed, y: (offset.y * next) / zoomed };
    // The next step is measured from this zoom: an offset of 30 at 1 becomes 60 at 2, and then 45
    // at 1.5.
    zoomed = next;
    paint();
  });
  whileHeld(canvas, (press) => {
    if (!picture) return undefined;
    // Moves are counted from where the press began, not from the last event.
    const from = offset;
    // Pixels of the canvas for one on the screen. Shown at half its size, the canvas has a scale
    // of 2, and a drag of 10 moves the picture by 20.
    const scale = cropSize / canvas.clientWidth;
    return {
      move({ clientX, clientY }) {
        offset = { x: from.x + (clientX - press.clientX) * scale, y: from.y + (clientY - press.clientY) * scale };
        paint();
      },
    };
  });
  remove.addEventListener('click', () => {
    drop();
    isRemoved = true;
    // Else choosing the same file again would not count as a change.
    file.value = '';
    hint.textContent = '';
    show(false);
  });

  return {
    element: make(
      'div',
      { className: 'profile-picture' },
      make('span', {}, 'Profile image'),
      file,
      frame,
      zoom,
      hint,
      remove,
    ),
    // The canvas is read only for a newly chosen picture, so saving other parts of the profile
    // doesn't encode the stored one again.
    value: () => (picture ? canvas.toDataURL('image/webp', 0.85) : isRemoved ? '' : undefined),
    end: drop,
  };
}
