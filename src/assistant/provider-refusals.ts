// What providers of models say when they refuse a request.

/** Some repeat the key, or a part of it. */
export const withoutKey = (text: string, key = ''): string =>
  (key ? text.replaceAll(key, '…') : text).replace(/\b(sk-|Bearer )[^\s"']+/gi, '…').slice(0, 300);

/** Models that don't think have nothing to encrypt, and may refuse to be asked for it. */
export const hasNoThoughts = (refusal: unknown): boolean => /encrypted content is not supported/i.test(String(refusal));
