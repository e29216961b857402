// ZIP archives as strangers may make them: each field of an entry can lie.

import { crc32, deflateRawSync } from 'node:zlib';

type Entry = {
  name: string;
  data?: Uint8Array | string;
  /** 8 packs it, 0 stores it as it is. */
  method?: number;
  flags?: number;
  /** The file mode of Unix. */
  mode?: number;
  /** What the archive says of it. */
  size?: number;
  crc?: number;
};

/**
 * Local records come first, then the directory, then the closing record. Claimed `size` and `crc`
 * replace only the header values; the packed length stays true.
 */
export function zip(...entries: readonly Entry[]): Buffer {
  const parts: Buffer[] = [];
  const directory: Buffer[] = [];
  let at = 0;
  for (const { name, data = '', method = 8, flags = 0, mode = 0o100644, ...claims } of entries) {
    const bytes = Buffer.from(data);
    // Any method but 8 leaves the bytes unpacked, yet the headers still state that number.
    const packed = method === 8 ? deflateRawSync(bytes) : bytes;
    // Both headers share these 26 bytes: from offset 4 in the local one, 6 in the directory's.
    const common = Buffer.alloc(26);
    common.writeUInt16LE(20, 0);
    // Bit 0x800 marks the name as UTF-8.
    common.writeUInt16LE(flags | 0x800, 2);
    common.writeUInt16LE(method, 4);
    common.writeUInt32LE(claims.crc ?? crc32(bytes), 10);
    common.writeUInt32LE(packed.length, 14);
    common.writeUInt32LE(claims.size ?? bytes.length, 18);
    common.writeUInt16LE(Buffer.byteLength(name), 22);
    const entry = Buffer.alloc(46);
    entry.writeUInt32LE(0x02014b50, 0);
    // The high byte, 3, means Unix, so readers take the mode from the upper attribute bits.
    entry.writeUInt16LE(0x0314, 4);
    common.copy(entry, 6);
    // Multiplying keeps 0o100644 positive as 0x81a40000; `<< 16` would turn it negative and the
    // write would throw.
    entry.writeUInt32LE(mode * 0x10000, 38);
    entry.writeUInt32LE(at, 42);
    directory.push(entry, Buffer.from(name));
    const local = Buffer.concat([Buffer.from([0x50, 0x4b, 3, 4]), common, Buffer.from(name), packed]);
    parts.push(local);
    at += local.length;
  }
  const closing = Buffer.alloc(22);
  closing.writeUInt32LE(0x06054b50, 0);
  closing.writeUInt16LE(entries.length, 8);
  closing.writeUInt16LE(entries.length, 10);
  closing.writeUInt32LE(Buffer.concat(directory).length, 12);
  // By now `at` is the length of all local records, which is where the directory starts.
  closing.writeUInt32LE(at, 16);
  return Buffer.concat([...parts, ...directory, closing]);
}
