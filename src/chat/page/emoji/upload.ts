// The form with which a member adds an emoji to the workspace.

import { sentence } from '../../../bridge/bridge.ts';
import { byteLimit } from '../../../model/byte-limit.ts';
import { dataUrl } from '../../../page/data-url.ts';
import { make } from '../../../page/elements.ts';
import { call } from '../../../page/results.ts';
import { largestFile, largestSide } from '../../custom-emoji.ts';

/**
 * The limit as text, for the hint, the label and the refusal alike.
 */
const limit = byteLimit(largestFile);

/** The picture drawn anew, without whatever else its file holds. */
async function readPicture(file: File | undefined): Promise<string> {
  // A file of exactly the limit is refused too, as the texts say "under". This comes first, so
  // that a huge file is never decoded.
  if (!file || file.size >= largestFile) throw new Error(`Choose a PNG under ${limit}.`);
  const picture = await createImageBitmap(file).catch((cause) => {
    throw new Error('Could not read image.', { cause });
  });
  const { width, height } = picture;
  // Width and height are equal once the first half has passed, so checking one side is enough.
  if (width !== height || width > largestSide) throw new Error('Use a square image up to 512 × 512.');
  const canvas = new OffscreenCanvas(width, height);
  const paper = canvas.getContext('2d')!;
  paper.drawImage(picture, 0, 0);
  const { data } = paper.getImageData(0, 0, width, height);
  // Four bytes make a pixel, the last being its opacity: indexes 3, 7, 11 and so on. A single
  // pixel below 255 will do.
  if (!data.some((value, at) => at % 4 === 3 && value < 255))
    throw new Error('Use an image with a transparent background.');
  return dataUrl(await canvas.convertToBlob({ type: 'image/png' }));
}

/**
 * The form neither closes nor removes itself: its owner does so in added and cancelled.
 */
export function uploadForm({ added, cancelled }: { added(): void; cancelled(): void }): HTMLFormElement {
  const hint = `Square transparent PNG, under ${limit}, up to ${largestSide} × ${largestSide}. Shared with your team.`;
  const name = make('input', {
    ...{ type: 'text', placeholder: 'Unique emoji name', ariaLabel: 'Unique emoji name', required: true },
    ...{
      maxLength: 40,
      pattern: '[a-z0-9_\\-]{1,40}',
      title: 'Small letters, digits, "_" and "-"',
      autocomplete: 'off',
    },
  });
  const label = `Square transparent PNG under ${limit}`;
  // The accepted type only steers the file chooser, so readPicture still checks what it gets.
  const file = make('input', { type: 'file', accept: 'image/png', ariaLabel: label, title: label });
  const note = make('p', { className: 'hint', role: 'status' }, hint);
  const cancel = make('button', { type: 'button', className: 'small' }, 'Cancel');
  const upload = make('button', { type: 'submit', className: 'small primary' }, 'Upload');
  const form = make('form', {}, name, file, note, make('footer', {}, cancel, upload));
  cancel.addEventListener('click', cancelled);
  // The browser fires this only when the name is filled in and fits the pattern.
  form.addEventListener('submit', async (event) => {
    event.preventDefault();
    upload.disabled = true;
    try {
      // The picture is read before the call is made, so a refused one sends nothing.
      await call(board.chat('emoji-save', { name: name.value, image: await readPicture(file.files?.[0]) }));
      added();
    } catch (error) {
      // Takes the place of the hint. The name and file stay as they are, ready for another try.
      note.textContent = sentence(error);
      note.classList.add('field-error');
    } finally {
      // Runs after failures as well; without it a refused picture would end all further tries.
      upload.disabled = false;
    }
  });
  return form;
}
