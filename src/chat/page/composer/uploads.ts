// Files on their way into drafts. The core asks for them, announces each before its bytes go, and tells when they have
// arrived; a draft takes one lot of files at a time.

import { sentence } from '../../../bridge/bridge.ts';
import { announcement } from '../../../page/announcement.ts';
import { uid } from '../../../page/ids.ts';
import type { Attachment } from '../../messages.ts';
import type { ChatProgress } from '../../requests.ts';
import { askPlace } from '../ask-chat.ts';
import { context, showStatus, threadId } from '../state.ts';
import { changeDraft, type Draft, draftOf } from './drafts.ts';

type Upload = {
  readonly draft: Draft;
  /** All that belongs to it, under whatever id. */
  readonly files: Set<string>;
  /** What the user took out before it had arrived, and what took its place. */
  readonly removed: Set<string>;
};

const uploads = new Map<string, Upload>();
export const uploadsChanged = announcement();

const uploadOf = (draft: Draft): [string, Upload] | undefined =>
  [...uploads].find(([, upload]) => upload.draft === draft);
export const isUploading = (draft: Draft): boolean => !!uploadOf(draft) || draft.files.some((file) => file.uploading);
export const isAnyUploading = (): boolean => uploads.size > 0;

/** Attaches files to what is being written; without paths, the user chooses them. With `isPaste`, the copied picture. */
export async function upload(paths?: readonly string[], isPaste = false): Promise<void> {
  if (!context) return;
  const place = context;
  const draft = draftOf(place.id, threadId);
  if (isUploading(draft)) {
    showStatus('Other files are still on their way. Try again in a moment.', true);
    return;
  }
  const requestId = uid();
  const upload: Upload = { draft, files: new Set(), removed: new Set() };
  uploads.set(requestId, upload);
  uploadsChanged.tell();
  showStatus('');
  try {
    const files = isPaste
      ? await askPlace('paste-image', place, { requestId })
      : await askPlace('upload', place, { requestId, paths });
    if (uploads.has(requestId)) for (const file of files) put(upload, file);
  } catch (error) {
    // What has arrived stays.
    const isLost = ({ id, uploading }: Attachment): boolean => !!uploading && upload.files.has(id);
    if (draft.files.some(isLost)) changeDraft(draft, { files: draft.files.filter((file) => !isLost(file)) });
    if (uploads.has(requestId) && context?.id === place.id) showStatus(sentence(error), true);
  } finally {
    uploads.delete(requestId);
    uploadsChanged.tell();
  }
}

/** To be called with everything that the page hears of uploads. */
export function heardProgress(record: ChatProgress): void {
  const upload = uploads.get(record.requestId);
  if (!upload || 'loaded' in record) return;
  if ('completed' in record) {
    put(upload, record.completed);
    return;
  }
  const { pending, replaces } = record;
  if (replaces && upload.removed.has(replaces)) upload.removed.add(pending.id);
  put(upload, pending, replaces);
}

function put({ draft, files, removed }: Upload, file: Attachment, replaces = file.id): void {
  files.add(file.id);
  if (removed.has(file.id)) return;
  const at = draft.files.findIndex(({ id }) => id === file.id || id === replaces);
  const next = draft.files.filter(({ id }) => id !== file.id && id !== replaces);
  // The service's record doesn't have the pictures of this computer.
  const { preview, videoPreview } = draft.files[at] ?? {};
  const known = { ...(preview && { preview }), ...(videoPreview && { videoPreview }), ...file };
  next.splice(at < 0 ? next.length : at, 0, known);
  changeDraft(draft, { files: next });
}

export function removeFile(draft: Draft, id: string): void {
  const [requestId, upload] = uploadOf(draft) ?? [];
  if (upload?.files.has(id)) upload.removed.add(id);
  const files = draft.files.filter((file) => file.id !== id);
  changeDraft(draft, { files });
  // Nobody waits for what is left of it; the late answer finds nothing to fill.
  if (requestId && upload?.files.size && !files.some((file) => file.uploading)) {
    uploads.delete(requestId);
    uploadsChanged.tell();
  }
}
