/*
 * Checks how repeated calls are tied to the job that was carried out, and which pictures are
 * replaced by notes before a model sees the input. Small builders make conversations with their
 * jobs and the matching calls and outputs, linked by call id. Single cases cover replays, repairs
 * and the age of pictures; a property test then compares both clean-up steps with a plain
 * statement of the rule over random histories.
 */
import fc from 'fast-check';
import { expect, test } from 'vitest';
import type { Conversation, Job, ResultPart } from '../conversation/conversation.ts';
import { imagesIn, type ModelInput, readOutput } from '../conversation/model-input.ts';
import { fingerprint } from './fingerprint.ts';
import { archiveSupersededCaptures, deduplicateCaptures, registerReplay, repairAliases } from './receipts.ts';

const image = (data: string): ResultPart => ({ type: 'image', mimeType: 'image/png', data });
const url = (data: string) => ({ type: 'input_image', image_url: `data:image/png;base64,${data}` });
/**
 * By default the marker names one job both as the answered call and as the source, as an output
 * does that came back under another call's id.
 */
const marker = (jobId: string, status = 'completed') => ({
  type: 'input_text',
  text: JSON.stringify({ jobId, status, replayedFrom: jobId }),
});

/** A conversation that holds these jobs, all of them done on board b by request r1 unless they say otherwise. */
function conversation(...jobs: (Partial<Job> & { id: string })[]): Conversation {
  const whole = jobs.map((job): [string, Job] => {
    const standard = { name: 'capture_board', status: 'completed', boardKey: 'b', requestId: 'r1' } as const;
    // The job is spread last, so its own fields win over the standard ones.
    return [job.id, { ...standard, result: { content: [] }, ...job }];
  });
  return { boardKey: 'b', messages: [], jobs: Object.fromEntries(whole) };
}

const output = (id: string, ...parts: object[]) => ({ type: 'function_call_output', call_id: id, output: parts });
const call = (id: string, name: string, args: object) => {
  return { type: 'function_call', call_id: id, name, arguments: JSON.stringify(args) };
};

test('a repetition leads back to the job that was carried out', () => {
  const session = conversation({ id: 'a', result: { content: [image('1')] }, recovered: true });
  const first = registerReplay(session, session.jobs!['a']!, 'b', 'r2');
  // Here the source is itself a replay. The root must remain a, not b, and the marker of b must
  // give way to that of c instead of piling up.
  const second = registerReplay(session, first, 'c', 'r3');
  expect(session.jobs!['c']).toBe(second);
  expect(second).toMatchObject({ id: 'c', requestId: 'r3', replayedFrom: 'a', status: 'completed' });
  const text = JSON.stringify({ jobId: 'c', status: 'completed', replayedFrom: 'a' });
  expect(second.result).toEqual({ content: [image('1'), { type: 'text', text }] });
  // The flag belongs to the record of the source and must not pass to its replays.
  expect(second).not.toHaveProperty('recovered');
});

test('an output is taken for a repetition only if its call and its pictures say so', () => {
  // The signature covers tool and arguments, so a call with another zoom doesn't match.
  const signature = fingerprint('capture_board', { zoom: 1 });
  const job = { id: 'a', signature, result: { content: [image('1'), image('2')] } };
  const right = [call('x', 'capture_board', { zoom: 1 }), output('x', url('1'), url('2'), marker('a'))];
  // Name, whether the output is taken, changes to the job, and the input. The refused cases each
  // spoil one condition of the valid input.
  const cases: [string, boolean, Partial<Job>, ModelInput][] = [
    ['as it was', true, {}, right],
    ['other arguments', false, {}, [call('x', 'capture_board', { zoom: 2 }), right[1]!]],
    ['arguments that are no JSON', false, {}, [{ ...right[0], arguments: '{' }, right[1]!]],
    ['another tool', false, {}, [call('x', 'edit_board', { zoom: 1 }), right[1]!]],
    ['no call', false, {}, [right[1]!]],
    ['pictures in another order', false, {}, [right[0]!, output('x', url('2'), url('1'), marker('a'))]],
    ['another end', false, { status: 'failed' }, right],
    ['no end', false, { status: 'running' }, right],
    ['text after the marker', false, {}, [right[0]!, output('x', marker('a'), { type: 'input_text', text: '1' })]],
  ];
  for (const [name, isTaken, changes, input] of cases) {
    // Each case needs a fresh conversation, because a repair adds a job to it.
    const session = conversation({ ...job, ...changes });
    const repaired = repairAliases(input, session);
    expect(session.jobs!['x']?.recovered, name).toBe(isTaken ? true : undefined);
    // A refused output leaves the very same input object. An accepted one keeps its pictures and
    // gets a new marker text.
    if (!isTaken) expect(repaired, name).toBe(input);
    else expect(repaired[1]).toEqual(output('x', url('1'), url('2'), { ...marker('x'), text: expect.any(String) }));
  }
  // Call x already has a receipt, so its output is left alone although its marker names a.
  const known = conversation(job, { id: 'x' });
  expect(repairAliases(right, known)).toBe(right);
});

