// The media of a live board on their way to the online service. They go beside the edits, which don't wait for them.

import { stat } from 'node:fs/promises';
import { extname } from 'node:path';
import type { OnProgress } from '../../bridge/progress.ts';
import { isNotAnswering, isOn, lostDrives, onDrivesOf } from '../../core/drives.ts';
import { spoken } from '../../core/file-failure.ts';
import { findAsset } from '../../media/core/assets.ts';
import { intactAsset } from '../../media/core/intact.ts';
import { isolated } from '../../model/isolated.ts';
import { boardMediaRoutes } from '../routes.ts';
import { type Api, type ApiOptions, statusOf } from './api.ts';
import { ask } from './ask.ts';
import { Unanswered } from './cloud-fetch.ts';
import type { LiveJournal, LocalMedium } from './live-journal.ts';
import { Pace } from './pace.ts';
import { mayPass, uploadFile } from './upload-file.ts';

export type LiveUploadsOptions = {
  api: Api;
  board: string;
  /** Names those that wait. */
  journal: LiveJournal;
  end: AbortSignal;
  soon(): ApiOptions;
  maySend(): boolean;
  /** One of them waits no longer. */
  onChange(): Promise<void>;
  onFailure(error: unknown): void;
  /** Nobody else will get a medium: the sentence for the user says why. */
  onRefusal(sentence: string): void;
};

const heldUp = (): Error =>
  new Error('The drive with some of this board’s files does not answer. They are sent later.');

type Where = Pick<LocalMedium, 'id' | 'path'>;
const pathOf = ({ id, path }: Where): string => findAsset(id)?.path ?? path;
/** Where the medium lies now, as it came onto the board. */
const fileOf = async ({ id, path }: Where): Promise<string> => (await intactAsset(id))?.path ?? path;

/** Tells the service of a medium. Answers whether it has the bytes. */
export async function declareMedium(
  api: Api,
  board: string,
  { id, path, name }: LocalMedium,
  options?: ApiOptions,
): Promise<{ ready: boolean }> {
  // Neither edits nor other media wait for a drive that has stopped answering.
  const { size } = await onDrivesOf([path], () => stat(path));
  const body = { id, name, extension: extname(path).toLowerCase(), size };
  return ask(api, boardMediaRoutes.declare, { board, body }, options);
}

export class LiveUploads {
  readonly #options: LiveUploadsOptions;
  readonly #pace = new Pace();
  /** Resolves with the reason if it fails. */
  #upload: Promise<Error | undefined> | undefined;
  /** Those who watch the upload of a medium. */
  readonly #watchers = new Map<string, OnProgress>();
  /** Media of which the user knows that nobody else will get them. */
  readonly #unsendable = new Set<string>();

  constructor(options: LiveUploadsOptions) {
    this.#options = options;
  }

  /** Resolves when the service has the bytes of a medium. Fails if it can't be sent now; it stays in the journal. */
  async deliver(id: string, onProgress: OnProgress): Promise<void> {
    const { journal } = this.#options;
    this.#watchers.set(id, onProgress);
    try {
      // An upload that is under way may have begun without it.
      for (let attempt = 0; attempt < 2 && journal.media.some((medium) => medium.id === id); attempt++) {
        const failure = await this.send();
        if (failure) throw failure;
      }
    } finally {
      this.#watchers.delete(id);
    }
    const { path, name } = findAsset(id)!;
    const { ready } = await this.#askForRoom({ id, path, name });
    if (!ready) throw new Error('This file is still waiting for its upload. Keep the board open and retry.');
  }

  /** Answers whether nobody has to send it: the service has it, won't take it, or it is gone from here. */
  async declare(medium: LocalMedium): Promise<boolean> {
    try {
      return (await this.#askForRoom(medium)).ready;
    } catch (error) {
      // It goes once its drive answers again.
      if (isNotAnswering(error)) return false;
      const isGone = (error as NodeJS.ErrnoException).syscall === 'stat';
      if (statusOf(error) !== 400 && !isGone) throw error;
      const reason = isGone ? 'Its file has been moved or deleted. Import it again.' : spoken(error);
      if (!this.#unsendable.has(medium.id))
        this.#options.onRefusal(`“${isolated(medium.name)}” can’t be sent to the team. ${reason}`);
      this.#unsendable.add(medium.id);
      return true;
    }
  }

  async #askForRoom({ id, path, name }: LocalMedium): Promise<{ ready: boolean }> {
    const { api, board, soon } = this.#options;
    return declareMedium(api, board, { id, path: await fileOf({ id, path }), name }, soon());
  }

  /** Sends all that wait, once for however many ask for it. Answers why it has failed, if it has. */
  send(): Promise<Error | undefined> {
    this.#upload ??= this.#uploadAll()
      .then(
        () => undefined,
        (error: Error) => {
          this.#options.onFailure(error);
          return error;
        },
      )
      .finally(() => (this.#upload = undefined));
    return this.#upload;
  }

  async #uploadAll(): Promise<void> {
    const { journal, maySend } = this.#options;
    // Whoever comes back to a board finds its films still being sent.
    await journal.upload;
    /** A film for which there is no room keeps no picture from the team. */
    const failures = new Map<LocalMedium, unknown>();
    while (maySend()) {
      const left = journal.media.filter((each) => !failures.has(each));
      const medium = left.find((each) => !isOn(lostDrives(), pathOf(each)));
      if (!medium && left.length) throw heldUp();
      if (!medium) break;
      try {
        const sent = this.#uploadOne(medium, (await mayPass(pathOf(medium))) ? undefined : this.#letPass(medium));
        journal.upload = sent.catch(() => {});
        await sent;
      } catch (error) {
        if (isOn(lostDrives(), pathOf(medium))) continue;
        if (isNotAnswering(error)) throw heldUp();
        if (error instanceof Unanswered || statusOf(error) === 401) throw error;
        failures.set(medium, error);
      }
    }
    for (const failure of failures.values()) throw failure;
  }

  /** Afterwards it waits no longer. */
  async #uploadOne(medium: LocalMedium, between?: () => Promise<void>): Promise<void> {
    const { api, journal, end, onChange } = this.#options;
    const path = await fileOf(medium);
    const onProgress = (loaded: number, total: number): void =>
      this.#watchers.get(medium.id)?.({ stage: 'Uploading to board', loaded, total });
    if (!(await this.declare(medium))) {
      const target = { kind: 'canvas', target: medium.id } as const;
      await uploadFile(api, path, target, onProgress, { signal: end, pace: this.#pace, between });
    }
    journal.media = journal.media.filter((each) => each !== medium);
    await onChange();
  }

  /** Sends small media before the next piece of a film, each once: one that fails has its turn after the film. */
  #letPass(film: LocalMedium): () => Promise<void> {
    const { journal, maySend } = this.#options;
    const tried = new Set([film.id]);
    return async () => {
      for (const medium of journal.media) {
        if (tried.has(medium.id) || !maySend() || isOn(lostDrives(), pathOf(medium))) continue;
        tried.add(medium.id);
        if (await mayPass(pathOf(medium))) await this.#uploadOne(medium).catch(() => {});
      }
    };
  }
}
