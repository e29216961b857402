// The files that a proposal would bring, before anything is downloaded.

import { docsHost, reviewHost, shortReviewHost } from '../../../imports/hosts.ts';
import { make } from '../../../page/elements.ts';
import { endsIn } from '../inventory.ts';
import type { ImportPreview } from '../requests.ts';

const documents = ['presentation', 'document', 'spreadsheets'].map((kind) => `${docsHost}/${kind}`);

/**
 * The order decides: a PDF or a document of `docsHost` is named first, then a review link or a
 * video, and what is left is a plain file.
 */
function markOf(name: string): string {
  const text = name.toLowerCase();
  if (endsIn(text, 'pdf') || documents.some((place) => text.includes(place))) return 'PDF';
  const isReview = [reviewHost, `//${shortReviewHost}/`].some((host) => text.includes(host));
  return isReview || endsIn(text, 'mp4|mov|webm|m4v') ? '▶' : 'FILE';
}

/** A link is named by the file that it leads to. */
function titleOf(name: string): string {
  if (!/^https:\/\//i.test(name)) return name;
  // Both `new URL` and `decodeURIComponent` throw on malformed input, such as a lone "%"; the name
  // is then shown as it came.
  try {
    const { hostname, pathname } = new URL(name);
    if (hostname === docsHost) return 'Google deck · PDF export';
    // Takes the last part of the path that isn't empty, so a slash at the end does no harm:
    // ".../Oak%20offer.pdf?dl=1" gives "Oak offer.pdf". A bare host gives its own name.
    return decodeURIComponent(pathname.split('/').findLast(Boolean) ?? hostname);
  } catch {
    return name;
  }
}

export function filePreview(files: readonly ImportPreview[]): HTMLElement {
  const rows = files.map(({ name, source, reviewReason }) => {
    // `||` and not `??`, as the name can be an empty string.
    const text = name || 'Project file';
    const mark = make('span', { className: 'assistant-file-mark', ariaHidden: 'true' }, markOf(text));
    const title = make('span', { className: 'one-line', dir: 'auto' }, titleOf(text));
    const row = make('div', { className: 'assistant-file', title: source || name }, mark, title);
    if (reviewReason) row.append(make('small', {}, `Review needed: ${reviewReason}`));
    return row;
  });
  return make('div', { className: 'assistant-files' }, make('strong', {}, `${files.length} download sources`), ...rows);
}
