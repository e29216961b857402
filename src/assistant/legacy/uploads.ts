// Sends originals of the board to folders of the user's Dropbox: how the model proposes it, and what the user sees of it.

import { demand, type Fields, fields, isList } from '../../model/reading.ts';
import type { Asset } from '../../model/scene.ts';
import type { Plan } from '../plan/plan.ts';
import { validatePlan } from '../plan/validation.ts';

const text = { type: 'string' } as const;

/**
 * Each object lists all its properties as required and allows no others, which strict function
 * schemas demand. A new property has to be added to `required` too.
 */
export const uploadTool = {
  type: 'function',
  name: 'propose_dropbox_uploads',
  description:
    'Proposes uploading existing board originals to exact existing Dropbox folders. This is a proposal only and transfers nothing itself. It takes asset ids, never board item ids.',
  parameters: {
    type: 'object',
    properties: {
      summary: text,
      uploads: {
        type: 'array',
        minItems: 1,
        maxItems: 40,
        items: {
          type: 'object',
          properties: {
            assetIds: { type: 'array', items: text, minItems: 1, maxItems: 200 },
            folder: {
              ...text,
              description: 'The exact absolute path of an existing Dropbox folder, or the empty string for the root.',
            },
          },
          required: ['assetIds', 'folder'],
          additionalProperties: false,
        },
      },
    },
    required: ['summary', 'uploads'],
    additionalProperties: false,
  },
  strict: true,
} as const;

/** The plan that the tool's arguments mean. */
export function parseUploads(args: string): Plan {
  // Text that isn't JSON throws a SyntaxError here, before the friendlier demand below is reached.
  const { summary, uploads } = fields(JSON.parse(args));
  demand(isList(uploads) && uploads.length > 0, 'Choose board originals and a destination folder for the upload.');
  // Each upload becomes one action of its own, and only these two fields are taken over: `{
  // assetIds: ['a1'], folder: '' }` gives `{ kind: 'dropbox-upload', assetIds: ['a1'], folder: ''
  // }`.
  const actions = uploads.map(fields).map(({ assetIds, folder }) => ({ kind: 'dropbox-upload', assetIds, folder }));
  return validatePlan({ summary, actions });
}

export type UploadPreview = { name: string; folder: string };

/** Each file with its destination. `context` is what the model was told of the board. */
export function previewUploads(
  { actions }: Plan,
  context: Fields,
  getAsset: (id: string) => Pick<Asset, 'name'> | undefined,
): UploadPreview[] {
  // A plan without uploads has an empty preview and is no error. A mixed one is refused: two
  // uploads and a note are 2 against 3 actions.
  const uploads = actions.filter(({ kind }) => kind === 'dropbox-upload');
  if (!uploads.length) return [];
  demand(uploads.length === actions.length, 'Propose Dropbox uploads separately from board edits.');
  const items = isList(context['items']) ? context['items'].map(fields) : [];
  // Items without an original are left out. Several items with the same original leave one entry,
  // under the name of the last.
  const available = new Map(items.flatMap(({ assetId, name }) => (assetId ? [[assetId, name] as const] : [])));
  const seen = new Set<string>();
  return uploads.flatMap(({ assetIds, folder }) =>
    (assetIds as string[]).map((id) => {
      // One unknown id fails the whole preview, so no partial list is shown. The error carries the
      // ids that would have been accepted, with their names, for another attempt.
      if (!available.has(id))
        throw Object.assign(
          new Error('Use board context and copy the exact assetId for each upload; board item ids are not assetIds.'),
          { availableUploads: [...available].map(([assetId, name]) => ({ assetId, name })) },
        );
      // `seen` is shared by all uploads of the plan, so a repeat is found within one list of ids
      // as well as across two folders.
      demand(!seen.has(id), 'Each original can appear only once in an upload proposal.');
      seen.add(id);
      const asset = getAsset(id);
      // Being named in the context isn't enough: `getAsset` must know the original too.
      demand(!!asset, 'An upload original is unavailable on this computer.');
      // The name comes from the asset and not from the board item, so an item "Lamp" can show as
      // "Lamp.png". The root, an empty string in the plan, is shown as "/".
      return { name: asset.name, folder: (folder as string) || '/' };
    }),
  );
}
