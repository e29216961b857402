/*
 * Drives live boards through their real routes, from making a board to editing, reading and
 * restoring it, and compares the answers with what the members should see. Most tests share one
 * running service, so each makes its own boards; the last one starts its own on a folder that it
 * can stop, copy and put back. The first test models whole pages: an edit is made locally, waits
 * in a queue, is sent until it is acknowledged, and what comes back is merged into the page. The
 * others ask the routes directly and look at single answers.
 */
import { cpSync, mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import fc from 'fast-check';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { makeEdits, randomEdits, randomScene } from '../../../tests/random-scene.ts';
import { startTestService, type TestMember, type TestService } from '../../../tests/service.ts';
import { board as emptyBoard, item } from '../../../tests/small-scene.ts';
import { normalizeLayers } from '../../model/layers.ts';
import type { Scene } from '../../model/scene.ts';
import { validateScene } from '../../model/scene-validation.ts';
import { type Shared, shared } from '../../model/shared.ts';
import { ask } from '../core/ask.ts';
import { heard, type Live, merged, opened, unsent } from '../live.ts';
import { boardMediaRoutes, boardRoutes, type LiveAnswer, type LiveState, liveRoutes, uploadRoutes } from '../routes.ts';
import { setRole } from './members.ts';

let service: TestService;
let mara: TestMember;
beforeAll(async () => {
  service = await startTestService();
  mara = service.member('Mara');
});
afterAll(() => service.stop());

const copy = <T>(value: T): T => JSON.parse(JSON.stringify(value));
/**
 * Answers without a revision, "unchanged" or "not initialized", end the test here with their
 * content in the message, instead of failing later on a missing field.
 */
const state = (answer: LiveAnswer): LiveState => {
  if (!('revision' in answer)) throw new Error(`No state: ${JSON.stringify(answer)}`);
  return answer;
};

/**
 * Going live is refused with 409 unless `archiveRevision` equals the board's own; 0 fits here
 * because nothing has been saved to the new board. It also needs room on the disk.
 */
async function liveBoard(scene: Scene, owner = mara): Promise<string> {
  const body = { name: 'Chairs', visibility: 'private' } as const;
  const board = (await ask(owner, boardRoutes.createBoard, { body })).board.id;
  await ask(owner, liveRoutes.goLive, { board, body: { scene, archiveRevision: 0 } });
  return board;
}

/** One page, as far as it sends and hears. */
class Member {
  readonly api: TestMember;
  readonly board: string;
  /**
   * `live` is what the service has told, with the lists still waiting; `now` is what the page
   * shows, waiting edits included. Both are set by `open`, which must come before `edit` and
   * `sync`.
   */
  live!: Live;
  now!: Shared;
  /**
   * Numbers the lists, so that no two of this page share an id. The service takes a repeated id
   * for the same list and wouldn't apply a second one.
   */
  #count = 0;

  constructor(api: TestMember, board: string) {
    this.api = api;
    this.board = board;
  }

  async open(): Promise<this> {
    // An empty query asks for the board as for somebody opening it, so the whole scene comes and
    // never a list of changes.
    const { revision, scene } = state(await ask(this.api, liveRoutes.live, { board: this.board, query: {} })) as never;
    this.live = opened(scene, revision);
    this.now = this.live.board;
    return this;
  }

  /**
   * The change works on a plain copy, so `this.now` still holds the state before the edit when
   * `shared` receives it. Nothing is sent here: the list waits in `live.pending` until `sync`.
   */
  edit(change: (scene: Scene) => void): void {
    const scene = copy({ ...this.now }) as unknown as Scene;
    change(scene);
    this.now = shared(normalizeLayers(scene), this.now);
    this.live = unsent(this.live, this.now, `${this.api.id}-${this.#count++}`);
  }

  /** Sends what waits; a list whose answer is lost goes again. */
  async sync(): Promise<void> {
    // The first list stays in front until an answer acknowledges its id. After a lost answer the
    // loop therefore sends the same id and changes again, which is harmless even if the service
    // had already taken them.
    while (this.live.pending[0]) {
      const { id, changes } = this.live.pending[0];
      const body = { id, changes, since: this.live.revision };
      const answer = await ask(this.api, liveRoutes.change, { board: this.board, body }).catch((error) => {
        // A refusal below 500 would come again at each attempt, so it ends the test. An error
        // without a status passes too, since `undefined < 500` is false: a broken connection
        // counts as a lost answer, like a 503.
        if (error.status < 500) throw error;
      });
      if (answer) this.#hear(answer, [id]);
    }
    const query = { since: String(this.live.revision) };
    this.#hear(await ask(this.api, liveRoutes.live, { board: this.board, query }));
  }

  #hear(answer: LiveAnswer, ackIds: string[] = []): void {
    // "Unchanged" carries neither revision nor changes, yet it may answer a list that altered
    // nothing. An empty step from the page's own revision still brings the acknowledgement to
    // `heard`; without it the list would wait forever.
    if ('unchanged' in answer)
      this.live = heard(this.live, { ...this.live, since: this.live.revision, changes: [], ackIds })!;
    else this.live = heard(this.live, { ...state(answer), ackIds })!;
    ({ live: this.live, board: this.now } = merged(this.live, this.now));
  }
}

