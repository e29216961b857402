// JSON from anybody. Some texts take many seconds to read, and everybody else would wait for them.

/** What takes long isn't the text but the values in it, and above all their names. Full boards have far fewer. */
const mostValues = 8_000_000;
const mostNames = 50_000;
/** A few megabytes of nothing but brackets take longest of all. */
const deepest = 500;

/** Fails with a RangeError for what would take too long. */
export function readStrange(json: Buffer): unknown {
  if (isHeavy(json)) throw new RangeError('This takes too long to read.');
  return JSON.parse(json.toString());
}

/** Only a look at the signs outside of strings, which takes no time. */
function isHeavy(json: Buffer): boolean {
  const names = new Set<string>();
  const mayHaveMany = json.length > mostNames;
  let values = 0;
  let depth = 0;
  let [start, end] = [0, 0];
  for (let at = 0; at < json.length; at++)
    switch (json[at]) {
      case code['"']:
        start = at;
        at = end = endOfString(json, at);
        if (end < 0) return false;
        break;
      case code[':']:
        // There can't be many short ones, but they come with every point of a drawing.
        if (!mayHaveMany || end - start <= 3) break;
        if (names.add(json.toString('latin1', start, Math.min(end, start + 100))).size > mostNames) return true;
        break;
      case code['{']:
      case code['[']:
        if (++depth > deepest || ++values > mostValues) return true;
        break;
      case code['}']:
      case code[']']:
        depth--;
        break;
      case code[',']:
        if (++values > mostValues) return true;
    }
  return false;
}

const code = { '"': 0x22, '\\': 0x5c, ':': 0x3a, ',': 0x2c, '{': 0x7b, '}': 0x7d, '[': 0x5b, ']': 0x5d } as const;

/** The place of the quote that ends it. */
function endOfString(json: Buffer, start: number): number {
  for (let end = json.indexOf(code['"'], start + 1); end > 0; end = json.indexOf(code['"'], end + 1)) {
    let first = end;
    while (json[first - 1] === code['\\']) first--;
    if ((end - first) % 2 === 0) return end;
  }
  return -1;
}
