/*
 * Checks how a model's input is shortened, first on random mixtures of messages, then on one saved
 * job with a picture. The random test works out for itself which items have to stay, and compares
 * this with what `boundToolResults` returns. Items are matched by identity and position, so an
 * untouched one has to come back as the same object.
 */
import fc from 'fast-check';
import { expect, test } from 'vitest';
import { jsonBytes } from '../../tables/validation/sizes.ts';
import type { Conversation, Job } from '../conversation/conversation.ts';
import { boardSnapshotLine, taskRecordLine } from '../conversation/task-record.ts';
import { boundToolResults } from './bounded-input.ts';

/**
 * Only `done` results have a finished job and may shrink to notes; `lost` ones have none and must
 * stay. At up to 9,000 characters each, a few `done` pieces are enough to pass the trigger of
 * 20,000 bytes.
 */
const piece = fc.oneof(
  fc.record({ kind: fc.constant('said' as const), length: fc.nat(500) }),
  fc.record({ kind: fc.constant('done' as const), length: fc.nat(9000) }),
  fc.record({ kind: fc.constant('lost' as const), length: fc.nat(500) }),
  fc.record({ kind: fc.constantFrom('record' as const, 'snapshot' as const), length: fc.nat(2000) }),
);

test('what is too long loses outdated notes and old results, but nothing else', () => {
  fc.assert(
    fc.property(fc.array(piece, { maxLength: 30 }), (pieces) => {
      const jobs: Record<string, Job> = {};
      const input = pieces.map(({ kind, length }, at) => {
        const text = 'x'.repeat(length);
        if (kind === 'said') return { role: 'user', content: text };
        if (kind === 'record') return { role: 'developer', content: `${taskRecordLine}\n${text}` };
        if (kind === 'snapshot') return { role: 'developer', content: `${boardSnapshotLine}\n${text}` };
        const id = `call${at}`;
        const result = { content: [{ type: 'text' as const, text }] };
        // The call's id carries its position, so each output finds its own job and no other.
        if (kind === 'done')
          jobs[id] = { id, name: 'query_board', status: 'completed', boardKey: 'b', requestId: 'r', result };
        return { type: 'function_call_output', call_id: id, output: text };
      });
      const conversation: Conversation = { boardKey: 'b', messages: [], jobs };
      const seen = boundToolResults(input, conversation, { trigger: 20_000, target: 14_000, keep: 2 });
      // Below the trigger the very same array has to come back, not an equal copy.
      expect(seen === input).toBe(jsonBytes(input) <= 20_000);
      if (seen === input) return;

      const lastOf = (wanted: string) => pieces.findLastIndex(({ kind }) => kind === wanted);
      // Of the records and of the snapshots only the newest stays, wherever it stands.
      const stay = input.filter((_, at) => {
        const { kind } = pieces[at]!;
        return (kind !== 'record' && kind !== 'snapshot') || at === lastOf(kind);
      });
      expect(seen).toHaveLength(stay.length);
      const done = stay.filter((item) => 'call_id' in item && item.call_id! in jobs);
      // Both lists have the same length and order by now, so a different object at an index means
      // that a note took the item's place.
      const noted = stay.filter((item, index) => seen[index] !== item);
      // The newest two stay whatever their size; of the others, all go before the target is missed.
      expect(done.slice(0, -2)).toEqual(expect.arrayContaining(noted));
      // Small results are left out of account, since a note that saves nothing isn't used.
      const more = done.slice(0, -2).filter((item) => !noted.includes(item) && jsonBytes(item) > 1000);
      if (jsonBytes(seen) > 14_000) expect(more).toEqual([]);
    }),
  );
});

test('a saved job that the model looked into shows receipts of its images', () => {
  const image = { type: 'image', mimeType: 'image/png', data: 'AAAA' };
  const output = [{ type: 'input_text', text: JSON.stringify({ result: { content: [image] } }) }];
  const job: Job = { id: 'a', name: 'inspect_job', status: 'completed', boardKey: 'b', requestId: 'r' };
  const input = [{ type: 'function_call_output', call_id: 'a', output }];
  // The bounds are the defaults, far above this input, so the receipt doesn't depend on size. The
  // four base64 characters `AAAA` stand for 3 bytes.
  const [seen] = boundToolResults(input, { boardKey: 'b', messages: [], jobs: { a: job } });
  expect(seen!['output']).toEqual([{ type: 'input_text', text: expect.stringContaining('"imageReceipt":{"bytes":3') }]);
});
