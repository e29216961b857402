/*
 * Checks two translations that stand between the model and the rest: requests and answers between
 * the Responses and the Messages form, and upload arguments into a preview for the user. The first
 * test compares whole results, so a field that is added or lost on the way shows up. The upload
 * tests go through one helper that parses and previews against the same small board, and so they
 * meet the refusals of both steps.
 */
import { expect, test } from 'vitest';
import { anthropicRequest, anthropicResponse } from '../messages-form.ts';
import { parseUploads, previewUploads } from './uploads.ts';

test('a request in the Messages form has one message for each side in turn', () => {
  const request = {
    ...{ model: 'large', instructions: 'Be brief.', max_output_tokens: 4000, store: false },
    tools: [{ type: 'function', name: 'look', description: 'Looks.', parameters: {}, strict: true }],
    tool_choice: { type: 'function', name: 'look' },
    input: [
      { role: 'user', content: [] },
      { type: 'message', role: 'assistant', content: [{ type: 'output_text', text: 'Looking.' }] },
      { type: 'function_call', call_id: 'c1', name: 'look', arguments: '{"at":1}' },
      { type: 'function_call', call_id: 'c2', name: 'look', arguments: '{}' },
      { type: 'function_call_output', call_id: 'c1', output: 'A lamp' },
      { type: 'function_call_output', call_id: 'c2', output: 'A chair' },
      { type: 'reasoning' },
    ],
  };
  // Seven input items become three messages: neighbours of the same side are merged, and the
  // reasoning item, which has no role, is dropped. The empty user content turns into "Continue.",
  // and the arguments turn from JSON text into objects.
  expect(anthropicRequest(request)).toEqual({
    ...{ model: 'large', max_tokens: 4000, system: 'Be brief.' },
    tools: [{ name: 'look', description: 'Looks.', input_schema: {} }],
    tool_choice: { type: 'tool', name: 'look' },
    messages: [
      { role: 'user', content: [{ type: 'text', text: 'Continue.' }] },
      {
        role: 'assistant',
        content: [
          { type: 'text', text: 'Looking.' },
          { type: 'tool_use', id: 'c1', name: 'look', input: { at: 1 } },
          { type: 'tool_use', id: 'c2', name: 'look', input: {} },
        ],
      },
      {
        role: 'user',
        content: [
          { type: 'tool_result', tool_use_id: 'c1', content: 'A lamp' },
          { type: 'tool_result', tool_use_id: 'c2', content: 'A chair' },
        ],
      },
    ],
  });
  // On the way back the input becomes JSON text again, and a text block without a text gives an
  // empty one instead of undefined.
  const content = [{ type: 'tool_use', id: 'c1', name: 'look', input: { at: 1 } }, { type: 'text' }];
  expect(anthropicResponse({ content }).output).toEqual([
    { type: 'function_call', call_id: 'c1', name: 'look', arguments: '{"at":1}' },
    { type: 'message', role: 'assistant', content: [{ type: 'output_text', text: '' }] },
  ]);
});

/**
 * Only `i1` has an original. `i2` has no `assetId` and so must not be offered for upload.
 */
const context = { items: [{ id: 'i1', assetId: 'a1', name: 'Lamp' }, { id: 'i2' }] };
/**
 * The arguments pass through JSON because `parseUploads` takes them as text.
 */
const preview = (...uploads: { assetIds: string[]; folder: string }[]) =>
  previewUploads(parseUploads(JSON.stringify({ summary: '', uploads })), context, (id) =>
    id === 'a1' ? { name: 'Lamp.png' } : undefined,
  );

test('an upload takes originals of the board, each once', () => {
  expect(preview({ assetIds: ['a1'], folder: '' })).toEqual([{ name: 'Lamp.png', folder: '/' }]);
  const twice = { assetIds: ['a1'], folder: '/Lamps' };
  // The repeat lies in two separate uploads, which shows that the check spans the whole proposal
  // and not one list of ids.
  expect(() => preview(twice, twice)).toThrow('only once');
  // With no uploads at all, `parseUploads` already refuses, before any preview is made.
  expect(() => preview()).toThrow('Choose board originals');
  try {
    // This is the id of the item, not of its asset. Should nothing be thrown, `unreachable` throws
    // into the same `catch`, and the test still fails there because that error has no
    // `availableUploads`.
    preview({ assetIds: ['i1'], folder: '' });
    expect.unreachable();
  } catch (error) {
    expect(error).toMatchObject({ availableUploads: [{ assetId: 'a1', name: 'Lamp' }] });
  }
});
