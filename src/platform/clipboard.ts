// The system's clipboard. The browser knows it on every system, but only a page can ask.

import { copyFile, readCopiedFiles } from './copied-files.ts';
import type { HiddenPage } from './hidden-page.ts';
import type { Clipboard } from './host.ts';
import type { Parcels } from './parcels.ts';

type Formats = Record<string, number>;

/** Answers where each format of each item lies among the parcel's parts. */
const read = `async (address) => {
  const leave = async (blob) => Number(await (await fetch(address, { method: 'POST', body: blob })).text());
  const all = async () => Promise.all((await navigator.clipboard.read()).map(async (item) => Object.fromEntries(
    await Promise.all(item.types.map(async (type) => [type, await leave(await item.getType(type))])))));
  for (let tries = 1; ; tries++)
    try {
      return await all();
    } catch (error) {
      // Another program copies something at this very moment: that is what is read then.
      if (error.name !== 'InvalidStateError' || tries === 5) throw error;
    }
}`;

const write = `async (address, types) => {
  const take = async (type, index) => new Blob([await (await fetch(address + index)).blob()], { type });
  const blobs = await Promise.all(types.map(async (type, index) => [type, await take(type, index)]));
  await navigator.clipboard.write([new ClipboardItem(Object.fromEntries(blobs))]);
}`;

/** In milliseconds: the browser reads a large picture whole before it hands it over. */
const longest = 120_000;

/** A format that no program reads, with nothing in it. */
const mark = 'web text/x-quillfen-copying';
const claim = `() => navigator.clipboard.write([new ClipboardItem({ '${mark}': new Blob([' '], { type: '${mark}' }) })])`;
const isClaimed = `async () => (await navigator.clipboard.read()).some(({ types }) => types.includes('${mark}'))`;

export function systemClipboard(page: HiddenPage, parcels: Parcels): Clipboard {
  return {
    async read() {
      const parts: Uint8Array[] = [];
      const items = await parcels.share(parts, (address) => page.runFor<[string], Formats[]>(longest, read, address));
      return items.map((item) => new Map(Object.entries(item).map(([type, part]) => [type, parts[part]!])));
    },
    readText: () => page.run('() => navigator.clipboard.readText()'),
    async write(formats) {
      await parcels.share(
        [...formats.values()].map((data) => Buffer.from(data)),
        (address) => page.runFor(longest, write, address, [...formats.keys()]),
      );
    },
    async claim() {
      await page.run(claim);
      return () => page.run(isClaimed);
    },
    readFiles: () => readCopiedFiles(),
    writeFile: (path) => copyFile(path),
  };
}
