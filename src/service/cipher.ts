// Encrypts texts with a key of 32 bytes. What somebody has changed meanwhile is refused.

import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto';

const method = 'aes-256-gcm';

export const encrypt = (key: Uint8Array, text: string): Buffer =>
  Buffer.concat(encryptPieces(key, [Buffer.from(text)]));

/** What may be hundreds of megabytes stays in pieces. */
export function encryptPieces(key: Uint8Array, pieces: readonly Uint8Array[]): Uint8Array[] {
  const start = randomBytes(12);
  const cipher = createCipheriv(method, key, start);
  const body = [...pieces.map((piece) => cipher.update(piece)), cipher.final()];
  return [start, cipher.getAuthTag(), ...body];
}

export function decrypt(key: Uint8Array, bytes: Uint8Array): string {
  const data = Buffer.from(bytes);
  const cipher = createDecipheriv(method, key, data.subarray(0, 12));
  cipher.setAuthTag(data.subarray(12, 28));
  return Buffer.concat([cipher.update(data.subarray(28)), cipher.final()]).toString();
}
