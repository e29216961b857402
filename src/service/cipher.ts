// Encrypts texts with a key of 32 bytes. What somebody has changed meanwhile is refused.

import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto';

const method = 'aes-256-gcm';

export function encrypt(key: Uint8Array, text: string): Buffer {
  const start = randomBytes(12);
  const cipher = createCipheriv(method, key, start);
  const body = Buffer.concat([cipher.update(text, 'utf8'), cipher.final()]);
  return Buffer.concat([start, cipher.getAuthTag(), body]);
}

export function decrypt(key: Uint8Array, bytes: Uint8Array): string {
  const data = Buffer.from(bytes);
  const cipher = createDecipheriv(method, key, data.subarray(0, 12));
  cipher.setAuthTag(data.subarray(12, 28));
  return Buffer.concat([cipher.update(data.subarray(28)), cipher.final()]).toString();
}
