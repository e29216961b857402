/** Hebrew, Arabic and other scripts that are written from right to left. */
const toTheLeft = /[\u0590-\u08ff\ufb1d-\ufdff\ufe70-\ufefc\u{10800}-\u{10fff}\u{1e800}-\u{1efff}]/u;

/**
 * The text in one piece, for every name or date within a sentence: among English words, the parts of an Arabic one would
 * change places.
 */
export const isolated = (text: string): string => (toTheLeft.test(text) ? `\u2068${text}\u2069` : text);

/** Names of things that lie in each other, outermost first: "Shots / Due". */
export const pathOf = (...names: readonly string[]): string => names.map(isolated).join(' / ');
