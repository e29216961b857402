/*
 * Plays a board and its review link against each other: a real scene on one side, the service's
 * thread functions over an SQLite store on the other. `Both` holds the two; its `act` changes
 * either side and its `sync` plans, sends and applies one round, which may be cut short on the
 * way. The property test runs random steps, then syncs until nothing is left to send and compares
 * both sides. The two tests after it follow fixed sequences: a reply undone and redone, and a
 * copied board. All of them share one store, so each `Both` works under a review id of its own.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import fc from 'fast-check';
import { afterAll, expect, test } from 'vitest';
import { board, drawing, item } from '../../../tests/small-scene.ts';
import type { Item, ReviewComment, ReviewReply, Scene } from '../../model/scene.ts';
import { validateScene } from '../../model/scene-validation.ts';
import { Store } from '../../service/store.ts';
import type { Service } from '../../service/subject.ts';
import { changeComment, commentsOf, newComment, newReply, setComments } from '../comments.ts';
import { reviewTables } from '../service/stored-reviews.ts';
import { addReply, addThread, carryOut, threadsOf, threadTables } from '../service/threads.ts';
import { lastKnown, noteOpened } from './bindings.ts';
import { applyReviewSync, newsFor } from './merge.ts';
import { planReviewSync } from './plan.ts';

const folder = mkdtempSync(join(tmpdir(), 'quillfen-review-'));
const store = new Store(join(folder, 'service.sqlite'));
store.migrate([{ name: 'reviews', tables: [...reviewTables, ...threadTables] }]);
afterAll(() => {
  store.close();
  rmSync(folder, { recursive: true });
});

const sources = ['film', 'photo', 'plan'];
/**
 * Numbers the reviews across all tests and all runs of the property. Without it, threads of an
 * earlier run would show up in `remote`, as the store is never emptied between runs.
 */
let reviews = 0;

/** A board, the link that shows its three files, and guests there. */
class Both {
  /**
   * The three items take comments in different ways: the video has its own, the picture can hold
   * them because `reviewComments` is there even though empty, and the PDF can't, so what is said
   * on it ends up in notes.
   */
  scene: Scene = board({
    items: [item('film', { type: 'video' }), item('photo', { reviewComments: [] }), item('plan', { type: 'pdf' })],
  });
  readonly review = `review ${reviews++}`;
  readonly service: Service;
  /**
   * One counter serves the board's ids, the service's ids and the last argument of `newComment`
   * and `newReply`, so it only ever grows within a run.
   */
  ids = 0;
  /** Comments that were deleted here, as an undo would bring them back. */
  readonly deleted: { on: string; comment: ReviewComment }[] = [];
  /** Replies that were taken back here. */
  readonly undone = new Map<string, { on: string; comment: string; reply: ReviewReply }>();
  /** What guests have said, by its text, and what was deleted with it. */
  readonly said = new Set<string>();

  constructor() {
    store.run("INSERT INTO reviews VALUES (?, 'mara', '', '[]', 'published', 0, 0, 0, NULL)", this.review);
    // Each call of `now` gives a later time than the one before, so nothing in the service depends
    // on how fast the test runs.
    let time = 1000;
    const newId = (): string => `${this.review} ${this.ids++}`;
    this.service = { store, now: () => time++, newId } as unknown as Service;
  }

  get remote() {
    return threadsOf(store, this.review);
  }

  /**
   * Only the film and the photo are reached: 0 and 2 give the film, 1 the photo. The board itself
   * therefore never comments on the plan; only guests do.
   */
  on(at: number): Item {
    return this.scene.items.find(({ id }) => id === sources[at % 2])!;
  }

