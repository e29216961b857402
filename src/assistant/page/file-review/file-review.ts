// Asks which of some large or doubtful files the assistant may bring.

import { byId, make } from '../../../page/elements.ts';

const files = await fileReview.config();
/**
 * In the order of the files, so that the same index finds a file's box below.
 */
const boxes = files.map(({ id }) => make('input', { type: 'checkbox', value: id }));

byId('files').append(
  ...files.map(({ name, size, reason, source }, at) => {
    // Counts 1,048,576 bytes as one MB: 5,767,168 bytes are 5.5 and show as 6 MB. A size of zero
    // counts as unknown.
    const known = size ? `${Math.round(size / 1_048_576)} MB` : 'Size unknown';
    const why = reason || 'Large original; a smaller review download was not identified.';
    const details = make('small', {}, `${known} · ${why}`, ...(source ? [make('br'), source] : []));
    const title = make('strong', { className: 'one-line' }, name || 'Project file');
    return make('label', { className: 'review-file' }, boxes[at]!, title, details);
  }),
);
byId('skip').addEventListener('click', () => answer([]));
// An unchecked box gives an empty list, which flatMap drops; with none checked the answer equals
// skipping.
byId('include').addEventListener('click', () => answer(boxes.flatMap((box) => (box.checked ? box.value : []))));
addEventListener('keydown', (event) => {
  if (event.key === 'Escape') answer([]);
});

function answer(ids: string[]): void {
  void fileReview.answer(ids);
}