test('members who edit at once, with answers lost, delayed and refused, come to the same valid board', async () => {
  const colleagues = ['Ilse', 'Tomas'].map((name) => service.member(name));
  const effects = [{ hangUp: 'after' }, { hangUp: 'before' }, { status: 503 }, { delay: 5 }] as const;
  // `by` picks one of three members and `fault` one of the four effects, or null for none. Both
  // bounds must follow when a member or an effect is added.
  const round = fc.record({ by: fc.nat(2), edits: randomEdits, fault: fc.option(fc.nat(3)) });
  await fc.assert(
    fc.asyncProperty(randomScene, fc.array(round, { minLength: 4, maxLength: 12 }), async (scene, rounds) => {
      const board = await liveBoard(scene);
      for (const { id } of colleagues) setRole(service.service, { id: board, owner: mara.id } as never, id, 'editor');
      const members = await Promise.all([mara, ...colleagues].map((api) => new Member(api, board).open()));
      for (const [at, { by, edits, fault }] of rounds.entries()) {
        // The fault is tied to the sending of changes alone. `sync` catches failures there,
        // whereas its closing read has no catch and would fail the run.
        if (fault !== null)
          await service.diagnose('rules', {
            ...{ method: 'POST', path: `/api/boards/${board}/canvas/ops` },
            effect: effects[fault]!,
          });
        // In round 1 the first two members sync at once, in round 2 all three, in round 3 nobody.
        // An edit by the third member in round 1 thus waits while the others go ahead.
        members[by]!.edit((draft) => makeEdits(draft, edits, `${by}-${at}-`));
        // Every third edit waits for the next one.
        if (at % 3) await Promise.all(members.slice(0, (at % 3) + 1).map((member) => member.sync()));
      }
      // The first pass empties all queues, but whoever syncs early can't hear what later ones
      // send. The second pass brings everybody to the final revision.
      for (const member of members) await member.sync();
      for (const member of members) await member.sync();
      const { scene: kept } = state(await ask(mara, liveRoutes.live, { board, query: {} })) as { scene: Shared };
      validateScene(kept);
      for (const { now } of members) expect(copy(shared(now))).toEqual(copy(shared(kept)));
    }),
    { numRuns: 25 },
  );
});

test('says only what is new, and everything to whoever is too far behind', async () => {
  const poster = 'data:image/jpeg;base64,/9j/wAALCAABAAEBAREA';
  const board = await liveBoard(
    emptyBoard({ items: [item('film', { type: 'video', assetId: 'film', thumbnail: poster })] }),
  );
  const get = (query: { since?: string; revision?: string }) => ask(mara, liveRoutes.live, { board, query });
  const first = state(await get({}));
  expect(first).toMatchObject({ scene: { items: [{ id: 'film', thumbnail: poster }] }, access: 'owner', assets: [] });
  const { revision } = first;
  // A caller who already has the last revision gets no scene, even though `revision`, unlike
  // `since`, asks for the whole board.
  expect(await get({ revision: String(revision) })).toEqual({ unchanged: true, access: 'owner' });

  const move = { collection: 'items', id: 'film', set: { x: 7 } } as const;
  const send = (since?: number) =>
    ask(mara, liveRoutes.change, { board, body: { id: 'move', changes: [move], ...(since && { since }) } });
  const told = state(await send(revision));
  expect(told).toMatchObject({ since: revision, changes: [{ ...move, unset: [] }], assets: [] });
  // The same list again changes nothing, and without a revision all is told.
  expect(state(await send())).toMatchObject({ revision: told.revision, scene: { items: [{ x: 7 }] } });
  expect(state(await get({ since: '5' }))).toHaveProperty('scene');
  // The revision is old by now, so the whole board comes, but without the still: only an opening
  // answer carries that.
  expect(JSON.stringify(await get({ revision: String(revision) }))).not.toContain(poster);
});

