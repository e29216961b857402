// One live board, kept in step with the online service: what is done here goes there, list by list, and what others
// did comes back. All of it takes its turn in one queue, so the page hears the news in the order of their revisions.

import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import pLimit from 'p-limit';
import type { TeamBoard } from '../../boards/core/open-board.ts';
import type { OnProgress } from '../../bridge/progress.ts';
import { spoken } from '../../core/file-failure.ts';
import { findAsset } from '../../media/core/assets.ts';
import { accepted } from '../../model/accepted.ts';
import { apply, type Change, compare, mediaIn, type Shared, shared } from '../../model/changes.ts';
import { oneForAll } from '../../model/one-for-all.ts';
import { isList } from '../../model/reading.ts';
import { collections } from '../../model/scene.ts';
import { sharedAfter, withRecordsOf } from '../../model/shared.ts';
import type { LiveEvent } from '../live.ts';
import { boardIsFull, boardMediaRoutes, type LiveAnswer, liveRoutes } from '../routes.ts';
import { type Api, type ApiOptions, statusOf } from './api.ts';
import { ask, askBytes } from './ask.ts';
import { keepHearing, type ServiceEvent } from './events.ts';
import { liveAnswer } from './live-answer.ts';
import { LiveCopy } from './live-copy.ts';
import { type LiveJournal, type LocalMedium, registerMedium } from './live-journal.ts';
import { LiveMedia } from './live-media.ts';
import { LiveUploads } from './live-uploads.ts';
import { accountFolder } from './team-files.ts';

export type LiveBoardOptions = {
  api: Api;
  /** Folders of the profile: of team boards, and of all media. */
  cache: string;
  mediaFolder: string;
  team: TeamBoard;
  account: string | undefined;
  journal: LiveJournal;
  /** Nobody sees the board: it only sends what is left, and leaves that to whoever opens it meanwhile. */
  isUnseen?: boolean;
  tell(event: LiveEvent): void;
  /** Gets the board as it was before something went from it. Its media are all here. */
  beforeRemoval(board: Shared): void;
  /** Gives the user a copy of the board as it was here, or only of a part of it. */
  keepForUser(board: Shared, isPart?: boolean): Promise<unknown>;
};

/** In milliseconds. */
const refreshEvery = 20_000;
const rest = 5000;
/** After so long without another refusal, there is one copy of all that was refused. */
const calm = 3000;
/** Whoever ends the application waits no longer for a film that comes from a card. */
const longestCopy = 3000;

const keptHere = 'This board is view only now. Your last changes are kept on this computer.';

const emptyBoard = shared({ version: 1, items: [], groups: [], annotations: [], layers: [] });

export class LiveBoard {
  readonly #options: LiveBoardOptions;
  /** What the member may do here follows what the service says. */
  readonly team: TeamBoard;
  readonly media: LiveMedia;
  readonly #uploads: LiveUploads;
  readonly #copy: LiveCopy | undefined;
  readonly #end = new AbortController();
  #calls = new AbortController();
  readonly #inTurn = pLimit(1);
  #timer: NodeJS.Timeout | undefined;
  /** The revision that the next refresh has to bring; none is due without. */
  #due: number | undefined;
  #isHeard = false;
  /** Lists that the service has carried out since this board was opened. */
  readonly #acked: string[] = [];
  /** What the copy on the disk doesn't tell yet; undefined when it has to be written whole. */
  #uncopied: Change[] | undefined;
  #hasWarned = false;
  /** What the service had no room for, by its ids. */
  readonly #refused = new Map<string, Change>();
  #refusal: NodeJS.Timeout | undefined;
  /** The copy on the disk is the last one of what the service has lost, until that is put aside. */
  #isLast = false;

  /** The service's board at its last known revision. */
  board = emptyBoard;
  revision = 0;

