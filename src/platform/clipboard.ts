// The system's clipboard. The browser knows it on every system, but only a page can ask.

import { copyFile, readCopiedFiles } from './copied-files.ts';
import type { HiddenPage } from './hidden-page.ts';
import type { Clipboard } from './host.ts';

type Formats = Record<string, string>;

const read = `async () => {
  const base64 = (blob) => new Promise((resolve) => {
    const reader = new FileReader();
    reader.onload = () => resolve(reader.result.slice(reader.result.indexOf(',') + 1));
    reader.readAsDataURL(blob);
  });
  const all = async () => Promise.all((await navigator.clipboard.read()).map(async (item) => Object.fromEntries(
    await Promise.all(item.types.map(async (type) => [type, await base64(await item.getType(type))])))));
  for (let tries = 1; ; tries++)
    try {
      return await all();
    } catch (error) {
      // Another program copies something at this very moment: that is what is read then.
      if (error.name !== 'InvalidStateError' || tries === 5) throw error;
    }
}`;

const write = `async (formats) => {
  const bytes = (text) => Uint8Array.from(atob(text), (letter) => letter.charCodeAt(0));
  const blobs = Object.entries(formats).map(([type, text]) => [type, new Blob([bytes(text)], { type })]);
  await navigator.clipboard.write([new ClipboardItem(Object.fromEntries(blobs))]);
}`;

/** A format that no program reads, with nothing in it. */
const mark = 'web text/x-quillfen-copying';
const claim = `() => navigator.clipboard.write([new ClipboardItem({ '${mark}': new Blob([' '], { type: '${mark}' }) })])`;
const isClaimed = `async () => (await navigator.clipboard.read()).some(({ types }) => types.includes('${mark}'))`;

export function systemClipboard(page: HiddenPage): Clipboard {
  return {
    async read() {
      const items = await page.run<[], Formats[]>(read);
      return items.map(
        (item) => new Map(Object.entries(item).map(([type, data]) => [type, Buffer.from(data, 'base64')])),
      );
    },
    readText: () => page.run('() => navigator.clipboard.readText()'),
    async write(formats) {
      const texts = [...formats].map(([type, data]) => [type, Buffer.from(data).toString('base64')]);
      await page.run<[Formats], void>(write, Object.fromEntries(texts));
    },
    async claim() {
      await page.run(claim);
      return () => page.run(isClaimed);
    },
    readFiles: () => readCopiedFiles(),
    writeFile: (path) => copyFile(path),
  };
}
