import { startOf } from '../model/start-of.ts';

/** Notes are named after their first line. */
export const noteName = (text: string): string => startOf(text.split('\n', 1)[0]!, 90) || 'Note';
