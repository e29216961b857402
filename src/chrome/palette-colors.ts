// The few colours that stand for a set of pictures: the most frequent one, then those that are both frequent
// and far from the ones chosen before. Every picture comes as a sample of the same size, so all weigh the same.

import { fromChannels } from '../model/colors.ts';

/** Colours this close, in squared RGB distance, count as one. */
const sameColor = 32 * 32;

type Candidate = { readonly rgb: readonly [number, number, number]; readonly weight: number; distance: number };

/** The colours of samples of RGBA bytes, as "#RRGGBB" in the order in which they were chosen. */
export function paletteColors(samples: Iterable<ArrayLike<number>>, limit = 8): string[] {
  let left = candidates(samples);
  const chosen: Candidate[] = [];
  let next = left[0];
  while (next && chosen.length < limit) {
    const last = next;
    chosen.push(last);
    for (const other of left) other.distance = Math.min(other.distance, distance(other.rgb, last.rgb));
    left = left.filter((other) => other.distance > sameColor);
    next = undefined;
    for (const other of left) if (!next || other.distance * other.weight > next.distance * next.weight) next = other;
  }
  return chosen.map(({ rgb }) => fromChannels(rgb).toUpperCase());
}

/** The mean colours of the pixels that share the upper four bits of each channel, the most frequent first. */
function candidates(samples: Iterable<ArrayLike<number>>): Candidate[] {
  const counts = new Uint32Array(4096);
  const sums = new Float64Array(4096 * 3);
  const met: number[] = [];
  for (const pixels of samples) {
    for (let i = 0; i < pixels.length; i += 4) {
      if (pixels[i + 3]! < 128) continue;
      const [r, g, b] = [pixels[i]!, pixels[i + 1]!, pixels[i + 2]!];
      const bin = ((r >> 4) << 8) | ((g >> 4) << 4) | (b >> 4);
      if (!counts[bin]) met.push(bin);
      counts[bin]! += 1;
      sums[bin * 3]! += r;
      sums[bin * 3 + 1]! += g;
      sums[bin * 3 + 2]! += b;
    }
  }
  const mean = (bin: number, channel: number) => Math.round(sums[bin * 3 + channel]! / counts[bin]!);
  return met
    .sort((a, b) => counts[b]! - counts[a]!)
    .map((bin) => ({
      rgb: [mean(bin, 0), mean(bin, 1), mean(bin, 2)],
      weight: Math.sqrt(counts[bin]!),
      distance: Number.POSITIVE_INFINITY,
    }));
}

const distance = (a: Candidate['rgb'], b: Candidate['rgb']): number =>
  (a[0] - b[0]) ** 2 + (a[1] - b[1]) ** 2 + (a[2] - b[2]) ** 2;
