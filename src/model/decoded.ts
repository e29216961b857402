/** A part of an address as people read it, where it can be: a percent sign may stand for itself. */
export function decoded(text: string, otherwise = text): string {
  try {
    return decodeURIComponent(text);
  } catch {
    return otherwise;
  }
}
