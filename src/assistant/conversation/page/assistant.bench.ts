/*
 * Measures how much work the assistant page has while it opens a long conversation, takes letters,
 * receives replies piece by piece and stands idle. The measurements run one after another on a
 * single page and core, so their order counts: the conversation `long` that the last opening
 * leaves on screen is the one typed in and streamed to afterwards. Events are published straight
 * from the core, and each result goes to `report`. Stopping the page and leaving the process come
 * last.
 */
import { openAssistant } from '../../../../tests/assistant-page.ts';
import { effort, middle, report } from '../../../../tests/measure.ts';
import type { Message, StoredConversation } from '../conversation.ts';

const passage =
  'The **Skerry table lamp** keeps the light low, so the round back throws one soft shadow.\n\n- Oak, `22 mm`\n- Two screws. [Her note](https://a.example) says why.\n\n```\nrail   1   620 × 90 × 22   oak\n```\n\n';

const conversationOf = (title: string, messages: Message[]): StoredConversation => ({
  ...{ id: title, title, boardKey: 'halden', messages, created: 0, updated: Date.now() },
});

/** 500 messages: requests, steps and replies. */
const messages = Array.from({ length: 125 }, (_, at): Message[] => {
  // The four messages of a turn share this id, and 125 turns give `u0` to `u124`. The streamed
  // replies below use `u124` and so belong to the last turn.
  const requestId = `u${at}`;
  const step = { requestId, role: 'tool', status: 'completed', result: '{"items":20}' } as const;
  return [
    { id: requestId, requestId, role: 'user', text: 'Which lamp goes with it in the hall at Harbour House?' },
    { id: `s${at}`, text: 'Looked at the board', ...step },
    { id: `t${at}`, text: 'Added a note', ...step },
    { id: `a${at}`, requestId, role: 'assistant', text: passage },
  ];
}).flat();

const { core, page, stop } = await openAssistant({
  viewport: { width: 960, height: 900 },
  prepare: async (core) =>
    (await core.conversations()).push(conversationOf('short', []), conversationOf('long', messages)),
});
await page.click('#toggleSidebar');

/**
 * Gives back a function, so that `effort` can start the opening itself. The timeout set within a
 * frame callback runs after that frame, so drawing the conversation counts too.
 */
const open = (title: string) => async (): Promise<void> => {
  await page.locator('#sessions > button', { hasText: title }).click();
  await page.evaluate(() => new Promise((done) => requestAnimationFrame(() => setTimeout(done))));
};

const openings: number[] = [];
for (let round = 0; round < 9; round++) {
  // Leaves the long conversation first, so that opening it has to show it anew. This step stands
  // outside what is measured.
  await open('short')();
  openings.push(await effort(page, open('long')));
}
report('work until a conversation of 500 messages shows', middle(openings), 200, ' ms');

/** From a pressed key to the end of the frame that shows the letter, for so long. */
async function typing(until: Promise<unknown>): Promise<number[]> {
  await page.focus('#prompt');
  // Not awaited yet: the promise settles only once `measured` has been dispatched, after the last
  // letter.
  const waits = page.evaluate(async () => {
    const all: number[] = [];
    const hear = ({ timeStamp }: Event): void => {
      // An event's `timeStamp` and `performance.now()` run on the same clock, so their difference
      // is the wait in milliseconds.
      requestAnimationFrame(() => setTimeout(() => all.push(performance.now() - timeStamp)));
    };
    addEventListener('keydown', hear);
    // Where nothing else moves, a letter need not wait for the next frame.
    let frame = 0;
    const go = (): void => void (frame = requestAnimationFrame(go));
    go();
    await new Promise((done) => addEventListener('measured', done, { once: true }));
    cancelAnimationFrame(frame);
    removeEventListener('keydown', hear);
    return all;
  });
  let isOver = false;
  void until.then(() => (isOver = true));
  // With 60 ms after each letter, the 4000 ms of the run without a reply give at most 67 letters.
  while (!isOver) {
    await page.keyboard.press('a');
    await page.waitForTimeout(60);
  }
  await page.evaluate(() => dispatchEvent(new Event('measured')));
  return waits;
}

const alone = middle(await typing(page.waitForTimeout(4000)));

const reply: Message = { id: 'reply', requestId: 'u124', role: 'assistant', text: '' };
core.publish('mara', 'busy', { id: 'long', busy: true });
// The empty reply has to be in the list before the first delta, as each delta names the message it
// adds to.
core.publish('mara', 'session', { session: conversationOf('long', [...messages, reply]) });
await page.waitForSelector('#m-reply', { state: 'attached' });
const text = passage.repeat(600).slice(0, 100_000);
async function say(): Promise<void> {
  for (let at = 0; at < text.length; at += 50) {
    core.publish('mara', 'delta', { id: 'long', messageId: 'reply', at, delta: text.slice(at, at + 50) });
    // A pause follows every fifth piece of 50 characters: 2,000 pieces make 400 pauses of 15 ms,
    // so the reply takes at least 6 seconds.
    if (at % 250 === 0) await page.waitForTimeout(15);
  }
}
let meanwhile: number[] = [];
const spent = await effort(page, async () => {
  // `say()` starts as the argument is evaluated, so the reply is already coming in when the first
  // letter is pressed.
  meanwhile = await typing(say());
});
report('a letter while 100 kB of a reply come in, as many times as without', middle(meanwhile) / alone, 2, '×');
report('work for the whole reply, letters included', spent, 4000, ' ms');

/** The work for a reply that comes in so slowly that each piece could have a frame of its own. */
async function slowReply(id: string, piece: string): Promise<number> {
  const empty: Message = { id, requestId: 'u124', role: 'assistant', text: '' };
  core.publish('mara', 'session', { session: conversationOf('long', [empty]) });
  await page.waitForSelector(`#m-${id}`, { state: 'attached' });
  const slow = piece.repeat(1000).slice(0, 40_000);
  return effort(page, async () => {
    // 40,000 characters in pieces of 40 are 1,000 deltas, each followed by 16 ms, about one frame
    // at 60 Hz.
    for (let at = 0; at < slow.length; at += 40) {
      core.publish('mara', 'delta', { id: 'long', messageId: id, at, delta: slow.slice(at, at + 40) });
      await page.waitForTimeout(16);
    }
  });
}
const sentence = 'The table lamp keeps the light low, so the round back throws one soft shadow. ';
const inParagraphs = await slowReply('paragraphs', `${sentence.repeat(4)}\n\n`);
const inOne = await slowReply('one', sentence);
report('work for a reply of 40 kB without paragraphs / with them', inOne / inParagraphs, 3);

core.publish('mara', 'busy', { id: 'long', busy: false });
// Else its caret blinks.
await page.locator('#prompt').blur();
// Garbage left by the replies would otherwise be collected during the idle measurement and count
// as its work.
await page.requestGC();
await page.waitForTimeout(1500);
const idle = await effort(page, () => page.waitForTimeout(10_000));
report('idle for 10 seconds, with the colours asked for every 2', idle, 100, ' ms');
await stop();
process.exit();