  /** One round, as the page makes it. */
  sync(fate: 'done' | 'refused' | 'request lost' | 'answer lost' = 'done'): number {
    const { remote, scene, review } = this;
    const operations = planReviewSync(scene, review, remote, new Set(sources));
    if (fate === 'request lost') return operations.length;
    // A refused round still gets half of its operations through, those at odd places: of three,
    // only the second is carried out, and a single one is dropped.
    const taken = operations.filter((_, at) => fate !== 'refused' || at % 2);
    // The trip through JSON stands for the network: fields that are undefined vanish, and the
    // service can't share objects with the board.
    const results = carryOut(this.service, review, sources, JSON.parse(JSON.stringify(taken)), 'Mara');
    expect(results.filter((result) => 'error' in result)).toEqual([]);
    // `remote` is read again here, since the operations have just changed it. With a lost answer
    // the service has moved on while the board knows nothing of it, and the next plan has to cope.
    if (fate !== 'answer lost') applyReviewSync(scene, review, newsFor(scene, review, this.remote));
    // Counts what was planned, not what got through, so zero means that the board has nothing more
    // to tell. The loops that sync until all is quiet rely on this.
    return operations.length;
  }

  act(kind: string, at: number, which: number): void {
    const video = this.on(at);
    const comments = commentsOf(video);
    // The remainder makes any number fit: 5 with three comments picks the last. `Math.max` keeps
    // an empty list from dividing by zero; the place is then 0 and the comment undefined, which
    // the later branches check for.
    const comment = comments[which % Math.max(1, comments.length)];
    const id = `own${this.ids++}`;
    const { review, scene, service } = this;
    const threads = this.remote.filter(({ deleted, shared }) => !deleted && shared);
    const thread = threads[which % Math.max(1, threads.length)];
    const words = `words ${id}`;
    if (kind === 'comment') {
      const draft = { author: 'Mara', text: words, start: which, end: null, shared: true };
      setComments(video, [...comments, newComment(draft, id, this.ids)]);
    } else if (kind === 'draw') {
      const points = [
        { x: which / 10, y: 0.5 },
        { x: 0.5, y: at / 10 },
      ];
      scene.annotations.push({ ...drawing(id), type: 'pen', parent: video.id, points, baseWidth: video.w });
    } else if (kind === 'erase') scene.annotations.splice(which % Math.max(1, scene.annotations.length), 1);
    else if (kind === 'guest comment') {
      // Odd numbers give the guest's comment one stroke, even ones none.
      const drawn = {
        strokes:
          which % 2
            ? [
                [
                  [0.1, 0.2],
                  [which / 10, 0.4],
                ],
              ]
            : [],
        styles: [{ color: '#ffffff', width: 4, opacity: 1 }],
      };
      // Here all three files can be meant, the plan included, unlike with `on`.
      addThread(
        service,
        review,
        sources[at % 3]!,
        { author: 'Odile', text: words, time: which, ...drawn },
        { origin: 'guest', guestId: id },
      );
    } else if (kind === 'guest reply' && thread)
      addReply(service, review, thread.id, { author: 'Odile', text: words }, { origin: 'guest', guestId: id });
    else if (kind === 'undo') {
      // The comment may be back already, having come again from the link under its old id. Then it
      // isn't added a second time.
      const last = this.deleted.pop();
      const where = scene.items.find((each) => each.id === last?.on);
      if (last && where && !commentsOf(where).some((each) => each.id === last.comment.id))
        setComments(where, [...commentsOf(where), last.comment]);
    } else if (!comment) return;
    else if (kind === 'reply')
      changeComment(video, comment.id, { replies: [...comment.replies!, newReply('Mara', words, id, this.ids)] });
    else if (kind === 'undo reply') {
      // Without a reply by Mara `own` is undefined, the filter keeps everything and nothing is
      // remembered for a redo.
      const own = comment.replies!.findLast(({ author }) => author === 'Mara');
      changeComment(video, comment.id, { replies: comment.replies!.filter((reply) => reply !== own) });
      if (own) this.undone.set(own.id, { on: video.id, comment: comment.id, reply: own });
    } else if (kind === 'redo reply') {
      // A map keeps the order of insertion, so the reply that was undone first comes back first.
      // If there is none, the default leads to no item, and the step does nothing.
      const [{ on, comment: id, reply } = { on: '', comment: '', reply: undefined }] = this.undone.values();
      const where = scene.items.find((each) => each.id === on);
      const again = where && commentsOf(where).find((each) => each.id === id);
      if (!again || !reply) return;
      // Forgotten only once its comment has been found, so a reply whose comment is deleted at the
      // moment can still be redone after an undo.
      this.undone.delete(reply.id);
      if (!again.replies!.some((each) => each.id === reply.id))
        changeComment(where, id, { replies: [...again.replies!, reply] });
    } else if (kind === 'resolve') changeComment(video, comment.id, { resolved: !comment.resolved });
    else if (kind === 'hide') changeComment(video, comment.id, { shared: comment.shared === false });
    else if (kind === 'delete') {
      this.deleted.push({ on: video.id, comment });
      setComments(
        video,
        comments.filter((each) => each !== comment),
      );
    }
  }
}

