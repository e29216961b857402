// A member of a live board without windows: all that the core does, and the rules by which the page follows. So three
// people can work on a board a thousand times, and be killed in the middle of it.

import { randomUUID } from 'node:crypto';
import { join } from 'node:path';
import { writeBoard } from '../src/boards/core/board-text.ts';
import { CloudScenes, type RecoveryChoice, type RecoveryQuestion } from '../src/cloud/core/cloud-scenes.ts';
import type { LiveBoard } from '../src/cloud/core/live-board.ts';
import { liveBoards } from '../src/cloud/core/live-boards.ts';
import { heard, type Live, type LiveEvent, merged, opened, unsent } from '../src/cloud/live.ts';
import { accepted } from '../src/model/accepted.ts';
import { type Change, reversal, type Shared, shared } from '../src/model/changes.ts';
import { normalizeLayers } from '../src/model/layers.ts';
import type { Scene } from '../src/model/scene.ts';
import { until } from './app.ts';
import type { TestMember } from './service.ts';

export class LiveMember {
  readonly api: TestMember;
  readonly profile: string;
  readonly #id: string;
  #boards: ReturnType<typeof liveBoards> | undefined;
  #core: LiveBoard | undefined;
  #live!: Live;
  #past: Change[][] = [];
  /** The board as the page shows it. */
  now!: Shared;
  /** While somebody drags, what others did waits. */
  isBusy = false;
  readonly errors: string[] = [];
  /** Boards of which the user was given a copy. */
  readonly kept: Shared[] = [];
  access = '';
  /** What the user was asked when the board didn't open. */
  readonly asked: RecoveryQuestion[] = [];
  /** Whoever can wait for the service does. */
  choose = async (heard?: AbortSignal): Promise<RecoveryChoice> => {
    if (heard) await new Promise((resolve) => heard.addEventListener('abort', resolve));
    return 'cancel';
  };
  /** Every list that has left the page. */
  readonly sent: string[] = [];
  readonly #flights = new Set<Promise<unknown>>();

  constructor(api: TestMember, id: string, profile: string) {
    this.api = api;
    this.#id = id;
    this.profile = profile;
  }

  /** As the application does after a start. */
  async open(): Promise<this> {
    const scenes = new CloudScenes({
      directory: join(this.profile, 'team-board-cache'),
      api: this.api,
      saveArchive: async () => {},
      openArchive: async () => writeBoard(null),
      chooseRecovery: async (question, heard) => {
        this.asked.push(question);
        return this.choose(heard);
      },
    });
    const boards = liveBoards({
      scenes,
      mediaFolder: join(this.profile, 'media-cache'),
      accountId: async () => this.api.id,
      earlierAccounts: async () => [],
      tell: (_, event) => this.#core === core && this.#hear(structuredClone(event)),
      keepBefore() {},
      keepForUser: async (_, scene) => this.kept.push(scene),
    });
    this.#boards = boards;
    const { load, live } = (await boards.open(this.#id))!;
    const core = live!;
    this.#core = core;
    const { scene, canvasRevision } = structuredClone(load) as { scene: Scene; canvasRevision: number };
    this.#live = opened(shared(scene), canvasRevision);
    this.now = this.#live.board;
    this.#past = [];
    core.start();
    await core.hearing(canvasRevision);
    return this;
  }

  edit(change: (scene: Scene) => void): void {
    const scene = JSON.parse(JSON.stringify(this.now)) as Scene;
    change(scene);
    const next = shared(normalizeLayers(scene), this.now);
    const step = reversal(this.now, next);
    if (!step.length) return;
    this.#past.push(step);
    this.now = next;
    this.#send(next);
  }

  undo(): void {
    const step = this.#past.pop();
    if (!step) return;
    this.#send(this.now);
    this.now = accepted(this.now, step).board;
    this.#send(this.now, true);
  }

  /** Lets go of the mouse, and waits until everything has gone and come. */
  async finish(revision = () => this.#live.revision): Promise<void> {
    this.isBusy = false;
    await until(() => {
      this.#core!.refresh();
      this.#join();
      const isWaiting = this.#flights.size || this.#live.pending.length || this.#core!.hasPending;
      return !isWaiting && this.#live.revision === revision();
    });
  }

  /** What the core hears from the service by itself, or every twenty seconds. */
  refresh(): void {
    this.#core?.refresh();
  }

  stop(): void {
    this.#core?.stop();
    this.#core = undefined;
  }

  /** Goes to another board. What the service doesn't have yet is sent behind its back. */
  leave(): void {
    const copied = this.copied();
    this.stop();
    void copied.then(() => this.#boards?.finish(this.#id)).catch(() => {});
  }

  /** Resolves when nothing on the board hangs on a file of the user's any more. */
  copied = async (): Promise<unknown> => this.#core?.copied;

  /** Only what is on the disk is left, and whoever can't reach the service tries again. */
  async restart(): Promise<void> {
    this.stop();
    for (let isOpen = false; !isOpen; )
      isOpen = await this.open().then(
        () => true,
        () => false,
      );
  }

  #send(next: Shared, isUndo = false): void {
    const before = this.#live;
    this.#live = unsent(before, next, randomUUID(), isUndo);
    if (this.#live === before) return;
    const { id, changes } = structuredClone(this.#live.pending.at(-1)!);
    this.sent.push(id);
    const flight: Promise<unknown> = this.#core!.edit(id, changes)
      .catch((error) => this.errors.push((error as Error).message))
      .finally(() => this.#flights.delete(flight));
    this.#flights.add(flight);
  }

  #hear(event: LiveEvent): void {
    if (event.type === 'error' || event.type === 'recovery-error') this.errors.push(event.error);
    if (event.type === 'status') this.access = event.access;
    if (event.type !== 'snapshot') return;
    const next = heard(this.#live, event.value);
    if (!next) throw new Error('The page has missed something.');
    this.#live = next;
    this.#join();
  }

  #join(): void {
    if (this.isBusy) return;
    ({ live: this.#live, board: this.now } = merged(this.#live, this.now));
    this.#send(this.now);
  }
}
