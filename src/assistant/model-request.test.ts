/*
 * Checks both directions of a single question to a model: the request built for each sort of
 * provider, and the answer read back as either a plan or a text. The same plan and the same call
 * are written in both shapes, so the two providers are held to equal results. The last test covers
 * calls that can't be turned into a plan.
 */
import { expect, test } from 'vitest';
import { buildRequest, parseResponse } from './model-request.ts';

const plan = { summary: 'A note', actions: [{ kind: 'note', text: 'Hi' }] };

test('a request has the shape that the provider takes', () => {
  // Both shapes must carry this very string: the prompt, a blank line, then the board as JSON.
  const content = 'Add a note\n\nBoard reference data: {"items":[]}';
  const responses = buildRequest('openai', 'm', 'Add a note', { items: [] });
  expect(responses).toMatchObject({ model: 'm', store: false, input: content, max_output_tokens: 4000 });
  const messages = buildRequest('anthropic', 'm', 'Add a note', { items: [] });
  expect(messages).toMatchObject({ model: 'm', max_tokens: 4000, messages: [{ role: 'user', content }] });
  // Both providers must be offered the same schema, under `input_schema` for one and `parameters`
  // for the other.
  expect(messages.tools[0]).toHaveProperty('input_schema', (responses.tools[0] as { parameters: object }).parameters);
});

test('an answer is a plan or a text', () => {
  const call = { type: 'function_call', name: 'propose_canvas_actions', arguments: JSON.stringify(plan) };
  // The refusal part has no text and adds nothing, so two of these messages give "One\nOne"
  // without blank lines.
  const said = { type: 'message', content: [{ type: 'output_text', text: 'One' }, { type: 'refusal' }] };
  // Here the input is already an object, while `call` above carries it as JSON text that has to be
  // parsed first.
  const use = { type: 'tool_use', name: 'propose_canvas_actions', input: plan };
  const cases: [string, object, object][] = [
    ['openai', { output: [said, { type: 'reasoning' }, call] }, { plan }],
    ['openai', { output: [said, said] }, { text: 'One\nOne' }],
    ['openai', { output: [{ ...call, name: 'query_board' }] }, { text: 'No response text returned.' }],
    ['openai', {}, { text: 'No response text returned.' }],
    ['anthropic', { content: [{ type: 'text', text: 'One' }, use] }, { plan }],
    [
      'anthropic',
      {
        content: [
          { type: 'text', text: 'One' },
          { type: 'text', text: 'Two' },
        ],
      },
      { text: 'One\nTwo' },
    ],
  ];
  // A plan comes back without the text that was said beside it. A call with another name isn't
  // taken for a plan, and with no text either, the fixed sentence is returned.
  for (const [provider, data, answer] of cases) expect(parseResponse(provider, data)).toEqual(answer);
});

test('a call that makes no plan fails, whatever is said beside it', () => {
  const answer = (args: string) => ({
    output: [
      { type: 'message', content: [{ type: 'output_text', text: 'Done' }] },
      { type: 'function_call', name: 'propose_canvas_actions', arguments: args },
    ],
  });
  // The two fail at different steps: "{" already in `JSON.parse`, and "{}" only when the parsed
  // value is validated as a plan. In neither case may "Done" come back as the answer.
  expect(() => parseResponse('openai', answer('{'))).toThrow(SyntaxError);
  expect(() => parseResponse('openai', answer('{}'))).toThrow('The AI returned an invalid proposal.');
});