test('a repeated picture is as old as the first', () => {
  const result = { content: [image('1')] };
  const replay = { id: 'again', replayedFrom: 'first', result };
  const edit = { id: 'edit', name: 'edit_board', finished: 5 };
  // The output of the first capture is missing here, so there is no position to compare and the
  // finishing times decide.
  const input = [output('edit'), output('again', url('1'))];
  const isArchived = (finished?: number) =>
    archiveSupersededCaptures(input, conversation({ id: 'first', result, finished }, edit, replay)) !== input;
  // The edit finished at 5: a capture from 4 is older and goes, one from 6 stays. An unknown time
  // compares as NaN, which is never smaller, so that picture stays too.
  expect([isArchived(4), isArchived(6), isArchived(undefined)]).toEqual([true, false, false]);
  // Now the first capture stands before the edit, and its position suffices without any finishing
  // time. The replay counts as equally old, so no picture is left.
  const whole = [output('first', url('1')), ...input];
  const seen = archiveSupersededCaptures(whole, conversation({ id: 'first', result }, edit, replay));
  expect(seen.flatMap((item) => imagesIn(readOutput(item)!.parts))).toEqual([]);
});

test('what stays of the pictures is different, and newer than every change of its board', () => {
  // Values given twice are drawn more often. With few boards and pictures, repetitions and edits
  // of the same board come up frequently.
  const step = fc.record({
    name: fc.constantFrom('capture_board', 'capture_board', 'edit_board'),
    boardKey: fc.constantFrom('b', 'c'),
    status: fc.constantFrom('completed' as const, 'completed' as const, 'failed' as const),
    picture: fc.constantFrom('1', '2', '3'),
  });
  fc.assert(
    fc.property(fc.array(step, { maxLength: 12 }), (steps) => {
      const session = conversation(...steps.map(({ picture: _, ...job }, at) => ({ ...job, id: `call${at}` })));
      const input = steps.map(({ name, picture }, at) =>
        name === 'edit_board' ? output(`call${at}`) : output(`call${at}`, url(picture)),
      );
      // Both steps must return new items and leave the input unchanged; this text is the proof.
      const before = JSON.stringify(input);
      const seen = archiveSupersededCaptures(deduplicateCaptures(input, session), session);
      expect(JSON.stringify(input)).toBe(before);
      steps.forEach((step, at) => {
        const later = steps.slice(at + 1).filter(({ boardKey, status }) => {
          return boardKey === step.boardKey && status === 'completed';
        });
        // A capture goes if a later completed step on its board is an edit or shows the same
        // picture. A capture on b followed by an edit of c stays.
        const isOld = later.some(({ name, picture }) => name === 'edit_board' || picture === step.picture);
        const goes = step.name === 'capture_board' && step.status === 'completed' && isOld;
        // The note is JSON inside a text, so its quotes appear escaped once the item is
        // stringified.
        if (goes) expect(JSON.stringify(seen[at])).toContain(`\\"jobId\\":\\"call${at}\\"`);
        else expect(seen[at]).toBe(input[at]);
      });
    }),
  );
});
