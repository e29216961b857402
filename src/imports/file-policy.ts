// Large files: which version of a file is downloaded, and when the user is asked first.

import type { VideoQuality } from './acquisition-policy.ts';

export type FileReview = {
  name: string;
  /** The file's address. */
  source: string;
  /** In bytes; null if unknown. */
  size: number | null;
  reason: string;
};

/** No failed import: whoever catches this puts the file before the user. */
export class FileReviewError extends Error {
  readonly code = 'FILE_REVIEW';
  readonly review: FileReview;

  constructor(name: string, source: string, size?: number | null) {
    super('This file needs a size/purpose review before downloading.');
    const reason = 'Large original; a smaller review download was not identified.';
    this.review = { name, source, size: size || null, reason };
  }
}

const units: Readonly<Record<string, number>> = { gb: 1e9, mb: 1e6, kb: 1e3, bytes: 1 };

/** The size that a label such as "Proxy, 84.3 MB" names, in bytes; null without one. */
export function bytesInLabel(label: string): number | null {
  const [, number, unit = ''] = /(?<![\d.])([\d.]+)\s*(GB|MB|KB|bytes)\b/i.exec(label) ?? [];
  const bytes = Math.round(Number(number) * (units[unit.toLowerCase()] ?? 0));
  return Number.isFinite(bytes) ? bytes : null;
}

/** An entry of a provider's download menu. Its label says "Proxy" if it is a smaller copy for review. */
export type DownloadOption = { index: number; label: string; text: string; disabled: boolean };

const largestProxy = 100 * 1024 * 1024;

/** Heights of a video, the most welcome first. */
const heights = { small: ['360', '540', '720', '1080'], medium: ['720', '1080', '540', '360'] };

/** The version to download: a copy for review if one is small enough, else the original, which may be missing too. */
export function reviewChoice(
  options: readonly DownloadOption[],
  quality: VideoQuality = 'medium',
): DownloadOption | undefined {
  const offered = options.filter(({ disabled }) => !disabled);
  const original = offered.find(({ label }) => !isProxy(label));
  if (quality === 'original') return original;
  const [best] = offered
    .filter(({ label }) => isProxy(label))
    .map((option) => {
      const [, height = ''] = /(?:x|_|\b)(1080|720|540|360)\b/i.exec(`${option.label} ${option.text}`) ?? [];
      const place = heights[quality].indexOf(height);
      return { option, rank: place < 0 ? heights[quality].length : place, size: bytesInLabel(option.text) };
    })
    .filter(({ size }) => size === null || size <= largestProxy)
    .sort((a, b) => a.rank - b.rank || (a.size ?? largestProxy + 1) - (b.size ?? largestProxy + 1));
  return best?.option ?? original;
}

const isProxy = (label: string) => /proxy/i.test(label);
