// Puts the imports together: what downloads, what reads documents, and how the user is asked.

import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { registerAsset } from '../../../media/core/assets.ts';
import type { AssistantProgress, ImportService } from '../../imported.ts';
import type { AssistantParts } from '../parts.ts';
import { downloader } from './downloads.ts';
import { importService } from './import.ts';
import { pdfInspector } from './pdf.ts';
import { fileReviews } from './review.ts';

type Given = {
  progress(news: AssistantProgress): void;
  /** While the user looks at files, and after. */
  pause(): void;
  resume(): void;
};

/**
 * Wires the parts without starting an import: downloads, PDF inspection and the file review are
 * handed to the import service as functions, and it calls them when a run needs them.
 */
export function startImports(parts: AssistantParts, { progress, pause, resume }: Given): ImportService {
  const { host, app, profile, session, getWindow, read } = parts;
  const { api } = session;
  // The downloader and the import service get the same folder. A run measures the staged bytes
  // before it downloads, so that limit only holds if both mean one place.
  const dir = join(profile, 'media-cache/assistant-imports');
  const shares = {
    openPrivately: host.openPrivately,
    // A function, so the script is read from disk when it is called and not at startup.
    reader: () => readFileSync(join(app, 'imports/share-reader.js'), 'utf8'),
  };
  const review = fileReviews(host);
  return importService({
    ...{ api, dir, progress, registerAsset },
    download: downloader({ api, shares, dir, progress }),
    inspectPdf: pdfInspector(read),
    async reviewFiles(files) {
      pause();
      progress({ stage: 'Waiting for your file choice' });
      try {
        // The parent window is looked up at this moment, not when the service is built.
        return await review(getWindow(), files);
      } finally {
        // Runs even when the review rejects; otherwise a failed window would leave the caller
        // paused. The rejection itself still reaches the run.
        resume();
      }
    },
  });
}
