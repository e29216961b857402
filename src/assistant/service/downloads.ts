// Files of linked accounts, passed on as they come.

import { Readable } from 'node:stream';
import { pipeline } from 'node:stream/promises';
import type { ReadableStream } from 'node:stream/web';
import { Reply } from '../../service/reply.ts';

export function passedOn(file: Buffer | Response, { name, type }: { name: string; type: string }): Reply {
  const headers = {
    // It comes from strangers: no browser may take it for a page.
    'Content-Type': type || 'application/octet-stream',
    'Content-Disposition': `attachment; filename*=UTF-8''${encodeURIComponent(Buffer.from(name).toString())}`,
  };
  if (!(file instanceof Response)) return new Reply(200, headers, file);
  const size = !file.headers.get('content-encoding') && file.headers.get('content-length');
  return new Reply(200, { ...headers, ...(size && { 'Content-Length': size }) }, (response) =>
    file.body ? pipeline(Readable.fromWeb(file.body as ReadableStream), response) : response.end(),
  );
}
