// Warns before a table becomes too large to be stored, and lets the user keep a copy of it.

import { button } from '../../../page/dialog.ts';
import { make } from '../../../page/elements.ts';
import { kept } from '../../../page/storage.ts';
import { tableRequestBytes } from '../../validation/sizes.ts';
import { isOpen, place, state, tablesChanged } from '../state/tables.ts';

/** The largest table that can be sent. */
const tableRequestLimit = 2 ** 21;
const patience = 1000;

export function capacity(): HTMLElement {
  const size = make('span', { title: 'Full table size, including fields and records' });
  const element = make(
    'span',
    { className: 'project-capacity muted', hidden: true },
    size,
    button('Export table draft', exportDraft, { className: 'small' }),
  );
  let timer = 0;
  // Writing a large table as text takes longer than a frame.
  tablesChanged.hear(() => {
    clearTimeout(timer);
    timer = window.setTimeout(() => {
      const bytes = isOpen && state?.table ? tableRequestBytes(state.table, state.revision) : 0;
      // An earlier version may have left a draft.
      element.hidden = !bytes || (bytes <= 0.8 * tableRequestLimit && kept(`table-draft:${place!.key}`) === null);
      size.textContent = `${(bytes / 2 ** 20).toFixed(2)} / 2 MiB sync capacity`;
    }, patience);
  });
  return element;
}

function exportDraft(): void {
  const { table } = state!;
  const url = URL.createObjectURL(new Blob([JSON.stringify(table, null, 2)], { type: 'application/json' }));
  make('a', { href: url, download: `${table!.name || 'Table'}-draft.json` }).click();
  setTimeout(() => URL.revokeObjectURL(url), 1000);
}
