// Encrypts texts with a key of 32 bytes: what somebody has changed meanwhile is refused. And compares secrets.

import { createCipheriv, createDecipheriv, randomBytes, timingSafeEqual } from 'node:crypto';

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

export const decrypt = (key: Uint8Array, bytes: Uint8Array): string => Buffer.from(decryptBytes(key, bytes)).toString();

const stretch = 8 * 1024 * 1024;

/** Answers bytes that threads can share. */
export function decryptBytes(key: Uint8Array, data: Uint8Array): Uint8Array<SharedArrayBuffer> {
  const cipher = createDecipheriv(method, key, data.subarray(0, 12));
  cipher.setAuthTag(data.subarray(12, 28));
  const plain = new Uint8Array(new SharedArrayBuffer(data.length - 28));
  for (let at = 0; at < plain.length; at += stretch)
    plain.set(cipher.update(data.subarray(28 + at, 28 + at + stretch)), at);
  cipher.final();
  return plain;
}

/** Is this the secret? How long the answer takes tells nothing of it. */
export function isSecret(shown: string, secret: string): boolean {
  const [a, b] = [Buffer.from(shown), Buffer.from(secret)];
  return a.length === b.length && timingSafeEqual(a, b);
}
