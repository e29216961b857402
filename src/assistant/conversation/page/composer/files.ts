// Files that the user shows to the assistant: chosen, dropped, or pasted.

import { dataUrl } from '../../../../page/data-url.ts';
import { byId, hearDrag } from '../../../../page/elements.ts';
import type { Attachment } from '../../conversation.ts';
import { answerOf, reach } from '../ask.ts';
import { notify, told } from '../notices.ts';
import { change, state } from '../state.ts';
import { prompt } from './drafts.ts';

/** In bytes. */
const largest = 8_000_000;

let preparing = 0;
export const isPreparing = (): boolean => preparing > 0;

export const attach = (attachment: Attachment): void => change({ attachments: [...state.attachments, attachment] });

async function attachFiles(files: Iterable<File>): Promise<void> {
  const { current } = state;
  // What was wrong with the last one.
  notify('');
  for (const file of files) {
    const { name, type, size } = file;
    if (/\.mp4$/i.test(name) || type === 'video/mp4') {
      const video = await prepare(file);
      // Else it was meant for another conversation. The first one may have been made meanwhile, for what is written.
      if (!current || state.current === current) attach(video);
    } else if (size > largest) notify('Choose a file smaller than 8 MB.');
    else if (/^image\/(png|jpeg|webp)$/.test(type)) attach({ kind: 'image', name, url: await pictureIn(file) });
    else if (/\.(txt|jsx?|py|md|json)$/i.test(name)) attach({ kind: 'text', name, text: await file.text() });
    else notify('Choose a PNG, JPEG, WebP or text file.');
  }
}

async function pictureIn(file: File): Promise<string> {
  try {
    (await createImageBitmap(file)).close();
    return await dataUrl(file);
  } catch (cause) {
    throw new Error('Could not open image.', { cause });
  }
}

/** The core keeps the film, and takes from it what the assistant will see. */
async function prepare(file: File): Promise<Attachment> {
  preparing++;
  notify('Preparing video reference…');
  try {
    const request = { method: 'POST', headers: { 'Content-Type': 'video/mp4' }, body: file };
    const video = await answerOf<Attachment>(
      await reach(`/api/video-upload?name=${encodeURIComponent(file.name)}`, request),
    );
    notify('');
    return video;
  } finally {
    preparing--;
  }
}

export function installFiles(): void {
  const take = told(attachFiles);
  const picker = byId<HTMLInputElement>('files');
  picker.addEventListener('change', () => {
    const files = [...picker.files!];
    // The same file can be chosen again.
    picker.value = '';
    void take(files);
  });
  hearDrag(document, (event) => event.dataTransfer?.types.includes('Files') && event.preventDefault());
  document.addEventListener('drop', (event) => {
    const files = [...(event.dataTransfer?.files ?? [])];
    if (!files.length) return;
    event.preventDefault();
    void take(files);
  });
  prompt().addEventListener('paste', (event) => {
    const pictures = [...(event.clipboardData?.items ?? [])]
      .filter(({ type }) => type.startsWith('image/'))
      .flatMap((item) => item.getAsFile() ?? []);
    if (!pictures.length) return;
    event.preventDefault();
    void take(pictures);
  });
}
