// The templates of an account, kept on this computer. Changes of them can be undone with those of the tables.

import { kept } from '../../../page/storage.ts';
import type { StoredTable } from '../../changes/requests.ts';
import { addTemplate, type TableTemplate } from '../../changes/templates.ts';
import type { TableWorkspace } from '../state/workspace.ts';

/**
 * Keeps an account's table templates as one JSON array, under a key that ends in the user's ID.
 * Reading takes the text straight from `kept`, while saving and deleting hand the whole new array
 * to the workspace's `changeSettings`. Both changes read the present array first, so a library
 * that can't be read stops them before anything is written.
 */
const libraryKey = (userId: string): string => `quillfen-table-templates:${userId}`;

/** Fails if it can't be read. */
export function readTemplates(userId: string): readonly TableTemplate[] {
  // An account with nothing kept yet has an empty library. Text that isn't JSON already fails
  // here, other JSON on the next line.
  const library: unknown = JSON.parse(kept(libraryKey(userId)) ?? '[]');
  if (!Array.isArray(library)) throw new Error('Template library could not be read.');
  return library;
}

const store = (workspace: TableWorkspace, library: readonly TableTemplate[]): Promise<void> =>
  workspace.changeSettings(new Map([[libraryKey(workspace.catalog.me), JSON.stringify(library)]]));

export async function saveTemplate(
  workspace: TableWorkspace,
  table: StoredTable,
  name: unknown,
): Promise<TableTemplate> {
  const before = readTemplates(workspace.catalog.me);
  const { library, template } = addTemplate(before, table, name, workspace.catalog);
  // Getting the same array back means that nothing was added, so there is nothing to store.
  if (library !== before) await store(workspace, library);
  return template;
}

export async function deleteTemplate(workspace: TableWorkspace, id: unknown): Promise<{ deleted: true }> {
  const library = readTemplates(workspace.catalog.me);
  // Without this check an unknown ID would filter nothing out, and the deletion would still be
  // reported as done.
  if (!library.some((template) => template.id === id)) throw new Error('Choose a current template ID.');
  await store(
    workspace,
    library.filter((template) => template.id !== id),
  );
  return { deleted: true };
}
