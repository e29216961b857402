// Sends a file of any size to the online service, in the parts that it asks for. Whatever fails leaves nothing behind
// there.

import { open, stat } from 'node:fs/promises';
import { onDrivesOf } from '../../core/drives.ts';
import { versionOf } from '../../core/file-version.ts';
import { uploadRoutes } from '../routes.ts';
import type { Api } from './api.ts';
import { ask } from './ask.ts';
import { Pace } from './pace.ts';

/** `target` is what the file belongs to; further fields belong to the kind. */
export type UploadTarget = { kind: 'scene' | 'canvas' | 'chat' | 'direct' | 'review'; target: string } & Record<
  string,
  unknown
>;

/** In bytes. */
const small = 4 * 1024 * 1024;

/** In milliseconds. What passes in a moment has been lost after that. */
export const pieceSilence = 30_000;

/** Is it so small that it needn't wait for the films that were put on the board before it? */
export const mayPass = (path: string): Promise<boolean> =>
  onDrivesOf([path], () => stat(path)).then(
    ({ size }) => size <= small,
    () => false,
  );

const changed = () => new Error('Media changed while uploading. Please publish again.');

export type Sending = {
  signal?: AbortSignal;
  pace?: Pace;
  /** Does what is more urgent, before each piece. */
  between?: (() => Promise<unknown>) | undefined;
};

/** Answers what the service says of a finished upload of this kind. `onProgress` hears how many bytes have been sent. */
export async function uploadFile(
  api: Api,
  path: string,
  target: UploadTarget,
  onProgress?: (sent: number, size: number) => void,
  { signal, pace = new Pace(), between }: Sending = {},
): Promise<Record<string, unknown>> {
  const reach = <T>(work: () => Promise<T>): Promise<T> => onDrivesOf([path], work);
  const status = await reach(() => stat(path));
  const { size } = status;
  const options = signal ? { signal } : {};
  const begun = await ask(api, uploadRoutes.startUpload, { body: { ...target, size } }, options);
  const { id: upload, partSize, inPieces } = begun;
  try {
    const file = await reach(() => open(path));
    try {
      for (let sent = 0, part = 1; sent < size; part++) {
        const body = Buffer.allocUnsafe(Math.min(partSize, size - sent));
        for (let filled = 0; filled < body.length; ) {
          const { bytesRead } = await reach(() => file.read(body, filled, body.length - filled, sent + filled));
          if (!bytesRead) throw changed();
          filled += bytesRead;
        }
        for (let from = 0; from < body.length; ) {
          await between?.();
          const onUploadProgress = (done: number) => onProgress?.(sent + done, size);
          const asked = { ...options, onUploadProgress };
          // An older service takes whole parts alone.
          const passed = inPieces
            ? await pace.pass(body.subarray(from), (choose) =>
                ask(
                  api,
                  uploadRoutes.uploadPiece,
                  { upload, part, from, body: choose },
                  { ...asked, longest: pieceSilence },
                ),
              )
            : await ask(api, uploadRoutes.uploadPart, { upload, part, body }, asked).then(() => body.length);
          from += passed;
          sent += passed;
          onProgress?.(sent, size);
        }
      }
      // Nobody else should get half of one version and half of the next.
      if (versionOf(await reach(() => stat(path))) !== versionOf(status)) throw changed();
    } finally {
      await file.close();
    }
    return await ask(api, uploadRoutes.completeUpload, { upload }, options);
  } catch (error) {
    // It counts as the member's until it is gone, so this waits for the line as well; the caller doesn't.
    void ask(api, uploadRoutes.cancelUpload, { upload }).catch(() => {});
    throw error;
  }
}
