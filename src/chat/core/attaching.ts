// Files on their way into a message: announced at once with a small picture, then sent one after the other.

import { randomUUID } from 'node:crypto';
import { stat } from 'node:fs/promises';
import { basename, isAbsolute } from 'node:path';
import type { Api } from '../../cloud/core/api.ts';
import { ask } from '../../cloud/core/ask.ts';
import { uploadFile } from '../../cloud/core/upload-file.ts';
import { isNotAnswering, onDrivesOf } from '../../core/drives.ts';
import { fileFailure, spoken } from '../../core/file-failure.ts';
import { isolated } from '../../model/isolated.ts';
import type { Attachment } from '../messages.ts';
import { isVideoName } from '../naming.ts';
import type { ChatProgress } from '../requests.ts';
import { chatRoutes } from '../routes.ts';
import { localPreview } from './chat-images.ts';
import type { ChatVideo } from './chat-video.ts';

const mostFiles = 10;

export type Attaching = {
  api: Api;
  video: Pick<ChatVideo, 'local'>;
  kind: 'boards' | 'conversations';
  place: string;
  requestId: string;
  progress(record: ChatProgress): void;
};

/**
 * Announces all files before the first is sent, then uploads them in the same order. The first
 * failure ends it: later files are not tried, and the caller gets the error instead of those
 * already done.
 */
export async function attachFiles(files: readonly unknown[], attaching: Attaching): Promise<Attachment[]> {
  const { api, video, kind, place, requestId, progress } = attaching;
  if (files.length > mostFiles) throw new Error(`Choose up to ${mostFiles} files at a time.`);
  const tell = (news: { pending: Attachment; replaces?: string } | { completed: Attachment } | Sent): void =>
    progress({ boardId: place, requestId, ...news });

  // One unusable file rejects the whole choice here, before anything has been announced.
  const chosen = await Promise.all(files.map(readFile));
  // All previews start at once. Each catches its own failure, so a file without a picture is still
  // attached, and none rejects unhandled while an earlier one is awaited.
  const previews = chosen.map(({ path }) => onDrivesOf([path], () => localPreview(path)).catch(() => undefined));
  const pending: { path: string; file: Attachment; own: Partial<Attachment> }[] = [];
  // One after the other, because they stand in the message as they were chosen.
  for (const [at, { path, name, size }] of chosen.entries()) {
    const preview = await previews[at];
    // What this computer knows of the file by itself. It is kept apart so that it can be laid over
    // the service's answer later.
    const own = { ...(preview && { preview }), ...(isVideoName(name) && { videoPreview: video.local(path) }) };
    // This id serves only until the service has answered with one of its own.
    const file = { id: randomUUID(), name, size, ...own, uploading: true };
    tell({ pending: file });
    pending.push({ path, file, own });
  }

  const done: Attachment[] = [];
  for (const { path, file, own } of pending)
    try {
      const { name, size } = file;
      const answer = await ask(api, chatRoutes.attach, { kind, place, body: { name, size } });
      const attachment = { ...answer.file, ...own };
      // `replaces` names the temporary id, so that the entry already announced can be exchanged
      // rather than doubled.
      tell({ pending: { ...attachment, uploading: true }, replaces: file.id });
      // The upload goes to the id that the service gave, which is why `attach` has to be answered
      // first.
      const target = { kind: kind === 'boards' ? 'chat' : 'direct', target: attachment.id } as const;
      await uploadFile(api, path, target, (loaded, total) => tell({ name, loaded, total }));
      done.push(attachment);
      tell({ completed: attachment });
    } catch (cause) {
      // Names the file, since several may be on their way, and keeps the original error as the
      // cause.
      throw new Error(`Could not attach ${isolated(file.name)}: ${spoken(cause, 'read this file')}`, { cause });
    }
  return done;
}

type Sent = { name: string; loaded: number; total: number };

async function readFile(path: unknown): Promise<{ path: string; name: string; size: number }> {
  if (typeof path !== 'string' || !isAbsolute(path)) throw new Error('Choose a local file.');
  // Only a drive that doesn't answer gets a message of its own. Any other failure leaves `found`
  // undefined and ends below, together with folders and empty files.
  const found = await onDrivesOf([path], () => stat(path)).catch((error) => {
    if (isNotAnswering(error)) throw fileFailure(error, `attach ${basename(path)}`);
  });
  if (!found?.isFile() || !found.size) throw new Error('Choose a nonempty file.');
  return { path, name: basename(path), size: found.size };
}
