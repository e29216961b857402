// The system's clipboard for the assistant's page, which has no way to it of its own.

import { demand, isText } from '../../../model/reading.ts';
import type { Clipboard } from '../../../platform/host.ts';
import type { Routes } from '../requests.ts';

const longestText = 1_000_000;
/** In bytes. */
const largestImage = 8_000_000;

export async function useClipboard(
  clipboard: Clipboard,
  request: Routes['clipboard']['sent'],
): Promise<Routes['clipboard']['answered']> {
  if (request.action === 'write') {
    const { text, html } = request;
    // Checked before anything is written, so a refused request leaves the clipboard as it was.
    demand(isText(text, longestText), 'Invalid clipboard text.');
    const formats = new Map([['text/plain', text]]);
    // HTML is optional: if it fails the check it is left out without an error, and the plain text
    // is written all the same.
    if (isText(html, longestText - 1)) formats.set('text/html', html);
    await clipboard.write(formats);
    return {};
  }
  const items = await clipboard.read();
  // The first item that holds the type decides. An item without it adds an empty list, which
  // flatMap drops, so the answer is undefined where no item has it.
  const bytesOf = (type: string) => items.flatMap((item) => item.get(type) ?? [])[0];
  const text = bytesOf('text/plain');
  // Text wins where the clipboard holds both text and a picture.
  if (text) return { text: Buffer.from(text).toString() };
  const image = bytesOf('image/png');
  if (!image) return { text: await clipboard.readText() };
  demand(image.length <= largestImage, 'Paste an image smaller than 8 MB.');
  const url = `data:image/png;base64,${Buffer.from(image).toString('base64')}`;
  return { image: { kind: 'image', name: 'Clipboard image', url } };
}