const kinds = [
  'comment',
  'draw',
  'erase',
  'guest comment',
  'guest reply',
  'undo',
  'reply',
  'undo reply',
  'redo reply',
  'resolve',
  'hide',
  'delete',
];
/**
 * Acts outnumber rounds and restarts by five to three. The first number is 0 to 2 and the second 0
 * to 5; rounds and restarts ignore theirs, so these are fixed at 0.
 */
const step = fc.oneof(
  { weight: 5, arbitrary: fc.tuple(fc.constantFrom(...kinds), fc.nat(2), fc.nat(5)) },
  {
    weight: 3,
    arbitrary: fc.tuple(
      fc.constantFrom('done', 'refused', 'request lost', 'answer lost', 'restart', 'live board'),
      fc.nat(0),
      fc.nat(0),
    ),
  },
);

/** Rare ones, which once went wrong: a random list hardly ever has them. */
const stories: Record<string, string> = {
  "a guest's drawing whose comment was deleted on a board that then lost what tied it to the link":
    'guest comment 0 1, done, delete, answer lost, live board',
  'a deleted comment that came again from the link, before an undo brought it back':
    'comment, done, delete, live board, done, undo',
  'an erased drawing of which a guest spoke before the link had heard of it': 'draw, done, erase, refused, guest reply',
  'one of two drawings that are alike': 'guest comment 1 3, guest comment 1 3, done, erase, live board',
};
const examples = Object.values(stories).map((story): [[string, number, number][]] => [
  story.split(', ').map((act) => {
    // Splits 'guest comment 1 3' into the kind 'guest comment' and the numbers 1 and 3. A step
    // without numbers, such as 'done', gets 0 for both.
    const [, kind = '', at, which] = /^(\D+?)(?: (\d) (\d))?$/.exec(act)!;
    return [kind, Number(at ?? 0), Number(which ?? 0)];
  }),
]);

