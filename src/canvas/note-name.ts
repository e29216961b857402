/** Notes are named after their first line. */
export const noteName = (text: string): string => text.split('\n', 1)[0]!.slice(0, 90) || 'Note';
