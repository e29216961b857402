// What the online service lists for imports.

import { post } from '../bridge/route.ts';

export type DriveEntry = { id: string; name: string; url: string; folder: boolean; size?: number; mimeType: string };

/** A folder that somebody shares on Google Drive, page by page. */
export const driveFolder = post('/api/assistant/gmail/drive-list', 'again')<{
  body: { url: string; pageToken?: string | undefined };
  answer: { name: string; entries: DriveEntry[]; nextPageToken?: string };
}>();
