// Tools that look around in the user's Dropbox, and upload to folders that were found there.

import { demand, fields, isText } from '../../../../model/reading.ts';
import { type Discovery, type DropboxToolName, dropboxTools, lookIntoDropbox } from '../../../core/sources/dropbox.ts';
import { validatePlan } from '../../../plan/validation.ts';
import type { DropboxListing } from '../../../routes.ts';
import { carryOut } from './board.ts';
import { noteSources, remembering, schema, type Tool, text, withParameters } from './tool.ts';

/** Folders that are there. */
const known = remembering(() => new Set<string>());
/** Dropbox tells no case apart; the root is "" or "/". */
const keyOf = (path: string): string => path.toLowerCase().replace(/\/$/, '');

/** An invented folder is in the answer, too: as one that could not be read. */
function foldersIn(path: unknown, answer: DropboxListing | Discovery): string[] {
  // A plain listing may come without failures, which then counts as none.
  const { entries, failures = [] } = answer as Partial<Discovery> & DropboxListing;
  // An empty folder that exists has no entries and no failures, and is kept. An invented one has
  // no entries but a failure, and is left out. With some entries and some failures, the folder
  // itself still counts as there.
  const isThere = entries.length > 0 || !failures.length;
  return [
    ...(isThere && isText(path) ? [path] : []),
    ...entries.flatMap(({ kind, path }) => (kind === 'folder' ? path : [])),
  ];
}

export const browseDropbox = (name: DropboxToolName): Tool => {
  // The parameter's type admits only the names of Dropbox tools, which is why the result is taken
  // as found.
  const tool = dropboxTools.find((tool) => tool.name === name)!;
  return {
    ...withParameters(tool),
    async use(call) {
      const { at, run, args } = call;
      const answer = await lookIntoDropbox(at.api, tool.name, args);
      // Folders are noted only after the lookup has answered, so one that throws adds nothing.
      // This set is what uploadDropbox checks its destination against.
      for (const folder of foldersIn(args['path'], answer)) known(call).add(keyOf(folder));
      const listing = at.imports.dropbox(run.owner, { ...answer });
      // The sources are taken from the decorated listing, not from the raw answer, because
      // noteSources passes over entries without an importId.
      noteSources(call, (listing['entries'] as object[]).map(fields));
      return listing;
    },
  };
};

export const uploadDropbox: Tool = {
  description:
    'Uploads original files of the open board to a Dropbox folder that the Dropbox tools have found: its path in the cloud, not one on this computer. The originals stay on the board, and other files in the folder are never overwritten.',
  inputSchema: schema({ assetIds: { type: 'array', items: text, maxItems: 200 }, folder: text }, [
    'assetIds',
    'folder',
  ]),
  plan(call) {
    const { assetIds, folder } = call.args;
    const plan = validatePlan({
      summary: 'Upload requested originals to Dropbox',
      actions: [{ kind: 'dropbox-upload', assetIds, folder }],
    });
    // Both sides go through keyOf, so a folder listed as "/Projects/Film" also admits
    // "/projects/film/". The memory belongs to one conversation of one user: a folder found in
    // another has to be looked up again here.
    demand(
      known(call).has(keyOf(String(folder))),
      'Inspect or list the Dropbox destination folder before uploading. Use a real returned cloud path.',
    );
    return plan;
  },
  // Passes through the same check of the folder again right before the upload, and shares the
  // waiting and the stopping of transfers with the other plans.
  use: (call) => carryOut(call, uploadDropbox.plan!(call)),
};
