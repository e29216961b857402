// Reads a stream of server-sent events: the core's by the page, and those of models by the core.

const end = /\r?\n\r?\n/;

/** One value for each event. */
export async function* sse(body: AsyncIterable<Uint8Array>): AsyncGenerator<unknown> {
  const decoder = new TextDecoder();
  let text = '';
  let last = '';
  for await (const chunk of body) {
    const part = decoder.decode(chunk, { stream: true });
    text += part;
    last = (last + part).slice(-part.length - 3);
    // A conversation with pictures comes in hundreds of parts: all that is there is read once, when its end has come.
    if (!end.test(last)) continue;
    const events = text.split(end);
    text = last = events.pop()!;
    for (const event of events) {
      const lines = event.split(/\r?\n/).filter((line) => line.startsWith('data:'));
      const data = lines.map((line) => line.slice(5).trimStart()).join('\n');
      if (data && data !== '[DONE]') yield JSON.parse(data);
    }
  }
}
