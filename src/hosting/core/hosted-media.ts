// The media of a hosted board: which of them its host has, and the way there and back. One that was put on the board from
// here, or came an hour ago, is never fetched again.

import { readFile, stat } from 'node:fs/promises';
import { extname, join } from 'node:path';
import pLimit from 'p-limit';
import { type Api, statusOf } from '../../cloud/core/api.ts';
import { ask, askBytes } from '../../cloud/core/ask.ts';
import { LiveMedia } from '../../cloud/core/live-media.ts';
import { Pace } from '../../cloud/core/pace.ts';
import { hasSize } from '../../cloud/core/team-files.ts';
import { mayPass, pieceSilence } from '../../cloud/core/upload-file.ts';
import { onDrivesOf } from '../../core/drives.ts';
import { fileFailure } from '../../core/file-failure.ts';
import { findAsset } from '../../media/core/assets.ts';
import { intactAsset } from '../../media/core/intact.ts';
import { byteLimit } from '../../model/byte-limit.ts';
import { isolated } from '../../model/isolated.ts';
import { isWithin } from '../../model/reading.ts';
import type { Asset, Item } from '../../model/scene.ts';
import { type HostedMedium, hostRoutes, isHostable, isId, largestMedium, mediumPart } from '../wire.ts';

type Options = {
  /** All that ever came from hosts lies here, by boards. */
  cache: string;
  board: string;
  api: Api;
  signal: AbortSignal;
  /** Hears of media whose state has changed. */
  tell(assets: Asset[]): void;
};

/** Refuses what would take everybody's board from the host as soon as it had to go there. */
export async function requireHostable(id: string): Promise<true> {
  const { path = '', name = '' } = (await intactAsset(id)) ?? {};
  if (path && !isHostable(extname(path).toLowerCase()))
    throw new Error(`Shared boards take pictures, videos, audio and PDFs. “${isolated(name)}” is none of these.`);
  const { size } = await onDrivesOf([path], () => stat(path)).catch((error) => {
    throw fileFailure(error, `send “${isolated(name)}”`);
  });
  if (size > largestMedium)
    throw new Error(
      `The first collaboration version supports files up to ${byteLimit(largestMedium)}. “${isolated(name)}” is larger.`,
    );
  return true;
}

export class HostedMedia {
  readonly #options: Options;
  /** Those that the host has, with the size of each. */
  readonly #held = new Map<string, number | undefined>();
  readonly #leaving = new Set<string>();
  /** Those that come from the host. Nothing is fetched before its `start`. */
  readonly arriving: LiveMedia;
  /** One after the other; pictures pass films. */
  readonly #pictures = pLimit(1);
  readonly #films = pLimit(1);
  #passing: Promise<unknown> = Promise.resolve();
  /** The host takes one request of a member at a time. */
  readonly #inTurn = pLimit(1);
  readonly #pace = new Pace();

  constructor(options: Options) {
    const { cache, board, api, tell } = options;
    this.#options = options;
    this.arriving = new LiveMedia({
      folders: [join(cache, board)],
      read: (medium, options) => askBytes(api, hostRoutes.medium, { medium }, options),
      tell,
      onProgress() {},
    });
  }

  /** Does the host have it, and is it here or on its way? */
  isShared = (id: string): boolean => this.#held.has(id) && (!!findAsset(id) || this.arriving.isHeld(id));

  /** Takes note of what the host has. Answers what the page has to know. */
  async take(
    items: readonly Pick<Item, 'type' | 'name' | 'assetId'>[],
    media: readonly HostedMedium[],
  ): Promise<Asset[]> {
    const used = new Set(items.flatMap(({ type, assetId }) => (type === 'note' ? [] : assetId)));
    for (const { id, extension, size } of media) {
      if (!isId(id) || !isHostable(extension) || !isWithin(size, 0, largestMedium))
        throw new Error('Invalid shared media metadata.');
      this.#held.set(id, size);
    }
    // Nothing else of what hosts tell: a medium that is told otherwise would begin anew.
    const plain = media.map(({ id, name, extension, size }) => ({ id, name: String(name), extension, size }));
    const assets = plain.filter(({ id }) => used.has(id));
    return this.arriving.take({ assets }, items);
  }

  /** Is this file of the user's what the host has by that id? */
  async isSame(own: string, id: string): Promise<boolean> {
    const asset = await intactAsset(own);
    const size = this.#held.get(id);
    return !!asset && size !== undefined && hasSize(asset.path, size);
  }

  /** Resolves when the host has the medium. Fails only if it can't be sent at all: it waits for the line. */
  async bring(id: string): Promise<void> {
    if (this.#held.has(id)) return;
    this.#leaving.add(id);
    try {
      const isPicture = await mayPass(findAsset(id)?.path ?? '');
      const between = isPicture ? async () => {} : () => this.#letPass();
      const sent = (isPicture ? this.#pictures : this.#films)(async () => {
        if (!this.#held.has(id)) await this.#send(id, between);
      });
      if (isPicture) this.#passing = sent.catch(() => {});
      await sent;
    } finally {
      this.#leaving.delete(id);
    }
  }

  /** The names of those that are on their way to the host. */
  leaving = (): string[] => [...this.#leaving].map((id) => findAsset(id)?.name ?? '');

  async #letPass(): Promise<void> {
    for (let last: unknown; last !== this.#passing; ) await (last = this.#passing);
  }

  async #send(id: string, between: () => Promise<void>): Promise<void> {
    const asset = await intactAsset(id);
    if (!asset) throw new Error('Missing local reference.');
    const { path, name, type } = asset;
    const { api, signal } = this.#options;
    await requireHostable(id);
    const bytes = await onDrivesOf([path], () => readFile(path)).catch((error) => {
      throw fileFailure(error, `send “${isolated(name)}”`);
    });
    const headers = {
      'X-Asset-Name': encodeURIComponent(String(Buffer.from(name.slice(0, 200)))),
      'X-Asset-Type': type,
      'X-Asset-Extension': extname(path).toLowerCase(),
      'X-Asset-Size': String(bytes.length),
    };
    try {
      for (let sent = 0; sent < bytes.length; ) {
        await between();
        await this.#pace.pass(bytes.subarray(sent, sent + mediumPart), async (choose) => {
          const part = { medium: id, from: sent, body: choose };
          const options = { headers, signal, longest: pieceSilence };
          ({ received: sent } = await this.#inTurn(() => ask(api, hostRoutes.sendPart, part, options)));
        });
      }
    } catch (error) {
      // An older host takes whole files alone.
      if (statusOf(error) !== 404) throw error;
      await this.#inTurn(() => ask(api, hostRoutes.sendMedium, { medium: id, body: bytes }, { headers, signal }));
    }
    this.#held.set(id, undefined);
  }

  /** The host has them no longer. */
  forget(ids: readonly string[]): void {
    for (const id of ids) this.#held.delete(id);
  }
}
