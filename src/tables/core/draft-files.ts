// Drafts of team boards: what an account has changed and the online service may not have yet. Each write goes to the end
// of a file, so that an edit costs what is new in it:
//
//   (an empty line)
//   version 7<tab>[6,{"id":…      a text
//   version 2                     without one: it is gone
//   .                             all of the above counts
//
// What a crash has cut off never comes to its full stop.

import { mkdir, open, readFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import pLimit from 'p-limit';
import { onDrivesOf } from '../../core/drives.ts';
import { fileFailure } from '../../core/file-failure.ts';
import { replaceFile } from '../../core/json-file.ts';
import type { DraftTexts } from '../changes/requests.ts';

/** In bytes, of the texts alone. */
const largest = 32_000_000;
/** What later writes have made worthless may be as much as what counts, or this. Beyond it the file is written anew. */
const usualWaste = 8_000_000;

export type DraftFiles = {
  read(account: string, board: string): Promise<DraftTexts>;
  /** Ends when the texts are on the disk. */
  write(account: string, board: string, texts: DraftTexts): Promise<void>;
};

export function draftFiles(folder: string): DraftFiles {
  const files = new Map<string, DraftFile>();
  const fileOf = (account: string, board: string): DraftFile => {
    const path = join(folder, account, `${board}.json`);
    const file = files.get(path) ?? new DraftFile(path);
    files.set(path, file);
    return file;
  };
  return {
    read: (account, board) => fileOf(account, board).read(),
    write: (account, board, texts) => fileOf(account, board).write(texts),
  };
}

class DraftFile {
  readonly #path: string;
  /** Of each text, once the file has been read. */
  #sizes: Map<string, number> | undefined;
  #fileSize = 0;
  readonly #turns = pLimit(1);

  constructor(path: string) {
    this.#path = path;
  }

  read(): Promise<DraftTexts> {
    return this.#inTurn(async () => {
      const texts = await this.#load();
      if (this.#waste > sum(this.#sizes!)) await this.#tidy(texts);
      return [...texts];
    });
  }

  write(texts: DraftTexts): Promise<void> {
    return this.#inTurn(async () => {
      if (!this.#sizes) await this.#load();
      const sizes = new Map(this.#sizes);
      for (const [key, text] of texts) text === null ? sizes.delete(key) : sizes.set(key, Buffer.byteLength(text));
      if (sum(sizes) > largest)
        throw new Error('Table recovery draft exceeds 32 MB. Export it and resolve pending edits before continuing.');
      try {
        await this.#append(written(texts));
      } catch (error) {
        throw fileFailure(error, 'keep it on this computer');
      }
      this.#sizes = sizes;
      if (this.#waste > Math.max(usualWaste, sum(sizes))) await this.#tidy(await this.#load());
    });
  }

  #inTurn<T>(work: () => Promise<T>): Promise<T> {
    const done = this.#turns(work);
    return onDrivesOf([this.#path], () => done);
  }

  get #waste(): number {
    return this.#fileSize - sum(this.#sizes!);
  }

  async #load(): Promise<Map<string, string>> {
    const bytes = await readFile(this.#path).catch((error: NodeJS.ErrnoException) => {
      if (error.code === 'ENOENT') return Buffer.alloc(0);
      throw fileFailure(error, 'read unsaved table changes');
    });
    const texts = readTexts(bytes.toString());
    this.#sizes = new Map([...texts].map(([key, text]) => [key, Buffer.byteLength(text)]));
    this.#fileSize = bytes.length;
    return texts;
  }

  async #append(text: string): Promise<void> {
    const isNew = this.#fileSize === 0;
    if (isNew) await mkdir(dirname(this.#path), { recursive: true });
    const file = await open(this.#path, 'a');
    try {
      await file.writeFile(text);
      await file.datasync();
      this.#fileSize += Buffer.byteLength(text);
    } finally {
      await file.close();
    }
  }

  /** Writes only what counts. If that fails, everything is still there. */
  async #tidy(texts: ReadonlyMap<string, string>): Promise<void> {
    const whole = written([...texts]);
    try {
      await replaceFile(this.#path, whole);
      this.#fileSize = Buffer.byteLength(whole);
    } catch (error) {
      console.error(error);
    }
  }
}

/** The texts are JSON, which needs no line breaks. */
const written = (texts: DraftTexts): string =>
  `\n\n${texts.map(([key, text]) => (text === null ? key : `${key}\t${text}`)).join('\n')}\n.\n`;

function readTexts(file: string): Map<string, string> {
  const texts = new Map<string, string>();
  // Earlier versions wrote one JSON document. It counts until the first write, which takes it over.
  if (/^\S/.test(file) && !file.includes('\n.\n'))
    return texts.set('earlier', file.split('\n\n', 1)[0]!.replace(/[\r\n]/g, ' '));
  let write: string[] = [];
  for (const line of file.split('\n'))
    if (line === '') write = [];
    else if (line !== '.') write.push(line);
    else
      for (const each of write.splice(0)) {
        const end = each.indexOf('\t');
        if (end < 0) texts.delete(each);
        else texts.set(each.slice(0, end), each.slice(end + 1));
      }
  return texts;
}

const sum = (sizes: ReadonlyMap<string, number>): number => [...sizes.values()].reduce((all, size) => all + size, 0);
