// Wordings that several parts of the board share.

/** "1 asset", "4 assets". */
export const counted = (count: number, thing: string): string => `${count} ${thing}${count === 1 ? '' : 's'}`;

/** Notes are named after their first line. */
export const noteName = (text: string): string => text.split('\n', 1)[0]!.slice(0, 90) || 'Note';
