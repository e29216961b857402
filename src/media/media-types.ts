// The files that can lie on a board: what each extension becomes there, and how it is served to the pages.

import type { Asset } from '../model/scene.ts';

const table: Readonly<Record<string, readonly [Asset['type'], string]>> = {
  '.png': ['image', 'image/png'],
  '.jpg': ['image', 'image/jpeg'],
  '.jpeg': ['image', 'image/jpeg'],
  '.gif': ['image', 'image/gif'],
  '.webp': ['image', 'image/webp'],
  '.bmp': ['image', 'image/bmp'],
  '.avif': ['image', 'image/avif'],
  '.svg': ['image', 'image/svg+xml'],
  '.mp4': ['video', 'video/mp4'],
  '.webm': ['video', 'video/webm'],
  '.mov': ['video', 'video/quicktime'],
  '.m4v': ['video', 'video/mp4'],
  '.mkv': ['video', 'video/x-matroska'],
  '.ogv': ['video', 'video/ogg'],
  '.mp3': ['audio', 'audio/mpeg'],
  '.wav': ['audio', 'audio/wav'],
  '.ogg': ['audio', 'audio/ogg'],
  '.m4a': ['audio', 'audio/mp4'],
  '.aac': ['audio', 'audio/aac'],
  '.flac': ['audio', 'audio/flac'],
  '.pdf': ['pdf', 'application/pdf'],
  '.bin': ['file', 'application/octet-stream'],
};

/** Without the dots, as file dialogs want them. */
export const mediaExtensions = Object.keys(table).map((extension) => extension.slice(1));

/** The extension with its dot, in any letter case. */
export const assetType = (extension: string): Asset['type'] | undefined => row(extension)?.[0];
export const mimeType = (extension: string): string => row(extension)?.[1] ?? 'application/octet-stream';

/** These extensions, by the types that their files are served as. */
export const byMimeType = (...extensions: string[]): Readonly<Record<string, string>> =>
  Object.fromEntries(extensions.map((extension) => [mimeType(extension), extension]));

function row(extension: string) {
  const key = extension.toLowerCase();
  return Object.hasOwn(table, key) ? table[key] : undefined;
}

/** By the text of an SVG. */
export const mayMove = (drawing: string): boolean => /animat|transition|keyframes|[<:]set\b/i.test(drawing);

/** How pages of a PDF are drawn. Whoever made it says what shows in which. */
export type PdfIntent = 'display' | 'print';
/** Of its longer side, in pixels. */
export const largestPage = 2263;
