// The media of a hosted board: which of them its host has, and the way there and back. One that was put on the board from
// here, or came an hour ago, is never fetched again.

import { readFile, stat } from 'node:fs/promises';
import { extname, join } from 'node:path';
import { hasSize } from '../../cloud/core/team-files.ts';
import { untilHeard } from '../../cloud/core/upload-file.ts';
import { steadyFile, writeWhole } from '../../cloud/core/whole-file.ts';
import { onDrivesOf } from '../../core/drives.ts';
import { fileFailure } from '../../core/file-failure.ts';
import { findAsset, publicAsset, registerAsset } from '../../media/core/assets.ts';
import { intactAsset } from '../../media/core/intact.ts';
import { isWithin } from '../../model/reading.ts';
import type { Asset, Item } from '../../model/scene.ts';
import { type HostedMedium, isHostable, isId, largestMedium } from '../wire.ts';
import { askHost, callHost } from './ask-host.ts';

type Options = {
  /** All that ever came from hosts lies here, by boards. */
  cache: string;
  server: string;
  token: string;
  signal: AbortSignal;
};

/** Refuses what would take everybody's board from the host as soon as it had to go there. */
export async function requireHostable(id: string): Promise<true> {
  const { path = '', name = '' } = (await intactAsset(id)) ?? {};
  if (path && !isHostable(extname(path).toLowerCase()))
    throw new Error(`Shared boards take pictures, videos, audio and PDFs. “${name}” is none of these.`);
  const { size } = await onDrivesOf([path], () => stat(path)).catch((error) => {
    throw fileFailure(error, `send ${name}`);
  });
  if (size > largestMedium)
    throw new Error(`The first collaboration version supports files up to 80 MB. “${name}” is larger.`);
  return true;
}

export class HostedMedia {
  readonly #options: Options;
  readonly #uploaded = new Set<string>();

  constructor(options: Options) {
    this.#options = options;
  }

  /** Does the host have it, and this computer as well? */
  isShared = (id: string): boolean => this.#uploaded.has(id) && !!findAsset(id);

  /** Fetches what the items show and this computer lacks, one after the other. */
  async take(
    board: string,
    items: readonly Pick<Item, 'type' | 'assetId'>[],
    media: readonly HostedMedium[],
  ): Promise<Asset[]> {
    if (!isId(board)) throw new Error('Invalid shared board ID.');
    const used = new Set(items.flatMap(({ type, assetId }) => (type === 'note' ? [] : assetId)));
    const shown: Asset[] = [];
    for (const medium of media) {
      const { id, name, extension, size } = medium;
      if (!isId(id) || !isHostable(extension) || !isWithin(size, 0, largestMedium))
        throw new Error('Invalid shared media metadata.');
      this.#uploaded.add(id);
      if (!used.has(id)) continue;
      if (!findAsset(id)) {
        const path = join(this.#options.cache, board, id + extension);
        if (!(await hasSize(path, size))) await this.#download(path, medium);
        await registerAsset(path, String(name), id);
      }
      shown.push(publicAsset(id)!);
    }
    return shown;
  }

  async #download(path: string, { id, name, size }: HostedMedium): Promise<void> {
    const { server, token, signal } = this.#options;
    const ask = async (options: { headers: { Range: string }; longest: number }): Promise<Response> => {
      const answer = await callHost(server, `/assets/${id}`, { ...options, token, signal });
      if (answer.ok) return answer;
      throw Object.assign(new Error(`Could not download ${name}.`), { status: answer.status });
    };
    await writeWhole(path, size, (start) => steadyFile(ask, { start, signal }), signal).catch((error) => {
      throw fileFailure(error, `download ${name}`);
    });
  }

  /** Sends what the host lacks, one after the other. */
  async send(ids: readonly string[]): Promise<void> {
    for (const id of ids) if (!this.#uploaded.has(id)) await this.#upload(id);
  }

  async #upload(id: string): Promise<void> {
    const asset = await intactAsset(id);
    if (!asset) throw new Error('Missing local reference.');
    const { path, name, type } = asset;
    const { server, token, signal } = this.#options;
    await requireHostable(id);
    // The edits wait for it, but not for a drive that hangs.
    const body = await onDrivesOf([path], () => readFile(path)).catch((error) => {
      throw fileFailure(error, `send ${name}`);
    });
    const headers = {
      'X-Asset-Name': encodeURIComponent(String(Buffer.from(name.slice(0, 200)))),
      'X-Asset-Type': type,
      'X-Asset-Extension': extname(path).toLowerCase(),
    };
    await untilHeard(() => askHost(server, `/assets/${id}`, { method: 'PUT', token, headers, body, signal }));
    this.#uploaded.add(id);
  }

  /** The host removes these. Whoever puts one of them back on the board has to send it again. */
  forget(ids: readonly string[]): void {
    for (const id of ids) this.#uploaded.delete(id);
  }
}
