// The networks of a profile's links, which are kept as one JSON text.

export const networks = ['Facebook', 'Instagram', 'X', 'YouTube', 'LinkedIn', 'Website'] as const;
export type Network = (typeof networks)[number];

/** Older profiles have a single address in place of the record. */
export function readSocials(text: string): Partial<Record<Network, string>> {
  let links: unknown;
  try {
    links = JSON.parse(text);
  } catch {
    return text ? { Website: text } : {};
  }
  const record = Object(links) as Record<string, unknown>;
  return Object.fromEntries(
    networks.flatMap((name) => (typeof record[name] === 'string' && record[name] ? [[name, record[name]]] : [])),
  );
}