test('board and link agree after any order of events, with lost answers and after restarts', () => {
  fc.assert(
    fc.property(fc.array(step, { maxLength: 40 }), (steps) => {
      const both = new Both();
      for (const [kind, at, which] of steps) {
        // The parsed board is a new object, so what `noteOpened` remembered for the old one
        // doesn't hold for it either.
        if (kind === 'restart') both.scene = JSON.parse(JSON.stringify(both.scene));
        // Such a board doesn't keep what ties it to the link.
        else if (kind === 'live board') {
          both.scene = { ...both.scene, reviewThreads: undefined };
          // Has to come after the board is replaced, because what it notes is kept by the scene
          // object itself.
          noteOpened(both.scene);
        } else if (kinds.includes(kind)) both.act(kind, at, which);
        else both.sync(kind as 'done');
      }
      let rounds = 0;
      // Up to five rounds may still have something to send; a sixth fails the test, which catches
      // a board and a link that keep correcting each other. The last round, with nothing to send,
      // still brings the news in.
      while (both.sync() > 0) expect(rounds++).toBeLessThan(5);

      const { scene, review, remote } = both;
      validateScene(JSON.parse(JSON.stringify(scene)));
      const open = remote.filter(({ deleted, shared }) => !deleted && shared);
      // Threads by this author have no comment to compare, but their strokes are counted further
      // down.
      const written = open.filter(({ author }) => author !== 'Board annotation');
      // Makes one comparable line, such as 'words own3 / false / words own5'. Replies are sorted,
      // so their order may differ between the sides.
      const line = (text: string, resolved: boolean, replies: readonly { text: string }[]) =>
        [text, resolved, ...replies.map((reply) => reply.text).sort()].join(' / ');
      const there = written
        .filter(({ source_id }) => source_id !== 'plan')
        .map(({ text, resolved, replies }) => line(text, resolved, replies));
      const here = scene.items
        .flatMap(commentsOf)
        .filter(({ shared }) => shared !== false)
        .map(({ text, resolved, replies }) => line(text, resolved, replies!));
      expect(here.sort()).toEqual(there.sort());
      const notes = scene.items.flatMap(({ type, text }) => (type === 'note' ? text : []));
      // What was said on the plan is only looked for somewhere in the notes, whichever note holds
      // it.
      for (const { source_id, text, replies } of written)
        if (source_id === 'plan')
          for (const words of [text, ...replies.map((reply) => reply.text)]) expect(notes.join('\n')).toContain(words);
      expect(scene.annotations).toHaveLength(
        open.reduce((sum, { strokes }) => sum + JSON.parse(strokes).length, 0) + hiddenDrawings(both),
      );
      // What the board remembers says as much as the link itself, but for what was deleted before it was ever seen.
      const versions = remote.flatMap(({ deleted, version }) => (deleted ? [] : version));
      // The board may remember more than the threads that are left: if these reach version 5 and
      // it saw a deletion at 7, it knows 7.
      expect(lastKnown(scene, review).version).toBeGreaterThanOrEqual(Math.max(0, ...versions));
    }),
    { numRuns: 400, examples },
  );
});

test('a reply that is undone goes from the link as well, and comes back with a redo', () => {
  const both = new Both();
  const texts = () => both.remote.flatMap(({ replies }) => replies.map(({ author }) => author));
  const act = (kind: string): void => {
    // Syncs until nothing is left to send, so each act has fully arrived before the next.
    both.act(kind, 0, 0);
    while (both.sync());
  };
  for (const kind of ['comment', 'reply', 'guest reply']) act(kind);
  expect(texts()).toEqual(['Mara', 'Odile']);
  act('undo reply');
  expect(texts()).toEqual(['Odile']);
  expect(commentsOf(both.on(0))[0]!.replies!.map(({ author }) => author)).toEqual(['Odile']);
  act('redo reply');
  // The redone reply now stands after the guest's, not in its former place.
  expect(texts()).toEqual(['Odile', 'Mara']);
});

test('a copy of the board takes in what guests say, and takes nothing from the link', () => {
  const both = new Both();
  const act = (kind: string): void => {
    both.act(kind, 0, 0);
    while (both.sync());
  };
  for (const kind of ['comment', 'reply', 'draw']) act(kind);
  const before = JSON.stringify(both.remote);
  // Taken as a deep copy, because the acts below change items and annotations in place and the
  // spread would share them.
  const first = JSON.parse(JSON.stringify(both.scene)) as Scene;
  both.scene = { ...both.scene, copiedReviews: [both.review] };
  // The order matters: the reply and the hiding need the comment, so it is deleted after them.
  for (const kind of ['undo reply', 'hide', 'delete', 'erase']) act(kind);
  expect(JSON.stringify(both.remote)).toBe(before);
  expect([both.scene.items.flatMap(commentsOf), both.scene.annotations]).toEqual([[], []]);
  act('guest comment');
  expect(both.scene.items.flatMap(commentsOf)).toHaveLength(1);
  both.scene = first;
  both.sync();
  // Its own comment, which the copy's deletion didn't touch, and the guest's, which came in with a
  // single round.
  expect(both.scene.items.flatMap(commentsOf)).toHaveLength(2);
});

/** Of comments that were made internal: guests don't see them any more, the board does. */
const hiddenDrawings = ({ scene, remote }: Both): number =>
  remote
    .filter(({ deleted, shared }) => !deleted && !shared)
    .reduce(
      (sum, { id }) => sum + scene.annotations.filter((each) => each.id.startsWith(`review-drawing-${id}-`)).length,
      0,
    );
