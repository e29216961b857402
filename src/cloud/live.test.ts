// Members who edit one board at once, over a network that delays, loses and repeats what it carries.

import assert from 'node:assert/strict';
import fc from 'fast-check';
import { expect, test } from 'vitest';
import { makeEdits, randomEdits, randomScene } from '../../tests/random-scene.ts';
import { board, drawing, item } from '../../tests/small-scene.ts';
import { accepted } from '../model/accepted.ts';
import { type Change, forOthers, reversal, type Shared, shared } from '../model/changes.ts';
import { moveLayer, normalizeLayers } from '../model/layers.ts';
import { changeRow, checklistName, checklistText } from '../model/rows.ts';
import { type ChecklistRow, collections, type Item, type ReviewComment, type Scene } from '../model/scene.ts';
import { validateScene } from '../model/scene-validation.ts';
import { formatRange, shiftRuns } from '../text/runs.ts';
import { heard, type Live, merged, type News, opened, unsent, withMedia } from './live.ts';

/**
 * What passes through here arrives as it would over the network: as plain data that shares no
 * object with the sender, and without fields that are undefined.
 */
const copy = <T>(value: T): T => JSON.parse(JSON.stringify(value));

/**
 * Plays the online service in memory. Each list that it accepts raises the revision by one and
 * leaves its effect in `#lists`, from which `answer` puts together what a page has missed.
 */
class Service {
  board: Shared;
  /** On a hosted board, everybody carries out the lists of the others as they were sent. */
  followed: Shared;
  /**
   * Begins at 1 with no list done, so the list at place n leads from revision n + 1 to n + 2. That
   * is why `answer` cuts at `since - 1`: since 1 gives all lists, and since the current revision
   * gives none.
   */
  revision = 1;
  readonly done: string[] = [];
  readonly #lists: (readonly Change[])[] = [];

  constructor(scene: Scene) {
    this.board = shared(normalizeLayers(copy(scene)));
    this.followed = shared(copy({ ...this.board }));
  }

  take({ id, changes }: { id: string; changes: readonly Change[] }): void {
    // A member repeats a list whose answer was lost. Its id shows that it has been carried out,
    // and doing it again could undo what others did in between.
    if (this.done.includes(id)) return;
    const { board, changes: effect } = accepted(this.board, copy(changes));
    this.board = board;
    // Gets the list as it was sent, while `#lists` keeps the effect that it had. `settled` demands
    // that both ways lead to the same board.
    this.followed = accepted(this.followed, copy(changes)).board;
    this.done.push(id);
    this.#lists.push(effect);
    this.revision++;
  }

