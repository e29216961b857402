// Saves a table as a CSV file of the user's choice.

import { writeFile } from 'node:fs/promises';
import { basename, join } from 'node:path';
import { fileNameWith } from '../../boards/archive.ts';
import { saveWhole } from '../../core/unfinished.ts';
import { documentsFolder } from '../../core/user-folders.ts';
import { fields, isText } from '../../model/reading.ts';
import type { Dialogs } from '../../platform/host.ts';

const longest = 4 * 1024 * 1024;

/**
 * basename leaves only the last part of a path, so '../../Plan: May.csv' is proposed as a name
 * directly in the documents folder.
 */
const fileName = (name: unknown): string => fileNameWith('-', basename(isText(name) ? name : '')) || 'Table.csv';

/** Answers false when the user cancels. */
export async function exportTableCsv(dialogs: Dialogs, table: unknown): Promise<boolean> {
  const { name, text } = fields(table);
  // Checked before the dialog opens, so that nobody chooses a place for a text that is then
  // refused.
  if (!isText(text, longest)) throw new Error('Invalid table export.');
  const path = await dialogs.save({
    title: 'Export table as CSV',
    path: join(await documentsFolder(), fileName(name)),
    filters: [{ name: 'CSV table', extensions: ['csv'] }],
  });
  if (!path) return false;
  // With wx the write fails if something is already at the temporary path, instead of overwriting
  // it.
  await saveWhole(path, (temporary) => writeFile(temporary, text, { flag: 'wx' }));
  return true;
}
