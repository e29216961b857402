/**
 * The text as searches compare it: in small letters, and with its accents as keyboards write them. The names of files
 * often have them in another way, above all on macOS.
 */
export const folded = (text: string): string => text.normalize().toLocaleLowerCase();
