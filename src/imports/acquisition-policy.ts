// Which files an import downloads and which it keeps as links, as the user asked for it.

import { isList, isObject, isOneOf } from '../model/reading.ts';

export const acquisitionKinds = ['document', 'video', 'image', 'audio', 'font', 'vector', 'archive', 'other'] as const;
export type AcquisitionKind = (typeof acquisitionKinds)[number];

export const videoQualities = ['medium', 'small', 'original'] as const;
export type VideoQuality = (typeof videoQualities)[number];

export const documentFormats = ['pdf', 'doc', 'docx', 'ppt', 'pptx', 'xls', 'xlsx', 'txt', 'rtf'] as const;
type DocumentFormat = (typeof documentFormats)[number];

/** Without a policy (null) everything is downloaded. */
export type AcquisitionPolicy = {
  /** Other kinds stay links. */
  downloadTypes?: readonly AcquisitionKind[];
  videoQuality?: VideoQuality;
  /** Documents of a format that is known, but missing here, stay links. */
  documentFormats?: readonly DocumentFormat[];
};

/** What a file is judged by: its name, else its address, and its MIME type. */
export type FileEntry = { name?: string; url?: string; mime?: string; mimeType?: string };

export function readAcquisitionPolicy(value: unknown): AcquisitionPolicy | null {
  if (value === null || value === undefined) return null;
  if (!isPolicy(value)) throw new Error('Choose valid download types and video quality.');
  return { ...value };
}

function isPolicy(value: unknown): value is AcquisitionPolicy {
  if (!isObject(value)) return false;
  const { downloadTypes, videoQuality, documentFormats: formats, ...others } = value;
  return (
    Object.keys(others).length === 0 &&
    (downloadTypes === undefined || (isListOf(downloadTypes, acquisitionKinds) && downloadTypes.length > 0)) &&
    (videoQuality === undefined || isOneOf(videoQuality, videoQualities)) &&
    (formats === undefined || isListOf(formats, documentFormats))
  );
}

const isListOf = <Known>(value: unknown, known: readonly Known[]): value is readonly Known[] =>
  isList(value) && value.every((entry) => isOneOf(entry, known));

/** The first that fits by extension or MIME type: a drawing in SVG is a vector, no image. */
const signs: readonly (readonly [AcquisitionKind, readonly string[], RegExp?])[] = [
  ['document', documentFormats, /google-apps\.(presentation|document|spreadsheet)|application\/pdf/i],
  ['video', ['mp4', 'mov', 'm4v', 'webm', 'mkv', 'ogv'], /^video\//i],
  ['font', ['otf', 'ttf', 'woff', 'woff2', 'eot'], /^font\//i],
  ['vector', ['eps', 'ai', 'svg'], /^image\/svg\+xml$/i],
  ['image', ['png', 'jpg', 'jpeg', 'gif', 'webp', 'avif', 'bmp', 'tif', 'tiff', 'psd'], /^image\//i],
  ['audio', ['wav', 'mp3', 'aac', 'aif', 'aiff', 'flac', 'ogg', 'm4a'], /^audio\//i],
  ['archive', ['zip', 'rar', '7z', 'tar', 'gz']],
];

export function acquisitionKind(entry: FileEntry): AcquisitionKind {
  const extension = extensionOf(entry);
  const type = entry.mime || entry.mimeType || '';
  return signs.find(([, extensions, types]) => extensions.includes(extension) || types?.test(type))?.[0] ?? 'other';
}

/** In lower case and without its dot; nothing if the name has none. */
function extensionOf({ name, url }: FileEntry): string {
  const path = name || url || '';
  // An address goes on behind the file, and links are named by theirs. "Take #2.mov" is a whole name.
  const file = /^https?:/i.test(path) ? path.replace(/[?#].*$/s, '') : path;
  return file.slice(file.lastIndexOf('.') + 1 || file.length).toLowerCase();
}

/** Whether the file stays a link instead of being downloaded. */
export function staysLink(entry: FileEntry, policy: AcquisitionPolicy | null): boolean {
  const kind = acquisitionKind(entry);
  if (policy?.downloadTypes && !policy.downloadTypes.includes(kind)) return true;
  if (kind !== 'document' || !policy?.documentFormats) return false;
  const format = extensionOf(entry);
  // A document of an online office has no extension, and is not decided by its format.
  return isOneOf(format, documentFormats) && !policy.documentFormats.includes(format);
}

/**
 * The kinds that a prompt wants downloaded while everything else stays a link; null without such a wish. Only
 * who keeps the other files as links has asked for a selection, not who mentions PDFs and videos.
 */
export function requestedKinds(prompt: string): AcquisitionKind[] | null {
  const lines = prompt.replace(/[*_`]/g, '').split(/[\n\r\u2028\u2029]/);
  if (!lines.some((line) => keepsLinks.every((sign) => sign.test(line)))) return null;
  const kinds = wishes.filter(([, wish]) => lines.some((line) => wish.test(line))).map(([kind]) => kind);
  return kinds.length > 0 ? kinds : null;
}

const keepsLinks = [
  /\b(other|remaining|rest of|everything else)\b/i,
  /\b(assets?|files?)\b/i,
  /\blinks?\b/i,
  /instead|rather|only|not import|without import/i,
];

const wishes: readonly (readonly [AcquisitionKind, RegExp])[] = [
  [
    'document',
    /(download|import|export|convert).{0,100}\b(pdfs?|presentations?|decks?|google slides)\b|\b(pdfs?|google slides)\b.{0,100}(download|import|export|convert)/i,
  ],
  [
    'video',
    /(download|import).{0,100}\b(edits?|videos?|frame\.io)\b|\b(edits?|videos?|frame\.io)\b.{0,100}(download|import)/i,
  ],
];

/** The policy, held to the kinds that are allowed. Their list may end up empty: then every file stays a link. */
export function narrowedPolicy(value: unknown, allowed: readonly AcquisitionKind[] | null): AcquisitionPolicy | null {
  const policy = readAcquisitionPolicy(value);
  if (!allowed) return policy;
  const wanted = policy?.downloadTypes;
  return { ...policy, downloadTypes: allowed.filter((kind) => !wanted || wanted.includes(kind)) };
}
