// Text as an archive holds it, made of parts that were packed at different times. What hasn't changed since the last
// save is joined as it is.

import { constants, crc32, deflateRawSync } from 'node:zlib';

/** `size` and `crc` are those of the text itself, `comment` is about the archive that it stands in. */
export type PackedText = { bytes: Uint8Array; size: number; crc: number; comment?: string };

/** What follows is packed without looking back at this. Nothing follows the last part. */
export function packText(text: Uint8Array, isLast = false): PackedText {
  // The fastest level: it makes a scene five times smaller in less time than the disk needs for the rest.
  const options = { level: 1, finishFlush: isLast ? constants.Z_FINISH : constants.Z_FULL_FLUSH };
  return { bytes: deflateRawSync(text, options), size: text.length, crc: crc32(text) };
}

export const joinPacked = (parts: readonly PackedText[]): PackedText => ({
  bytes: Buffer.concat(parts.map(({ bytes }) => bytes)),
  size: parts.reduce((sum, { size }) => sum + size, 0),
  crc: parts.reduce((crc, part) => (times(crc, shifted(part.size)) ^ part.crc) >>> 0, 0),
});

// A checksum is a polynomial whose coefficients are its bits, the first one for x⁰. Bytes that follow multiply it by x⁸
// for each of them.

const modulus = 0xedb88320;
const one = 2 ** 31;

function times(a: number, b: number): number {
  let product = 0;
  for (let bit = one; bit && a; bit >>>= 1) {
    if (a & bit) product ^= b;
    a &= ~bit;
    b = b & 1 ? (b >>> 1) ^ modulus : b >>> 1;
  }
  return product >>> 0;
}

/** x to the power of eight for each byte. */
function shifted(bytes: number): number {
  let power = one;
  for (let square = one >>> 8; bytes; bytes = Math.floor(bytes / 2)) {
    if (bytes % 2) power = times(power, square);
    square = times(square, square);
  }
  return power;
}