test('whoever is behind by more than a board can hold gets the board, not all that was ever done to it', async () => {
  const items = Array.from({ length: 100 }, (_, at) => item(`n${at}`, { type: 'note', text: '' }));
  const board = await liveBoard(emptyBoard({ items }));
  // The first letter makes the id, so each call needs another one. With 10,000 letters in 100
  // notes, a list holds about a million characters.
  const write = async (text: string) => {
    const changes = items.map(({ id }) => ({ collection: 'items', id, set: { text } }) as const);
    return state(await ask(mara, liveRoutes.change, { board, body: { id: `list-${text[0]}`, changes } })).revision;
  };
  const since = async (revision: number) =>
    Object.keys(state(await ask(mara, liveRoutes.live, { board, query: { since: String(revision) } })));
  // After `first` come five large lists, b to f, some five million characters; after `second` only
  // four. The limit beyond which the board is sent instead lies between the two.
  const [first = 0, second = 0] = [await write('a'), await write('b'.repeat(10_000))];
  for (const letter of 'cdef') await write(letter.repeat(10_000));
  expect(await since(first)).toContain('scene');
  expect(await since(second)).toContain('changes');
});

test('what files leave of a full disk, nobody takes from the others', async () => {
  const ilse = service.member('Ilse Full');
  // Both boards must be live before the disk looks full, because going live asks for room itself.
  const [hers, his] = [await liveBoard(emptyBoard({ items: [item('a')] })), await liveBoard(emptyBoard(), ilse)];
  const disk = vi.spyOn(service.service.files, 'disk', 'get').mockReturnValue({ free: 1e7, size: 1e9 });
  const full = { status: 503, message: 'The disk of the online service is full.' };
  await expect(liveBoard(emptyBoard(), ilse)).rejects.toMatchObject(full);
  const note = { collection: 'items', id: 'big', add: item('big', { type: 'note', text: 'x'.repeat(10_000) }) };
  // 2000 times 10,000 letters make some 20 million characters, more than the 10 million bytes
  // left. Mara's small move below still passes on the same disk.
  const grow = { id: 'grow', changes: Array.from({ length: 2000 }, () => note) } as never;
  await expect(ask(ilse, liveRoutes.change, { board: his, body: grow })).rejects.toMatchObject(full);
  const changes = [{ collection: 'items', id: 'a', set: { x: 5 } }] as const;
  await ask(mara, liveRoutes.change, { board: hers, body: { id: 'move', changes } });
  disk.mockRestore();
});

/**
 * `size` counts characters, which equals the bytes sent only while `content` is plain ASCII.
 */
async function sendMedium(member: TestMember, board: string, id: string, content: string) {
  const medium = { id, name: `${id}.png`, extension: '.png', size: content.length };
  await ask(member, boardMediaRoutes.declare, { board, body: medium });
  const body = { kind: 'canvas', target: id, size: content.length };
  const { id: upload } = await ask(member, uploadRoutes.startUpload, { body });
  await ask(member, uploadRoutes.uploadPart, { upload, part: 1, body: Buffer.from(content) });
  await ask(member, uploadRoutes.completeUpload, { upload });
  return medium;
}

test('tells of a medium that arrives after its item', async () => {
  const board = await liveBoard(emptyBoard({ items: [item('a', { assetId: 'lamp' })] }));
  const { revision } = state(await ask(mara, liveRoutes.live, { board, query: {} }));
  const medium = await sendMedium(mara, board, 'lamp', 'lamp');
  // The item itself hasn't changed, so `changes` is empty; the medium alone must have raised the
  // revision, or the answer would be "unchanged".
  const news = await ask(mara, liveRoutes.live, { board, query: { since: String(revision) } });
  expect(news).toMatchObject({ changes: [], assets: [medium] });
});

