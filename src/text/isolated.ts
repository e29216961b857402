/** The text in one piece: among English words, the parts of an Arabic date would change places. */
export const isolated = (text: string): string => `\u2068${text}\u2069`;
