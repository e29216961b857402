// What a member may say to a model. Everything else would cost more, reach what is stored under the owner's key, or make
// its provider fetch an address, in the local network, too. So nothing but these forms passes, and of them these fields.

import { isList, isObject, isText } from '../../model/reading.ts';
import { Refusal } from '../../service/refusal.ts';
import type { CallKind } from '../routes.ts';

/** Answers what is passed on of a value, or refuses it. */
type Form = (value: unknown) => unknown;
type Forms = Readonly<Record<string, Form>>;

const refused = (): Refusal =>
  new Refusal(400, 'The online service passes on texts, pictures and files alone, and no addresses of them.');

const plain: Form = (value) => {
  if (typeof value === 'object' && value !== null) throw refused();
  return value;
};

/** A picture or a file, all of it. */
const data: Form = (value) => {
  if (!isText(value) || !/^data:/i.test(value)) throw refused();
  return value;
};

/** What some want to see, but needs to say nothing. */
const empty: Form = () => [];

const record =
  (forms: Forms): Form =>
  (value) => {
    if (!isObject(value)) throw refused();
    const known = Object.entries(forms).filter(([name]) => Object.hasOwn(value, name));
    return Object.fromEntries(known.map(([name, form]) => [name, form(value[name])]));
  };

const listOf =
  (form: Form): Form =>
  (value) =>
    isList(value) ? value.map(form) : plain(value);

/** A record whose `type` says what else it may have. */
const oneOf = (kinds: Readonly<Record<string, Forms>>, usual = ''): Form => {
  const forms = new Map(Object.entries(kinds).map(([type, forms]) => [type, record({ type: plain, ...forms })]));
  return (value) => {
    const form = isObject(value) && forms.get(String(value['type'] ?? usual));
    if (!form) throw refused();
    return form(value);
  };
};

/** What it takes from elsewhere, some providers fetch. */
const schema: Form = (value) => {
  const isWhole = (part: unknown): boolean =>
    isList(part)
      ? part.every(isWhole)
      : !isObject(part) ||
        Object.entries(part).every(([name, each]) =>
          isText(each) ? !/^\$.*ref$/i.test(name) || each.startsWith('#') : isWhole(each),
        );
  if (!isWhole(value)) throw refused();
  return value;
};

const text = { text: plain };
const parts = listOf(
  oneOf({
    input_text: text,
    text,
    output_text: { ...text, annotations: empty },
    refusal: { refusal: plain },
    summary_text: text,
    reasoning_text: text,
    input_image: { image_url: data, detail: plain },
    input_file: { file_data: data, file_url: data, filename: plain },
  }),
);
const call = { call_id: plain, status: plain };
const items = oneOf(
  {
    message: { role: plain, content: parts, status: plain, phase: plain },
    function_call: { ...call, name: plain, arguments: plain },
    function_call_output: { ...call, output: parts },
    // Providers sign and name their thoughts in their own ways.
    reasoning: {
      summary: parts,
      content: parts,
      encrypted_content: plain,
      status: plain,
      format: plain,
      signature: plain,
    },
  },
  'message',
);

const request: Forms = {
  ...{ instructions: plain, input: listOf(items), include: listOf(plain), prompt_cache_key: plain, truncation: plain },
  ...{ max_output_tokens: plain, temperature: plain, top_p: plain },
  reasoning: record({ effort: plain, summary: plain }),
  text: record({
    format: record({ type: plain, name: plain, description: plain, strict: plain, schema }),
    verbosity: plain,
  }),
};
const tool = record({ type: plain, name: plain, description: plain, strict: plain, parameters: schema });
const choice = record({ type: plain, name: plain });
const requestWithTools: Forms = {
  ...request,
  tools: listOf(tool),
  tool_choice: (value) => (isObject(value) ? choice(value) : plain(value)),
  parallel_tool_calls: plain,
};

export function passedOn(wish: Readonly<Record<string, unknown>>, kind: CallKind): Readonly<Record<string, unknown>> {
  // Text alone needs none.
  const offered = kind !== 'basic' && isList(wish['tools']) ? wish['tools'] : [];
  const tools = offered.filter((each) => isObject(each) && each['type'] === 'function');
  const passed = record(tools.length ? requestWithTools : request)({ ...wish, tools });
  return { ...(passed as object), store: false, stream: false };
}