test('takes a medium from another board only while nobody has sent other bytes under its id', async () => {
  const [first, second, third] = [
    await liveBoard(emptyBoard()),
    await liveBoard(emptyBoard()),
    await liveBoard(emptyBoard()),
  ];
  const body = await sendMedium(mara, first, 'chair', 'real');
  expect(await ask(mara, boardMediaRoutes.declare, { board: second, body })).toEqual({ ready: true });
  const stranger = service.member('Stranger');
  const trap = await liveBoard(emptyBoard(), stranger);
  setRole(service.service, { id: trap, owner: stranger.id } as never, mara.id, 'viewer');
  // Same id, name and length as the real one, so the declaration can't tell them apart. Mara can
  // see both boards, and must now send her own bytes for the third.
  await sendMedium(stranger, trap, 'chair', 'fake');
  expect(await ask(mara, boardMediaRoutes.declare, { board: third, body })).toEqual({ ready: false });
});

test('lets nobody edit who only looks, and takes no archive of a live board', async () => {
  const board = await liveBoard(emptyBoard());
  const guest = service.member('Guest');
  setRole(service.service, { id: board, owner: mara.id } as never, guest.id, 'viewer');
  const change = (api: TestMember, body: object) => ask(api, liveRoutes.change, { board, body: body as never });
  await expect(change(guest, { id: 'a', changes: [] })).rejects.toMatchObject({ status: 403 });
  await expect(change(mara, { id: 'a', changes: [{ collection: 'people' }] })).rejects.toMatchObject({ status: 400 });
  expect(await ask(guest, liveRoutes.live, { board, query: {} })).toMatchObject({ access: 'viewer' });
  const upload = { kind: 'scene', target: board, size: 9, revision: 0 };
  await expect(ask(mara, uploadRoutes.startUpload, { body: upload })).rejects.toMatchObject({ status: 409 });
});

test('goes on after a restart, and after a restored backup with higher numbers than before', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'quillfen-service-'));
  const backup = `${folder}-backup`;
  let running = await startTestService({ folder });
  const owner = running.member('Nora');
  // Reads `running` at each call, so the same member still reaches the service after a restart has
  // replaced it.
  const here = (api: TestMember): TestMember =>
    Object.assign(
      (route: string, request?: RequestInit) =>
        fetch(running.origin + route, {
          ...request,
          headers: { Authorization: `Bearer ${api.token}` },
        }),
      api,
    );
  const board = await liveBoard(emptyBoard({ items: [item('a')] }), owner);
  const put = (x: number) =>
    ask(here(owner), liveRoutes.change, {
      board,
      body: { id: `to-${x}`, changes: [{ collection: 'items', id: 'a', set: { x } }] },
    });
  // `work` runs between stop and start, while no service has the folder open.
  const restart = async (work = () => {}) => {
    await running.stop();
    work();
    running = await startTestService({ folder });
  };
  await put(1);
  await restart(() => cpSync(folder, backup, { recursive: true }));
  const { revision } = state(await put(2));
  await restart();
  // The id `to-2` was taken before the restart. An unmoved revision shows that taken lists are
  // remembered in the folder.
  expect(state(await put(2))).toMatchObject({ revision, scene: { items: [{ x: 2 }] } });
  await restart(() => {
    rmSync(folder, { recursive: true });
    cpSync(backup, folder, { recursive: true });
  });
  const query = { since: String(revision) };
  const restored = state(await ask(here(owner), liveRoutes.live, { board, query }));
  expect(restored).toMatchObject({ scene: { items: [{ x: 1 }] } });
  // The number has to rise above what the owner knew. Otherwise a later edit could reach that same
  // number, and he would hear "unchanged" for a board he has never seen.
  expect(restored.revision).toBeGreaterThan(revision);
  // A number that nobody was ever given doesn't make everybody read the board again.
  const made = state(
    await ask(here(owner), liveRoutes.live, { board, query: { since: String(restored.revision + 1e9) } }),
  );
  expect(made).toMatchObject({ revision: restored.revision, isOlder: true });
  await running.stop();
  for (const each of [folder, backup]) rmSync(each, { recursive: true });
});
