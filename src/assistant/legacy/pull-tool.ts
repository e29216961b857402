// How the model is asked for a project's files: one call that decides about every source that was found.

import { acquisitionKinds, videoQualities } from '../../imports/acquisition-policy.ts';
import { briefSchema } from './brief.ts';

const text = { type: 'string' } as const;
/**
 * Strict mode wants every property listed as required and no others allowed, so the list of names
 * is derived from the properties. The default limit equals the number of sources that an inventory
 * accepts, which leaves room for one decision per source.
 */
const listOf = (properties: Record<string, object>, maxItems = 200) => ({
  type: 'array',
  maxItems,
  items: { type: 'object', properties, required: Object.keys(properties), additionalProperties: false },
});
/**
 * With a limit of 0 the list has to be there but empty, which is how wholePullTool turns notes off
 * when a brief takes their place.
 */
const texts = (maxItems: number) => ({ type: 'array', items: text, maxItems });

const category = {
  ...text,
  description:
    'Use the board section names that the user asked for. Group schedules by purpose, artwork and images together, briefs and specifications together, and video edits and references together.',
};

/**
 * The names are those that parsePull reads from the arguments, so a change here needs one there.
 * wholePullTool spreads this object first and then puts its own excluded over it, and notes too if
 * it needs a brief; the order of the spread matters.
 */
const properties = {
  summary: text,
  files: listOf({ importId: text, category }),
  excluded: listOf({ importId: text, reason: text }),
  references: listOf({ importId: text, category: text, description: text }),
  acquisitionPolicy: {
    type: 'object',
    properties: {
      downloadTypes: { type: 'array', items: { ...text, enum: acquisitionKinds } },
      videoQuality: { ...text, enum: videoQualities },
    },
    required: ['downloadTypes', 'videoQuality'],
    additionalProperties: false,
  },
  notes: texts(8),
  checklists: listOf({ name: text, items: texts(100) }, 3),
};

/**
 * wholePullTool puts its own sentences after this text, so what is said here has to hold for both
 * tools.
 */
const description =
  'Finishes a requested project download with the real import ids of the original files, together with overview and checklist content. Account for every source found: import relevant attachments and edit, download and Slides links, and exclude meeting, signature and unrelated links explicitly with reasons. Downloads run through the native host; explicit previews wait. references carries requested link-only assets, and acquisitionPolicy limits the file types of folder downloads and the quality of videos.';

/**
 * Both tools share one name, so a call alone doesn't tell which of them was offered. Whatever
 * properties are passed become required, which means that a field added to either tool must be
 * filled in by the model.
 */
const toolWith = (description: string, properties: Record<string, object>) => ({
  type: 'function',
  name: 'propose_project_imports',
  description,
  parameters: { type: 'object', properties, required: Object.keys(properties), additionalProperties: false },
  strict: true,
});

/**
 * Here exclusions have no purpose and there is no review list. parsePull reads an absent review as
 * an empty one, and asks for a purpose only when allOriginals is set.
 */
export const pullTool = toolWith(description, properties);

/** For a request that wants everything. */
export const wholePullTool = ({ needsBrief = true, needsCrew = false } = {}) =>
  toolWith(
    `${description} Attempt project review and download pages instead of excluding them for not being direct files: exclusions are only meeting, signature or unrelated references. Write real sourced facts, no placeholders or promises.`,
    {
      ...properties,
      excluded: listOf({
        importId: text,
        reason: text,
        purpose: { ...text, enum: ['meeting', 'signature', 'unrelated'] },
      }),
      review: listOf({
        importId: text,
        category: text,
        reason: {
          ...text,
          description:
            'A real doubt about the source’s relevance or purpose. No question about clearly requested originals or uncertain file counts: large files get their own review.',
        },
      }),
      ...(needsBrief && { notes: texts(0), brief: briefSchema(needsCrew) }),
    },
  );