  /**
   * Without `since` the answer is the whole board, for a page that has missed something; otherwise
   * it is the effects of all later lists, one after the other.
   */
  answer(since?: number): News {
    const { revision } = this;
    if (since === undefined) return copy({ revision, scene: { ...this.board } });
    return copy({ revision, since, changes: this.#lists.slice(since - 1).flat() });
  }
}

/** A page and the core behind it, which sends one list after the other until each is acknowledged. */
class Member {
  readonly name: string;
  readonly #service: Service;
  /**
   * What the page knows of the service, with its own lists that are still pending.
   */
  live: Live;
  /**
   * The board as this member sees it. It goes ahead of the service with his edits, and takes in
   * those of others only in `merge`.
   */
  now: Shared;
  /**
   * Ids of the lists whose answer has come through. They go along with all later news.
   */
  readonly #acked: string[] = [];
  /**
   * Answers on their way. They wait here until `hear` picks one, so they can be overtaken by newer
   * ones.
   */
  readonly #arriving: News[] = [];
  /**
   * Steps to undo, the latest last; each is the list of changes that leads back.
   */
  #past: Change[][] = [];
  #future: Change[][] = [];
  #count = 0;

  constructor(name: string, service: Service) {
    this.name = name;
    this.#service = service;
    this.live = opened(copy({ ...service.board }), service.revision);
    this.now = this.live.board;
  }

  /**
   * `change` may write into the copy as it likes. It also gets a beginning for new ids, such as
   * "a0-", which differs between members and between edits, so that things made at the same moment
   * don't collide.
   */
  edit(change: (scene: Scene, by: string) => void): void {
    const scene = copy({ ...this.now }) as unknown as Scene;
    change(scene, `${this.name}${this.#count}-`);
    const next = shared(normalizeLayers(scene), this.now);
    const step = reversal(this.now, next);
    // An edit that changes nothing is no step: it sends nothing and keeps what could be redone.
    if (!step.length) return;
    this.#past.push(step);
    this.#future = [];
    this.#tell(next);
  }

  /**
   * Takes a step from one pile and puts its opposite on the other, so undo and redo are the same
   * work in two directions.
   */
  travel(direction: 'undo' | 'redo'): void {
    const [from, to] = direction === 'undo' ? [this.#past, this.#future] : [this.#future, this.#past];
    const step = from.pop();
    if (!step) return;
    const next = accepted(this.now, step).board;
    // The way back comes from what the step really did to the present board, which may be less
    // than it holds, because others have worked there since. If it did nothing, there is nothing
    // to travel back to.
    const back = reversal(this.now, next);
    if (back.length) to.push(back);
    this.#tell(next, true);
  }

  /**
   * Each call uses up a number, so every list of a member has an id of its own: "a0", "a1" and so
   * on. `merge` counts on from the same number.
   */
  #tell(next: Shared, isUndo?: boolean): void {
    this.now = next;
    this.live = unsent(this.live, next, `${this.name}${this.#count++}`, isUndo);
  }

  /** The first list that isn't acknowledged goes to the service, or is lost on the way, or its answer is. */
  send(lost?: 'request' | 'answer'): void {
    // The same list goes out again until its answer has arrived. If the request is lost, the
    // service knows nothing of it; if the answer is lost, the service has done the list and will
    // pass over the repetition. Only after a full round does the member note the id and get news,
    // which he also does when nothing was pending.
    const first = this.live.pending.find(({ id }) => !this.#acked.includes(id));
    if (lost === 'request') return;
    if (first) this.#service.take(first);
    if (lost === 'answer') return;
    if (first) this.#acked.push(first.id);
    this.ask(false);
  }

  ask(whole: boolean): void {
    // The answer is made now but heard later, so it may be out of date by then. The ids are copied
    // too, because `#acked` goes on growing.
    this.#arriving.push({ ...this.#service.answer(whole ? undefined : this.live.revision), ackIds: [...this.#acked] });
  }

  /** Of what is on its way any can arrive first, and again later. */
  hear(which = 0, again = false): void {
    // Brings the number into the range of what waits: 3 with two answers waiting picks the second.
    // With none waiting, the 1 avoids a remainder by zero, and nothing is found at place 0.
    const at = which % (this.#arriving.length || 1);
    const news = this.#arriving[at];
    if (!news) return;
    // News that stay in the list can arrive once more.
    if (!again) this.#arriving.splice(at, 1);
    // No result means that the news don't follow on what is known. The member then keeps his state
    // and asks for the whole board.
    const next = heard(this.live, news);
    if (next) this.live = next;
    else this.ask(true);
  }

  /**
   * Brings what was heard into the board that the member sees. Each board on the way has to be
   * valid, not only the last one.
   */
  merge(): void {
    const { live, board } = merged(this.live, this.now);
    assert.doesNotThrow(() => validateScene(copy(board)));
    this.live = live;
    this.now = board;
    // Compares again after merging, so that whatever the merged board has beyond what the service
    // knows or was told becomes a list as well.
    this.live = unsent(this.live, this.now, `${this.name}${this.#count++}`);
  }

  /**
   * Runs at least once, because a member with nothing to send still has to hear the others. It
   * goes on while lists are pending, since merging can add a new one.
   */
  settle(): void {
    do {
      this.send();
      while (this.#arriving.length) this.hear();
      this.merge();
    } while (this.live.pending.length);
  }
}

const plain = (scene: Shared): unknown => copy({ ...scene });

/** Comes to rest, and answers the board that all have then. */
function settled(service: Service, members: readonly Member[]): Shared {
  // One round isn't enough: whoever settles first can't know yet what the later ones send. The
  // second round brings him that, and the third passes on what merging has added in the second.
  for (let round = 0; round < 3; round++) for (const member of members) member.settle();
  for (const member of members) assert.deepEqual(plain(member.now), plain(service.board), member.name);
  // Whoever carries out the lists as they were sent must get to the same board as whoever hears
  // only their effects.
  assert.deepEqual(plain(service.followed), plain(service.board));
  assert.equal(new Set(service.done).size, service.done.length);
  return service.board;
}

/**
 * What is named twice comes up more often, so that boards do meet and half of the sending
 * succeeds. `flag` has two meanings: for "ask" it demands the whole board, for "merge" it lets the
 * same news arrive again.
 */
const steps = fc.array(
  fc.record({
    who: fc.nat(2),
    what: fc.oneof(
      fc.record({ edits: randomEdits }),
      fc.constantFrom('undo', 'redo', 'send', 'send', 'ask', 'merge', 'merge'),
    ),
    lost: fc.constantFrom(undefined, undefined, 'request', 'answer'),
    which: fc.nat(3),
    flag: fc.boolean(),
  }),
  { maxLength: 40 },
);

// Three members do up to 40 random steps each run, and the network comes to rest only at the end.
// Whatever happened before, `settled` must find all boards equal to that of the service.
test('members who edit at once always end with the same valid board, whatever gets lost or arrives twice', () => {
  fc.assert(
    fc.property(randomScene, steps, (scene, list) => {
      const service = new Service(scene);
      const members = ['a', 'b', 'c'].map((name) => new Member(name, service));
      for (const { who, what, lost, which, flag } of list) {
        const member = members[who]!;
        if (typeof what === 'object') member.edit((board, by) => makeEdits(board, what.edits, by));
        else if (what === 'undo' || what === 'redo') member.travel(what);
        else if (what === 'send') member.send(lost);
        else if (what === 'ask') member.ask(flag);
        else {
          member.hear(which, flag);
          member.merge();
        }
      }
      const end = settled(service, members);
      validateScene(copy(end));
      const items = new Set(end.items.map(({ id }) => id));
      // Somebody may delete a picture while another draws on it, so the drawing must not be left
      // over.
      for (const { parent } of end.annotations)
        assert.ok(!parent || items.has(parent), 'a drawing without its picture');
      // Things that are brought back or sent twice must not stand in a list twice.
      for (const collection of collections)
        assert.equal(new Set(end[collection].map(({ id }) => id)).size, end[collection].length);
    }),
    { numRuns: 1000 },
  );
});

const comment = (id: string): ReviewComment => ({
  ...{ id, author: 'Ann', text: id },
  start: 0,
  created: 0,
  resolved: false,
});
/**
 * The text is the id, so each row brings a word that occurs nowhere else and can be counted.
 */
const row = (id: string): ChecklistRow => ({ id, text: id, checked: false });
/**
 * One item for each kind of field that can be merged: comments, rows, code, text and colours. No
 * word occurs twice within one of the texts that `texts` reads, as the tests take each repeated
 * word for a mistake.
 */
const film = board({
  items: [
    item('film', { type: 'video', videoComments: [comment('first')] }),
    item('list', { type: 'note', text: '☐ milk', name: 'milk', checklist: { version: 1, items: [row('milk')] } }),
    item('clock', { type: 'note', text: 'Widget: clock', widget: { version: 1, html: '<p>', css: 'p {', js: '' } }),
    item('plan', { type: 'note', text: 'Oak?' }),
    item('hues', { type: 'note', text: '', palette: { version: 1, colors: ['#000000', '#000000'] } }),
  ],
});
const at = ({ items }: Pick<Shared, 'items'>, id: string): Item => items.find((one) => one.id === id)!;
const ids = (list: readonly { readonly id: string }[] = []): string[] => list.map(({ id }) => id);

/** Puts a word of its own behind one of those that are there. */
const withWord = (text: string, word: string, place: number): string =>
  text
    .split(' ')
    .toSpliced(place + 1, 0, word)
    .join(' ');

/** Each writes in a field of his own, and everybody in the same lists and texts. */
const work: Record<string, (scene: Scene, id: string, value: number) => void> = {
  // Member a writes x alone and b writes y alone, so neither may lose his value to the other.
  place(scene, id, value) {
    at(scene, 'film')[id.startsWith('a') ? 'x' : 'y'] = value;
  },
  color(scene, id, value) {
    const hues = at(scene, 'hues');
    // Both replace the whole palette but change only their own colour in it. `value` is at most 3,
    // so one digit completes the six of the colour.
    const colors = hues.palette!.colors.with(id.startsWith('a') ? 0 : 1, `#00000${value}`);
    hues.palette = { version: 1, colors };
  },
  comment(scene, id, value) {
    const film = at(scene, 'film');
    // A place beyond the end adds the comment at the end, so 3 also works in a list of one.
    film.videoComments = film.videoComments!.toSpliced(value, 0, comment(id));
  },
  // Answers the comment that is there from the start. No edit or undo here removes that one.
  reply(scene, id) {
    const film = at(scene, 'film');
    const reply = { ...comment(id) };
    film.videoComments = film.videoComments!.map((one) =>
      one.id === 'first' ? { ...one, replies: [...(one.replies ?? []), reply] } : one,
    );
  },
  row(scene, id, value) {
    const list = at(scene, 'list');
    list.checklist = { version: 1, items: list.checklist!.items.toSpliced(value, 0, row(id)) };
    // Text and name of a checklist follow from its rows, so they change in the same edit.
    Object.assign(list, { text: checklistText(list), name: checklistName(list.checklist) });
  },
  rowText(scene, id, value) {
    const list = at(scene, 'list');
    const items = list.checklist!.items.map((one) =>
      one.id === 'milk' ? { ...one, text: withWord(one.text, id, value) } : one,
    );
    list.checklist = { version: 1, items };
    Object.assign(list, { text: checklistText(list), name: checklistName(list.checklist) });
  },
  code(scene, id, value) {
    const clock = at(scene, 'clock');
    // An odd value writes into the markup, an even one into the styles: 3 goes to `html`, 2 to
    // `css`.
    const part = value % 2 ? 'html' : 'css';
    clock.widget = { ...clock.widget!, [part]: withWord(clock.widget![part], id, value) };
  },
  note(scene, id, value) {
    const plan = at(scene, 'plan');
    // A place past the last word means the end: "Oak?" with place 3 becomes "Oak? a4" for the
    // fifth step, if a takes it.
    plan.text = withWord(plan.text!, id, value);
  },
};

/**
 * The order counts: the test about typing picks from here by number, 3 for the note, 0 for the row
 * and 1 for the markup.
 */
const texts: ((scene: Shared) => string)[] = [
  (scene) => at(scene, 'list').checklist!.items.find(({ id }) => id === 'milk')!.text,
  (scene) => at(scene, 'clock').widget!.html,
  (scene) => at(scene, 'clock').widget!.css,
  (scene) => at(scene, 'plan').text!,
];
/**
 * An empty text has no match at all, and so no words.
 */
const wordsIn = (text: string): readonly string[] => text.match(/\S+/g) ?? [];

// Every edit, undo and redo is done twice: by the member on the common board, and by a double who
// has a board to himself. What the doubles have in the end, taken together, is what the common
// board must hold.
test('each works as if alone: places, comments, replies, rows and words of all are there, once, and undo takes only its own', () => {
  const step = fc.record({
    who: fc.nat(1),
    what: fc.constantFrom(...Object.keys(work), 'undo', 'redo', 'send', 'ask', 'merge', 'merge'),
    value: fc.nat(3),
    lost: fc.constantFrom(undefined, 'request' as const, 'answer' as const),
  });
  fc.assert(
    fc.property(fc.array(step, { maxLength: 30 }), (list) => {
      const service = new Service(film);
      const members = ['a', 'b'].map((name) => new Member(name, service));
      // The doubles have the same names, so an edit makes the same ids on both sides. They never
      // send or merge.
      const alone = ['a', 'b'].map((name) => new Member(name, new Service(film)));
      for (const [nth, { who, what, value, lost }] of list.entries()) {
        const member = members[who]!;
        if (what === 'send') member.send(lost);
        else if (what === 'ask') member.ask(false);
        else if (what === 'merge') {
          member.hear(value);
          member.merge();
          // Not even until the service has been heard.
          for (const read of texts) expect(wordsIn(read(member.now))).toEqual([...new Set(wordsIn(read(member.now)))]);
        } else
          for (const one of [member, alone[who]!]) {
            // An undo of the member must do to his own work just what it does for the double,
            // whatever the other has done in between.
            if (what === 'undo' || what === 'redo') one.travel(what);
            else one.edit((scene) => work[what]!(scene, `${one.name}${nth}`, value));
          }
      }
      const end = settled(service, members);
      const [a, b] = alone.map(({ now }) => now) as [Shared, Shared];
      // Takes x from the one who alone writes it, and y from the other.
      expect([at(end, 'film').x, at(end, 'film').y]).toEqual([at(a, 'film').x, at(b, 'film').y]);
      const [colors, ofA, ofB] = [end, a, b].map((scene) => at(scene, 'hues').palette!.colors);
      expect(colors).toEqual([ofA![0], ofB![1]]);
      const lists: ((scene: Shared) => readonly { readonly id: string }[] | undefined)[] = [
        (scene) => at(scene, 'film').videoComments,
        (scene) => at(scene, 'film').videoComments!.find(({ id }) => id === 'first')!.replies,
        (scene) => at(scene, 'list').checklist!.items,
      ];
      // Sorted, because the order may differ from that of a double. The ids of the common board
      // aren't reduced to a set, so one that is there twice fails.
      for (const read of lists)
        expect(ids(read(end)).toSorted()).toEqual([...new Set([...ids(read(a)), ...ids(read(b))])].toSorted());
      for (const read of texts) {
        const [all, ofA, ofB] = [end, a, b].map((scene) => wordsIn(read(scene)));
        expect(all!.toSorted()).toEqual([...new Set([...ofA!, ...ofB!])].toSorted());
      }
      // The rows were merged from two sides, so the text that follows from them must fit the
      // merged rows and not those of one member.
      expect(at(end, 'list').text).toBe(checklistText(at(end, 'list')));
    }),
    { numRuns: 1000 },
  );
});

// Both write at the end of the same text and send in between, sometimes in the middle of a word.
// The letters of the two must not get mixed.
test('two who write at the same place, a few letters at a time, keep their sentences whole: in notes, rows and code', () => {
  const said = ['The legs look good.', 'The legs are thin.', 'Then take oak.', 'I think so.'];
  const places: ((scene: Scene, write: (text: string) => string) => void)[] = [
    (scene, write) => void (at(scene, 'plan').text = write(at(scene, 'plan').text!)),
    (scene, write) => {
      const list = at(scene, 'list');
      list.checklist = changeRow(list.checklist!, 0, { text: write(list.checklist!.items[0]!.text) });
      Object.assign(list, { text: checklistText(list), name: checklistName(list.checklist) });
    },
    (scene, write) => {
      const clock = at(scene, 'clock');
      clock.widget = { ...clock.widget!, html: write(clock.widget!.html) };
    },
  ];
  // In the order of `places`, so that the same number writes and reads the same text.
  const read = [texts[3]!, texts[0]!, texts[1]!];
  fc.assert(
    fc.property(
      fc.nat(2),
      fc.shuffledSubarray(said, { minLength: 2, maxLength: 2 }),
      fc.array(fc.record({ who: fc.nat(1), letters: fc.integer({ min: 1, max: 9 }), isSent: fc.boolean() }), {
        maxLength: 20,
      }),
      (place, sentences, turns) => {
        const service = new Service(film);
        const members = ['a', 'b'].map((name) => new Member(name, service));
        const typed = ['', ''];
        // Two last turns with more letters than any sentence has, so that both are complete and
        // sent whatever the random turns did.
        for (const { who, letters, isSent } of [
          ...turns,
          ...[0, 1].map((who) => ({ who, letters: 99, isSent: true })),
        ]) {
          const member = members[who]!;
          // A blank and the beginning of the sentence: after nothing, 4 letters give " The", and 5
          // more give " The legs".
          const next = ` ${sentences[who]}`.slice(0, typed[who]!.length + letters);
          // Cuts off what this member has typed so far and puts the longer beginning there. This
          // only works because nothing is merged during the turns, so his own letters are still
          // the last in his text.
          member.edit((scene) =>
            places[place]!(scene, (text) => text.slice(0, text.length - typed[who]!.length) + next),
          );
          typed[who] = next;
          // What others do waits while somebody types.
          if (!isSent) continue;
          member.send();
          // Hears without merging: the news wait in `live` until the members settle.
          member.hear();
        }
        const text = read[place]!(settled(service, members));
        for (const sentence of sentences) expect(text).toContain(sentence);
        // "Oak?" and the two longest sentences with their blanks make 4 + 20 + 19 = 43 letters. If
        // one of these two stood there twice, there would be at least 62.
        expect(text.length).toBeLessThan(60);
      },
    ),
    { numRuns: 1000 },
  );
});

test('styles of two who work on a text at the same moment stay with their words, and so do those that are taken back', () => {
  // Looks for the word in the text as this member has it, since its place depends on what stands
  // before it.
  const style = (key: 'bold' | 'italic', word: string) => (scene: Scene) => {
    const plan = at(scene, 'plan');
    const start = plan.text!.indexOf(word);
    plan.textRuns = [...formatRange(plan.textRuns, start, start + word.length, key, true)];
  };
  // Puts nine letters in front, so all styles behind them have to move along.
  const write = (scene: Scene) => {
    const plan = at(scene, 'plan');
    const text = `Or this: ${plan.text}`;
    Object.assign(plan, { text, textRuns: [...shiftRuns(plan.textRuns, plan.text!, text)] });
  };
  // Reads the words under the styles instead of their places, so that a style that has slipped by
  // a letter shows.
  const styled = (scene: Shared) => {
    const { text, textRuns = [] } = at(scene, 'plan');
    return textRuns.map(({ key, start, end }) => `${key} ${text!.slice(start, end)}`).toSorted();
  };
  for (const isFirst of [true, false]) {
    const service = new Service(board({ items: [item('plan', { type: 'note', text: 'Oak and ash' })] }));
    const [ann, bob] = ['ann', 'bob'].map((name) => new Member(name, service)) as [Member, Member];
    // Ann marks 8 to 11 in "Oak and ash". Behind Bob's nine letters the word is at 17 to 20, and
    // the style has to arrive there, whoever is heard first.
    ann.edit(style('bold', 'ash'));
    bob.edit(write);
    bob.edit(style('italic', 'Oak'));
    const order = isFirst ? [ann, bob] : [bob, ann];
    expect(styled(settled(service, order))).toEqual(['bold ash', 'italic Oak']);
    // The step was made when the word was still at 8. It must find the style at its new place, and
    // leave Bob's alone.
    ann.travel('undo');
    expect(styled(settled(service, order))).toEqual(['italic Oak']);
  }
});

test('whoever gives up what he has begun to write takes nothing from what others have added to it', () => {
  const service = new Service(board({ annotations: [drawing('t', { type: 'text', text: 'Oak?' })] }));
  const [ann, bob] = ['ann', 'bob'].map((name) => new Member(name, service)) as [Member, Member];
  const write = (change: (text: string) => string) => (scene: Scene) => {
    scene.annotations[0]!.text = change(scene.annotations[0]!.text!);
  };
  ann.edit(write((text) => `${text} Ash`));
  // The service has her word now, and Bob continues behind it: "Oak? Ash or elm."
  ann.send();
  bob.settle();
  bob.ask(false);
  bob.settle();
  bob.edit(write((text) => `${text} or elm.`));
  bob.settle();
  // Her page hasn't heard of Bob's words and still shows "Oak? Ash". So her change means only that
  // " Ash" goes, and not that the text becomes "Oak?" for everybody.
  ann.edit(write(() => 'Oak?'));
  expect(settled(service, [ann, bob]).annotations[0]!.text).toBe('Oak? or elm.');
});

// Ann deletes only the drawing, Bob the picture with it. Her undo would bring back a drawing whose
// `parent` no longer exists, so it has to come to nothing.
test('an undo never brings back a drawing whose picture is gone', () => {
  const service = new Service(board({ items: [item('cat')], annotations: [drawing('whiskers', { parent: 'cat' })] }));
  const [ann, bob] = ['ann', 'bob'].map((name) => new Member(name, service)) as [Member, Member];
  ann.edit((scene) => (scene.annotations = []));
  bob.edit((scene) => Object.assign(scene, { items: [], annotations: [] }));
  settled(service, [ann, bob]);
  ann.travel('undo');
  expect(settled(service, [ann, bob])).toMatchObject({ items: [], annotations: [] });
});

test('an undo takes back nothing that somebody else has changed, heard of or not', () => {
  const service = new Service(board({ items: [item('cat')] }));
  const [ann, bob] = ['ann', 'bob'].map((name) => new Member(name, service)) as [Member, Member];
  ann.edit((scene) => Object.assign(at(scene, 'cat'), { x: 5, y: 5 }));
  settled(service, [ann, bob]);
  bob.edit((scene) => (at(scene, 'cat').x = 9));
  bob.send();
  // Ann's page still has x at 5 and would set both back to 0. At the service x is 9 by now, which
  // isn't what she wrote, so only y goes back.
  ann.travel('undo');
  expect(settled(service, [ann, bob]).items).toMatchObject([{ x: 9, y: 0 }]);
});

test('whoever writes keeps his words when somebody deletes the note, whoever is heard first, and it can be deleted again', () => {
  const note = (text: string) => item('plan', { type: 'note', text });
  const texts = ({ items }: Shared) => items.map(({ text }) => text);
  const remove = (scene: Scene) => void (scene.items = []);
  const write = (scene: Scene) => void (at(scene, 'plan').text += ' Ash!');
  // Changes that hold no words: they don't save a note from being deleted.
  const others: ((scene: Scene) => void)[] = [
    (scene) => void (at(scene, 'plan').x = 70),
    (scene) => void (at(scene, 'plan').noteColor = '#b7ee85'),
  ];
  // Bob deletes the note while Ann does `what` to it. `first` is 1 if Bob's list reaches the
  // service before hers.
  const meet = (what: (scene: Scene) => void, first: 0 | 1, isUnsent: boolean) => {
    const service = new Service(board({ items: [note('Oak?')] }));
    const [ann, bob] = ['ann', 'bob'].map((name) => new Member(name, service)) as [Member, Member];
    bob.edit(remove);
    // Ann's note is still open: her page hears of it and hasn't told anybody yet.
    if (isUnsent) {
      settled(service, [bob]);
      ann.ask(false);
      ann.hear();
    }
    // Nothing was merged, so the note is still on Ann's board even if she has heard of the
    // deletion.
    ann.edit(what);
    settled(service, first ? [bob, ann] : [ann, bob]);
    return { service, ann, bob };
  };
  for (const [first, isUnsent] of [
    [0, false],
    [1, false],
    [1, true],
  ] as const) {
    const { service, ann, bob } = meet(write, first, isUnsent);
    expect(texts(service.board)).toEqual(['Oak? Ash!']);
    // Bob has seen Ann's words by now, so this time he means the note with them, and it stays
    // away.
    bob.edit(remove);
    expect(texts(settled(service, [bob, ann]))).toEqual([]);
    for (const other of others) expect(texts(meet(other, first, isUnsent).service.board)).toEqual([]);
  }
});

test('a row in which somebody writes outlives its removal, and nothing else does', () => {
  const rows = (of: (rows: readonly ChecklistRow[]) => ChecklistRow[]) => (scene: Scene) => {
    const list = at(scene, 'list');
    list.checklist = { version: 1, items: of(list.checklist!.items) };
    list.text = checklistText(list);
  };
  const change = (fields: Partial<ChecklistRow>) => rows(([milk, ...more]) => [{ ...milk!, ...fields }, ...more]);
  // New text saves the row, a mere tick doesn't. "oil" is left in both cases, as nobody removes
  // it.
  for (const [what, left] of [
    [change({ text: 'milk, two' }), ['milk, two', 'oil']],
    [change({ checked: true }), ['oil']],
  ] as const)
    for (const isFirst of [true, false]) {
      const service = new Service(film);
      const [ann, bob] = ['ann', 'bob'].map((name) => new Member(name, service)) as [Member, Member];
      ann.edit(rows((all) => [...all, row('oil')]));
      // Both must know both rows before they part, so that what follows is a removal by Bob
      // against a change by Ann.
      settled(service, [ann, bob]);
      ann.edit(what);
      bob.edit(rows((all) => all.slice(1)));
      const end = settled(service, isFirst ? [ann, bob] : [bob, ann]);
      expect(at(end, 'list').checklist!.items.map(({ text }) => text)).toEqual(left);
    }
});

test('comments, replies and drawings bring back a film that somebody deletes at the same moment, and nothing else does', () => {
  const said = { id: 'c', author: 'Ann', text: 'Darker', start: 1, end: 1, created: 5, resolved: false };
  const film = () => at(scene, 'film');
  let scene: Scene;
  // Each act with whether it brings the film back. Something new that was said or drawn does;
  // settling or removing a comment and moving the film don't.
  const acts: readonly [(scene: Scene) => void, boolean][] = [
    [() => (film().videoComments = [...film().videoComments!, { ...said, id: 'd', text: 'Later' }]), true],
    [
      () => (film().videoComments = [{ ...said, replies: [{ id: 'r', author: 'Ann', text: 'Yes', created: 5 }] }]),
      true,
    ],
    [() => scene.annotations.push(drawing('s', { parent: 'film' })), true],
    [() => (film().videoComments = [{ ...said, resolved: true }]), false],
    [() => (film().videoComments = []), false],
    [() => (film().x = 70), false],
  ];
  for (const [act, comesBack] of acts)
    for (const isFirst of [true, false]) {
      const first = drawing('first', { parent: 'film' });
      const service = new Service(
        board({ items: [item('film', { type: 'video', videoComments: [said] })], annotations: [first] }),
      );
      const [ann, bob] = ['ann', 'bob'].map((name) => new Member(name, service)) as [Member, Member];
      bob.edit((of) => void ([of.items, of.annotations] = [[], []]));
      // The acts read `scene` only when they run, so it has to be set to the copy of this edit
      // first.
      ann.edit((of) => void act((scene = of)));
      const { items, annotations } = settled(service, isFirst ? [ann, bob] : [bob, ann]);
      // The new drawing can only be there after the third act, the one that makes it.
      expect([items.length, annotations.some(({ id }) => id === 's')]).toEqual([
        Number(comesBack),
        act === acts[2]![0],
      ]);
      // The film comes back with the comment that it had before, also when the act has only added
      // a drawing.
      if (comesBack) expect(JSON.stringify(items)).toContain('Darker');
    }
});

test('two who raise a picture each at the same moment both have it above all others', () => {
  const service = new Service(board({ items: ['cat', 'dog', 'sea', 'sky'].map((id) => item(id)) }));
  const [ann, bob] = ['ann', 'bob'].map((name) => new Member(name, service)) as [Member, Member];
  // Above whatever is topmost on the board of the one who raises: "sky" for both, as neither knows
  // of the other yet.
  const raise = (id: string) => (scene: Scene) => moveLayer(scene, `layer-${id}`, scene.layers.at(-1)!.id, 'above');
  ann.edit(raise('cat'));
  bob.edit(raise('dog'));
  // Raising a picture must not tell of those that were passed on the way. Otherwise the list of
  // one would also set the order of pictures that the other is just moving.
  expect(JSON.stringify(bob.live.pending)).not.toContain('sea');
  expect(ids(settled(service, [ann, bob]).items)).toEqual(['sea', 'sky', 'cat', 'dog']);
});

test('news that begin after what is known are asked for again', () => {
  const live = opened(film, 4);
  // Revision 4 is known and the news begin at 5, so what led from 4 to 5 would be lost without a
  // word.
  expect(heard(live, { revision: 7, since: 5, changes: [] })).toBeUndefined();
  // An older board than the known one changes nothing: the very same object stays.
  expect(heard(live, { revision: 3, scene: board() })?.board).toBe(live.board);
});

// `has` says which media the others can get already. The change is told in two parts, first
// without the films that have to wait, then with them.
test('what shows a film that the others can’t have yet follows later, and all comes to the same board', () => {
  fc.assert(
    fc.property(randomScene, randomEdits, fc.func(fc.boolean()), (scene, edits, has) => {
      // Every picture and film begins with a medium that the others know, so only those that are
      // set below can be missing.
      for (const item of scene.items) if (item.type !== 'note') item.assetId = 'old';
      const told = shared(normalizeLayers(copy(scene)));
      const next = copy({ ...told }) as unknown as Scene;
      makeEdits(next, edits, 'new-');
      next.items = next.items.map((record, at) => {
        const isNew = record.id.startsWith('new-');
        // Notes that were there stay as they are. Every new record becomes a film, and so does
        // each older picture or film at a place that 3 divides.
        if (!isNew && (record.type === 'note' || at % 3)) return record;
        const { id, groupId, layerId } = record;
        return item(id, { type: 'video', assetId: `medium${at}`, groupId, layerId } as Partial<Item>);
      });
      const now = shared(normalizeLayers(next), told);
      const first = withMedia(told, now, has);
      const before = new Set(told.items.map(({ assetId }) => assetId));
      // A medium in the first part must be one that the others had before or can have now.
      for (const { type, assetId } of first.items)
        expect(type === 'note' || !assetId || before.has(assetId) || has(assetId)).toBe(true);
      // Both parts go through the same list of changes as real news, and each must lead exactly to
      // its board, the second one to all that the member sees.
      const sent = accepted(told, copy(forOthers(told, first))).board;
      expect(sent).toEqual(first);
      expect(accepted(sent, copy(forOthers(first, now))).board).toEqual(now);
    }),
  );
});
