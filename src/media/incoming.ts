// What comes in with files and from the clipboard, and goes out there.

import type { Asset } from '../model/scene.ts';

/** Media that were registered, and a line for each file that was refused. */
export type ImportResult = { assets: Asset[]; errors: string[] };
/** Without media, the clipboard's text, or as much of it as a note takes. */
export type PasteResult = ImportResult & { text?: string; isCut?: boolean; empty?: boolean };

/** A text as it is copied: plain, and with its looks. */
export type RichText = { text: string; html: string };
