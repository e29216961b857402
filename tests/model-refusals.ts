// What providers of models refuse, by one rule or another. Whoever sends them such a request gets no answer, and none to the
// next one either, if that still holds the same.

type Item = { type?: string; [field: string]: unknown };

const isName = (value: unknown): boolean => typeof value === 'string' && /^[a-zA-Z0-9_-]{1,64}$/.test(value);
const roles = ['user', 'assistant', 'developer'];

/** In words, or nothing. */
export function refusalOf({ input, messages, tools = [] }: Record<string, unknown>): string | undefined {
  // Half a letter, such as an emoji that was cut.
  const text = JSON.stringify([input, messages]);
  if (/(?<!\\)(\\\\)*\\ud[89a-f]/i.test(text)) return 'The request body is not valid JSON.';
  if (!(tools as Item[]).every(({ name }) => isName(name))) return 'Invalid name of a tool.';
  if (messages) return refusalOfMessages(messages as Message[]);
  return typeof input === 'string' ? undefined : refusalOfInput(input as Item[]);
}

function refusalOfInput(input: readonly Item[]): string | undefined {
  const open = new Set<unknown>();
  const known = new Set<unknown>();
  for (const [at, item] of input.entries()) {
    const { type = 'message', role, content, call_id: id, name, arguments: args, output, encrypted_content } = item;
    const where = `input[${at}]`;
    if (type === 'function_call') {
      if (!isName(name)) return `Invalid '${where}.name': string does not match pattern.`;
      if (!isName(id) || known.has(id)) return `Invalid '${where}.call_id'.`;
      if (!isRecord(args)) return `Invalid '${where}.arguments': expected a JSON object.`;
      open.add(id);
      known.add(id);
    } else if (type === 'function_call_output') {
      if (!open.delete(id)) return `No tool call found for function call output with call_id ${id}.`;
      if (!output || (output as unknown[]).length === 0) return `Missing '${where}.output'.`;
    } else if (type === 'reasoning') {
      const next = input.slice(at).find((item) => item.type !== 'reasoning');
      const isFollowed = next?.type === 'function_call' || next?.['role'] === 'assistant';
      if (!encrypted_content) return `Missing '${where}.encrypted_content'.`;
      if (!isFollowed) return `'${where}' of type 'reasoning' was provided without its required following item.`;
    } else if (type === 'message') {
      if (!roles.includes(String(role))) return `Invalid '${where}.role'.`;
      if (!content || (content as unknown[]).length === 0) return `Missing '${where}.content'.`;
      const own = role === 'assistant' ? ['output_text', 'refusal'] : ['input_text', 'input_image', 'input_file'];
      if (typeof content !== 'string' && !(content as Item[]).every(({ type }) => own.includes(type!)))
        return `Invalid '${where}.content'.`;
    } else return `Invalid '${where}.type'.`;
  }
  return open.size ? `No tool output found for function call ${[...open][0]}.` : undefined;
}

type Message = { role: string; content: string | Item[] };

function refusalOfMessages(messages: readonly Message[]): string | undefined {
  if (messages[0]?.role !== 'user') return 'messages: first message must use the "user" role.';
  const known = new Set<unknown>();
  for (const [at, { role, content }] of messages.entries()) {
    const parts = typeof content === 'string' ? [{ type: 'text', text: content }] : content;
    if (parts.length === 0) return `messages.${at}: must have non-empty content.`;
    for (const { type, text, id, name, input } of parts) {
      if (type === 'text' && !String(text).trim()) return `messages.${at}: text must contain non-whitespace text.`;
      if (type !== 'tool_use') continue;
      if (role !== 'assistant' || !isName(name) || !isName(id) || known.has(id)) return `messages.${at}: tool_use.`;
      if (typeof input !== 'object' || !input || Array.isArray(input)) return `messages.${at}: tool_use.input.`;
      known.add(id);
    }
    const idsOf = (parts: readonly Item[] | string | undefined, type: string, id: string): string =>
      (typeof parts === 'object' ? parts : []).flatMap((part) => (part.type === type ? String(part[id]) : [])).join();
    if (idsOf(parts, 'tool_use', 'id') !== idsOf(messages[at + 1]?.content, 'tool_result', 'tool_use_id'))
      return `messages.${at}: tool_use ids were found without tool_result blocks immediately after.`;
  }
  return undefined;
}

function isRecord(text: unknown): boolean {
  try {
    const value = JSON.parse(text as string);
    return typeof value === 'object' && value !== null && !Array.isArray(value);
  } catch {
    return false;
  }
}