  constructor(options: LiveBoardOptions) {
    const { api, team, account, cache, mediaFolder, journal } = options;
    const { id, name } = team;
    this.#options = options;
    this.team = team;
    const older = join(mediaFolder, `live-${id}`);
    this.media = new LiveMedia({
      folders: account ? [join(accountFolder(mediaFolder, account), id), older] : [older],
      read: (medium, options) => askBytes(api, boardMediaRoutes.medium, { board: id, medium }, options),
      tell: (assets) => this.#tell({ type: 'media', assets }),
      onProgress: () => this.#keepCopy(),
    });
    this.#uploads = new LiveUploads({
      ...{ api, board: id, journal, end: this.#end.signal },
      soon: () => this.#soon,
      maySend: () => this.#maySend(),
      onChange: async () => {
        await this.#saveJournal();
        this.#tellStatus();
      },
      onFailure: (error) => this.#fail(error),
      onRefusal: (error) => this.#tell({ type: 'recovery-error', error }),
    });
    this.#copy = account
      ? new LiveCopy(cache, { accountId: account, boardId: id, name, isOwn: team.access === 'owner' })
      : undefined;
  }

  get id(): string {
    return this.team.id;
  }

  /** The board with all that was done here. */
  get mine(): Shared {
    const { operations } = this.#options.journal;
    return operations.reduce((board, { changes }) => accepted(board, changes, true).board, this.board);
  }

  /** Does something wait that can be sent? */
  get hasPending(): boolean {
    return !this.#options.journal.isEmpty && this.team.access !== 'viewer';
  }

  /** Begins with what the service has answered, and sends first what an earlier run has left. */
  async open(answer: LiveAnswer): Promise<void> {
    await this.#take(answer);
    const { journal, keepForUser } = this.#options;
    if (journal.operations.length && this.team.access === 'viewer') {
      const { mine } = this;
      // From the next time on the board opens as for every other viewer.
      await keepForUser(mine).then(() => journal.setAside(), console.error);
      throw new Error('Your pending edits are preserved, but this board is now view-only.');
    }
    if (journal.media.length) this.copied = this.#takeIn(journal.media);
    await this.sync();
  }

  /** From here on the service's news come by themselves. */
  start(): void {
    this.#timer = setInterval(() => this.refresh(), refreshEvery);
    this.media.start();
    void this.#uploads.send();
    void this.#listen();
  }

  /** The page shows the board now. Whatever came meanwhile, it learns at once. */
  async hearing(revision: number): Promise<void> {
    await this.#inTurn(async () => {
      this.#isHeard = true;
      if (revision === this.revision) return;
      const { board: scene, team } = this;
      const { access } = team;
      const value = { revision: this.revision, scene, access, assets: this.media.assets(), ackIds: this.#acked };
      this.#tell({ type: 'snapshot', value });
    });
  }

  /** Resolves when the service has the list. Until then it is kept here, whatever happens. */
  async edit(id: string, changes: readonly Change[]): Promise<void> {
    const { journal } = this.#options;
    if (!journal.operations.some((edit) => edit.id === id)) {
      const assets = this.#mediaIn(changes);
      journal.operations = [...journal.operations, { id, changes, assets }];
      await this.#saveJournal();
      if (assets.length) this.copied = Promise.all([this.copied, this.#takeIn(assets)]);
    }
    await this.sync();
  }

  /** Resolves when nothing on the board hangs on a file of the user's any more. */
  copied: Promise<unknown> = Promise.resolve();
  /** The names of those that do. */
  readonly #hanging = new Map<LocalMedium, string>();
  hanging = (): string[] => [...this.#hanging.values()];

  /** Edits don't wait for this. The journal names the copies. */
  async #takeIn(media: readonly LocalMedium[]): Promise<void> {
    for (const medium of media) this.#hanging.set(medium, medium.name);
    for (const medium of media) {
      // Without a copy, it still hangs on its file.
      Object.assign(medium, await this.media.copyIn(medium.id).catch(() => undefined));
      this.#hanging.delete(medium);
    }
    await this.#saveJournal();
  }

  /** Sends all that waits. */
  readonly sync = oneForAll(async () => {
    await this.#send();
    if (this.#options.journal.operations.length) throw new Error(keptHere);
  }, this.#inTurn);

  /** Asks for news up to a revision, once for however many ask for it meanwhile. What came by itself isn't asked for. */
  refresh(revision = Number.POSITIVE_INFINITY): void {
    const isDue = this.#due !== undefined;
    this.#due = Math.max(this.#due ?? 0, revision);
    if (isDue) return;
    const asked = this.#inTurn(async () => {
      const due = this.#due!;
      this.#due = undefined;
      if (this.#end.signal.aborted || this.revision >= due) return;
      const hasSent = await this.#send().catch((error) => {
        if (statusOf(error) !== 403) throw error;
        // Whoever may only look now is told so, once.
        this.#fail(error);
        return false;
      });
      if (!hasSent) {
        await this.#ask();
        // What was kept while the member could only look, if he may edit again.
        await this.#send();
      }
      this.#tellStatus();
      void this.#uploads.send();
    });
    asked.catch((error) => this.#fail(error));
  }

  async #ask(): Promise<void> {
    const query = { since: String(this.revision) };
    const answer = await ask(this.#options.api, liveRoutes.live, { board: this.id, query }, this.#soon);
    await this.#take(liveAnswer(answer));
  }

  /** Small changes come by themselves. Whoever has missed something asks for the rest. */
  #hearChanges(revision: number, since: number, changes: readonly Change[]): void {
    const taken = this.#inTurn(async () => {
      if (this.revision !== since) return this.refresh(revision);
      const news = { revision, since, changes, access: this.team.access, assets: [], arriving: [] };
      await this.#take({ initialized: true, ...news });
    });
    taken.catch((error) => this.#fail(error));
  }

  /**
   * Is everything that the service doesn't have yet on the disk? Then it isn't asked for a moment, so that whoever waits
   * for it goes on.
   */
  async isKept(): Promise<boolean> {
    await this.#keepRefused();
    try {
      await Promise.race([this.copied, wait(longestCopy, undefined, { ref: false })]);
      await this.#options.journal.save();
    } catch {
      return false;
    }
    this.#calls.abort();
    setTimeout(() => {
      if (!this.#end.signal.aborted) this.#calls = new AbortController();
    }, rest).unref();
    return true;
  }

  /**
   * Resolves when the service has the bytes of a medium on the board, and its file lies among the board's own. Fails if
   * it can't be sent now; it stays in the journal, and goes later.
   */
  async deliver(id: string, onProgress: OnProgress): Promise<void> {
    await this.sync();
    await this.#uploads.deliver(id, onProgress);
    await this.media.takeIn(id);
    // The copy on the disk names the place that the file had before.
    this.#copy?.forget();
    this.#uncopied = undefined;
    this.#keepCopy();
  }

  /** Sends what is left, for a board that nobody sees. */
  async finish(): Promise<void> {
    await this.#uploads.send();
    this.stop();
  }

  stop(): void {
    this.#end.abort();
    this.#calls.abort();
    this.media.stop();
    clearInterval(this.#timer);
    void this.#keepRefused();
    void this.copied.then(() => this.#options.journal.release());
  }

  get #soon(): ApiOptions {
    return { signal: this.#calls.signal };
  }

  #tell(event: LiveEvent): void {
    if (this.#isHeard && !this.#end.signal.aborted) this.#options.tell(event);
  }

  #tellStatus(): void {
    const { operations, media } = this.#options.journal;
    this.#tell({ type: 'status', pending: operations.length + media.length, access: this.team.access });
  }

  #fail(error: unknown): void {
    const status = statusOf(error);
    this.#tell({ type: 'error', error: spoken(error), ...(status && { status }) });
  }

  /** An edit that can't be written down here may still reach the service. */
  async #saveJournal(): Promise<void> {
    await this.#options.journal.save().catch((error) => {
      console.error(error);
      this.#warn('This computer can’t keep your changes until they are sent. Check available disk space.');
    });
  }

  #warn(error: string): void {
    if (!this.#hasWarned) this.#tell({ type: 'recovery-error', error });
    this.#hasWarned = true;
  }

  /** Files that the service may not have yet. */
  #mediaIn(changes: readonly Change[]): LocalMedium[] {
    return [...new Set(mediaIn(changes))].flatMap((id) => {
      const asset = findAsset(id);
      if (!asset || this.media.isHeld(id)) return [];
      const { path, version, name } = asset;
      return { id, path, version, name };
    });
  }

  /** What a viewer did while he was an editor stays here: he may become one again. */
  #maySend(): boolean {
    const { journal, isUnseen } = this.#options;
    return this.team.access !== 'viewer' && !this.#end.signal.aborted && !(isUnseen && journal.isShared);
  }

  /** Sends one list after the other. One that fails stays first. Answers whether any went. */
  async #send(): Promise<boolean> {
    const { api, journal } = this.#options;
    let hasSent = false;
    while (journal.operations[0] && this.#maySend()) {
      const { id, changes, assets } = journal.operations[0];
      for (const medium of assets) if (!findAsset(medium.id)) await registerMedium(medium).catch(() => {});
      // So others see at once that something is on its way.
      const held = await Promise.all(assets.map((medium) => this.#uploads.declare(medium)));
      const body = { id, changes, since: this.revision };
      const answer = await ask(api, liveRoutes.change, { board: this.id, body }, this.#soon).then(
        liveAnswer,
        (error) => {
          if (statusOf(error) === 403) throw Object.assign(new Error(keptHere, { cause: error }), { status: 403 });
          // A web server in front of the service may refuse it as well, and another day let it through.
          if (statusOf(error) !== 413 || spoken(error) !== boardIsFull) throw error;
          return undefined;
        },
      );
      hasSent = true;
      if (!answer) this.#refuse();
      journal.operations = journal.operations.filter((edit) => edit.id !== id);
      if (!answer) {
        void this.#saveJournal();
        await this.#take({ unchanged: true, access: this.team.access }, id);
        this.#tell({ type: 'recovery-error', error: boardIsFull });
        continue;
      }
      journal.media = [...journal.media, ...assets.filter((_, at) => !held[at])];
      void this.#saveJournal();
      await this.#take(answer, id);
    }
    if (journal.media.length) void this.#uploads.send();
    return hasSent;
  }

  /** What waits may be made for what is refused now, and be left out by the service without a word. */
  #refuse(): void {
    const { mine } = this;
    for (const collection of collections)
      for (const [, create] of compare(this.board[collection], mine[collection]).changed)
        this.#refused.set(create.id, { collection, id: create.id, create });
    clearTimeout(this.#refusal);
    this.#refusal = setTimeout(() => this.#keepRefused(), calm);
  }

  async #keepRefused(): Promise<void> {
    clearTimeout(this.#refusal);
    const refused = [...this.#refused.values()];
    this.#refused.clear();
    if (refused.length) await this.#options.keepForUser(accepted(emptyBoard, refused).board, true).catch(console.error);
  }

  /** `done` is the list that this is the answer to. */
  async #take(answer: LiveAnswer, done?: string): Promise<void> {
    this.team.access = answer.access;
    const ackIds = done ? [done] : [];
    this.#acked.push(...ackIds);
    if (!('revision' in answer)) {
      const { revision } = this;
      const { access } = answer;
      const value = { revision, since: revision, changes: [], access, assets: [], ackIds };
      if (done) this.#tell({ type: 'snapshot', value });
      return;
    }
    const before = this.board;
    const { revision, access, assets: held, arriving } = answer;
    const news: News = 'since' in answer ? { since: answer.since, changes: answer.changes } : { scene: answer.scene };
    this.board =
      'changes' in news ? sharedAfter(apply(before, news.changes)) : withRecordsOf(before, shared(news.scene));
    this.revision = revision;
    if (answer.isOlder && before !== emptyBoard) {
      this.#isLast = true;
      void this.#keepNewer(before).finally(() => {
        this.#isLast = false;
        this.#keepCopy();
      });
    }
    if (this.media.has(before.items) && hasLost(before, this.board, news)) this.#options.beforeRemoval(before);
    const assets = await this.media.take({ assets: held, arriving }, this.#itemsIn(news));
    if ('changes' in news) this.#uncopied?.push(...news.changes);
    else this.#uncopied = undefined;
    this.#tell({ type: 'snapshot', value: { revision, access, assets, ackIds, ...news } });
    if (this.#isHeard) this.media.start();
  }

  /**
   * The service has lost something that belongs to the board, such as its tables. It may have lost some of the board with
   * it: then one copy has both.
   */
  async keepLost(isLeft: () => boolean): Promise<void> {
    await this.#inTurn(async () => {
      await this.#ask().catch(() => {});
      if (isLeft()) await this.#keepNewer(this.board);
    });
  }

  async #keepNewer(board: Shared): Promise<void> {
    const found = 'The online service went back to an older copy of this board.';
    const kept = await this.#options.keepForUser(board).then(
      () => 'Yours is kept: choose "Recover an unsaved board…" in the More menu.',
      (error) => spoken(error),
    );
    this.#tell({ type: 'recovery-error', error: `${found} ${kept}` });
  }

  /** Those that may have brought a medium. */
  #itemsIn(news: News): Shared['items'] {
    if ('scene' in news) return this.board.items;
    const ids = new Set(
      news.changes.flatMap(({ id, create, set }) => ((create?.['assetId'] ?? set?.['assetId']) ? id : [])),
    );
    return ids.size ? this.board.items.filter(({ id }) => ids.has(id)) : [];
  }

  #keepCopy(): void {
    if (!this.#copy || this.#isLast) return;
    const changes = this.#uncopied;
    this.#uncopied = [];
    this.#copy.keep(this.board, this.revision, this.media.files(), changes).then(
      () => (this.#hasWarned = false),
      (error) => {
        console.error(error);
        this.#uncopied = undefined;
        this.#warn(
          'Could not update the local recovery copy. Check available disk space. Your previous recovery is preserved.',
        );
      },
    );
  }

  #listen(): Promise<void> {
    const hear = ({ type, revision, since, changes }: ServiceEvent): void => {
      if (type === 'connected') {
        this.refresh();
        this.media.resume();
      }
      if (type !== 'canvas') return;
      if (isList(changes)) this.#hearChanges(Number(revision), Number(since), changes as readonly Change[]);
      // Without a revision something else is new, such as what the member may do here.
      else this.refresh(Number(revision) || undefined);
    };
    return keepHearing(this.#options.api, { board: this.id }, hear, this.#end.signal, {
      onFailure: (error) => this.#fail(error),
    });
  }
}

type News = { scene: Shared } | { since: number; changes: readonly Change[] };

const hasLost = (before: Shared, after: Shared, news: News): boolean =>
  'changes' in news
    ? news.changes.some(({ remove }) => remove)
    : collections.some((collection) => compare(before[collection], after[collection]).removed.length > 0);
