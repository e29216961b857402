// Turns the model's decisions about a project's sources into a plan. Each source is accounted for: what contradicts itself
// becomes a question to the user, and what is missing is refused with a list, for the model to correct.

import {
  type AcquisitionKind,
  type AcquisitionPolicy,
  acquisitionKind,
  narrowedPolicy,
  staysLink,
} from '../../imports/acquisition-policy.ts';
import { docsHost, reviewHost, shortReviewHost } from '../../imports/hosts.ts';
import { demand, type Fields, fields, isList, isOneOf, isText } from '../../model/reading.ts';
import { assetLinks, groupedBy, linkNotes } from '../plan/link-notes.ts';
import type { Action, Plan } from '../plan/plan.ts';
import { validatePlan } from '../plan/validation.ts';
import { briefNotes } from './brief.ts';
import { endsIn, listOf, type Source, type Sources } from './inventory.ts';

/** What the model has written about one source. Any field may be anything. */
type Entry = {
  readonly importId: string;
  readonly category?: string;
  readonly reason?: string;
  readonly purpose?: string;
  readonly description?: string;
};

export type PullOptions = {
  /** The whole project is wanted: nothing may be left out. */
  allOriginals?: boolean;
  /**
   * Adds the notes made from the proposal's brief, between the imports and the other notes.
   */
  brief?: boolean;
  /**
   * Is handed to briefNotes, so it does nothing unless brief is set.
   */
  crew?: boolean;
  /** The mails that were read, by their ids. */
  messages?: ReadonlyMap<string, Fields>;
  /** Kinds of files that the user has asked for; all others stay links. */
  downloadTypes?: readonly AcquisitionKind[] | null;
};

export type SkippedSource = Source & { importId: string; reason: string };

export type PullPlan = Plan & {
  /**
   * Holds the sources that were skipped and also those that stay links without being imported.
   */
  readonly excludedImportIds: readonly string[];
  /**
   * These sources are in doubt, and the user is asked about them.
   */
  readonly reviewSources: readonly { importId: string; reason: string }[];
  readonly acquisitionPolicy: AcquisitionPolicy | null;
};
/**
 * The text stands in for a plan when there is neither a file to import nor a link to keep. What
 * was skipped is told in both cases.
 */
export type Pull = { skippedSources: SkippedSource[] } & ({ plan: PullPlan } | { text: string });

/**
 * Text of nothing but spaces counts as empty.
 */
const isFilled = (value: unknown, longest = Infinity): value is string => isText(value, longest) && !!value.trim();
/**
 * Whatever isn't a list is read as an empty one, so an absent review or policy of the model's
 * needs no case of its own.
 */
const entries = (value: unknown): Entry[] => (isList(value) ? (value.map(fields) as Entry[]) : []);

const purposes = ['meeting', 'signature', 'unrelated'];

/**
 * Settles the decisions step by step, and the order matters: kinds that stay links leave the lists
 * first, then conflicts become questions, then meeting and signature links are taken out of the
 * files. After that decide checks that each source is accounted for, and the actions are built
 * from what is left. Throws where the model has to correct its proposal.
 */
export function parsePull(args: string, sources: Sources, options: PullOptions = {}): Pull {
  const given = fields(JSON.parse(args));
  const { summary, notes, checklists, references: known = [] } = given;
  demand(
    isText(summary, 4000) && isList(given['files']) && isList(given['excluded']) && isList(notes) && isList(checklists),
    'A project pull must include file decisions, exclusions, notes and checklists.',
  );
  demand(isList(known, 200), 'Invalid reference decisions.');
  const policy = narrowedPolicy(given['acquisitionPolicy'], options.downloadTypes ?? null);
  const references = readReferences(entries(known), sources);
  let files = entries(given['files']);
  let excluded = entries(given['excluded']);

  // Files of a kind that wasn't asked for become references, whether the model took or skipped
  // them, unless it called them unrelated. This comes before the conflicts are looked for, so the
  // user isn't asked about a file that stays a link anyway.
  for (const [importId, source] of sources) {
    const file = { name: source.name, url: source.source };
    const isUnrelated = excluded.some((entry) => entry.importId === importId && entry.purpose === 'unrelated');
    if (acquisitionKind(file) === 'other' || !staysLink(file, policy) || isUnrelated) continue;
    // A reference that the model described itself keeps its own category and description.
    if (!references.has(importId))
      references.set(importId, {
        importId,
        category: assetLinks,
        description: 'Production asset retained as a link because it is outside the requested download types.',
      });
    files = without(files, importId);
    excluded = without(excluded, importId);
  }

  const questions = new Map<string, Entry>();
  // A doubt about a source that stays a link needs no answer from the user, so it is added to the
  // description. The others become questions, and for a repeated id the last one counts.
  for (const entry of entries(given['review'])) {
    const reference = references.get(entry.importId);
    if (!reference) questions.set(entry.importId, entry);
    else if (isFilled(entry.reason)) {
      // The cut keeps to the length that readReferences allows for a description.
      const description = `${reference.description} Note: ${entry.reason}`.slice(0, 3000);
      references.set(entry.importId, { ...reference, description });
    }
  }
  const settled = reviewConflicts(files, excluded, sources);
  ({ files, excluded } = settled);
  // Where the model had a question of its own, its category is kept, but the reason is the one
  // that names the conflict.
  for (const question of settled.questions)
    questions.set(question.importId, { ...question, ...questions.get(question.importId), reason: question.reason! });
  for (const { importId, category, reason } of questions.values()) {
    demand(
      sources.has(importId) && isFilled(reason),
      'Review questions must identify a current source and explain the uncertainty.',
    );
    // A source in question is planned as a file until the user decides. Its category may be absent
    // here; importActions refuses that later.
    if (!files.some((file) => file.importId === importId)) files.push({ importId, category: category! });
  }

  // Meeting and signature links can't be imported, whatever the model chose. This runs after the
  // questions have added their files, so those are caught too.
  for (const [importId, { referenceType }] of sources) {
    if (!referenceType || !files.some((file) => file.importId === importId)) continue;
    files = without(files, importId);
    // An exclusion by the model stays as it is; a second one with another reason would be a
    // conflict in decide.
    if (excluded.some((entry) => entry.importId === importId)) continue;
    const reason =
      referenceType === 'meeting'
        ? 'Meeting join URL; retained as a reference instead of downloading a webpage.'
        : 'Email signature homepage; not a project asset.';
    excluded.push({ importId, purpose: referenceType, reason });
  }

  const decided = decide(files, excluded, references, sources, !!options.allOriginals);
  ({ files, excluded } = decided);
  // Comes after decide, which has refused unknown ids, so every exclusion can be looked up in the
  // sources from here on.
  if (options.allOriginals) requireWhole(excluded, sources);
  const skippedSources = excluded.map(({ importId, reason }) => {
    demand(isFilled(reason, 1000), 'Every excluded source needs a reason.');
    return { importId, ...sources.get(importId)!, reason };
  });

  // With no sources, a proposal that names a file or an exclusion has already failed in decide for
  // its unknown ids. This message is for one that names nothing.
  demand(
    sources.size > 0,
    'No current sources were retrieved. Search and read the requested account before proposing downloads or claiming there are no files.',
  );
  // References alone are enough for a plan, since their links are kept in notes.
  if (!files.length && !references.size)
    return { text: `No file imports proposed. Nothing was downloaded.\n${summary}`, skippedSources };

  const { brief, crew = false, messages = new Map() } = options;
  // Taken from the sources and not from the exclusions, so the join links are noted however the
  // model decided about them.
  const meetings = [...sources.values()].filter(({ referenceType }) => referenceType === 'meeting');
  // The set drops a join link that several sources share.
  const meetingNote = ['Meeting join links (references, not files)', ...new Set(meetings.map(({ source }) => source))];
  const links = [...references.values()].map(({ importId, category, description }) => {
    const { name, source: url } = sources.get(importId)!;
    return { category: category!, name, description: description!, url };
  });
  const kept = groupedBy(links, ({ category }) => category);
  const texts = [...notes, ...(meetings.length ? [meetingNote.join('\n')] : []), ...linkNotes(kept)];
  // Imports come first, then the brief, the notes and the checklists. The type is unknown because
  // notes and checklists are still as the model wrote them; validatePlan has to take them before
  // they count as actions.
  const actions: unknown[] = [
    ...importActions(files),
    ...(brief ? briefNotes(given['brief'], messages, { crew }) : []),
    ...texts.map((text) => ({ kind: 'note', text })),
    ...checklists.map(fields).map(({ name, items }) => ({ kind: 'checklist', name, items })),
  ];
  // A source may be both a reference and a file. It is imported then, and so isn't listed among
  // the excluded.
  const imported = new Set(files.map(({ importId }) => importId));
  return {
    plan: {
      ...validatePlan({ summary, actions }),
      excludedImportIds: [
        ...excluded.map(({ importId }) => importId),
        ...[...references.keys()].filter((importId) => !imported.has(importId)),
      ],
      reviewSources: [...questions.values()].map(({ importId, reason }) => ({ importId, reason: reason! })),
      acquisitionPolicy: policy,
    },
    skippedSources,
  };
}

/**
 * Takes out all entries for the source, repeated ones included, and leaves the given list
 * unchanged.
 */
const without = (list: readonly Entry[], importId: string): Entry[] =>
  list.filter((entry) => entry.importId !== importId);

function readReferences(list: readonly Entry[], sources: Sources): Map<string, Entry> {
  const references = new Map<string, Entry>();
  for (const entry of list) {
    const { importId, category, description } = entry;
    // A second reference to the same source is refused, whereas equal file decisions may repeat.
    demand(
      sources.has(importId) && isFilled(description, 3000) && isFilled(category, 80) && !references.has(importId),
      'References need a current source, category and description.',
    );
    references.set(importId, entry);
  }
  return references;
}

/** One decision for each source: where the model has several, the user is asked, and the rest goes on. */
function reviewConflicts(files: Entry[], excluded: Entry[], sources: Sources) {
  // First brings several exclusions of one source down to one. If the purposes agree, or the
  // source's type is known, they merge: "Not needed." and "Too old." become "Not needed. Too old."
  // If the purposes differ, the source is put among the files as well, so that the loop below
  // finds it torn and asks.
  for (const [importId, { referenceType }] of sources) {
    const exclusions = excluded.filter((entry) => entry.importId === importId);
    if (exclusions.length < 2) continue;
    const [first] = exclusions;
    if (referenceType || new Set(exclusions.map(({ purpose }) => purpose)).size === 1) {
      // The cut matches the longest reason that parsePull accepts for an exclusion.
      const reason = [...new Set(exclusions.map(({ reason }) => reason))].join(' ').slice(0, 1000);
      const purpose = referenceType ?? first!.purpose;
      excluded = [...without(excluded, importId), { ...first!, ...(purpose && { purpose }), reason }];
    } else if (!files.some((file) => file.importId === importId))
      files = [...files, { importId, category: 'Source Assets' }];
  }

  const questions: Entry[] = [];
  // Makes a question of each source that is both taken and skipped, or taken into several groups.
  // It stays a file in the first group named, and its exclusions go.
  for (const [importId, { referenceType }] of sources) {
    const chosen = files.filter((file) => file.importId === importId);
    const [first] = chosen;
    const isExcluded = excluded.some((entry) => entry.importId === importId);
    const isTorn = isExcluded || new Set(chosen.map(({ category }) => category)).size > 1;
    // A torn source whose first category is blank or too long can't be put into the question. Its
    // entries stay as they are, and decide refuses them as conflicting.
    if (referenceType || !first || !isTorn || !isFilled(first.category, 80)) continue;
    files = [...without(files, importId), first];
    excluded = without(excluded, importId);
    const what = isExcluded ? 'both included and skipped this source' : 'assigned this source to more than one group';
    const reason = `The Assistant ${what}. Include it in ${first.category} or skip it? Other files can proceed.`;
    questions.push({ importId, category: first.category, reason });
  }
  return { files, excluded, questions };
}

type Decision = { readonly kind: 'file' | 'exclusion'; readonly entry: Entry };

/** Each source is decided once in the answer. Refuses what can't be: the model gets a list of it. */
function decide(
  files: readonly Entry[],
  excluded: readonly Entry[],
  references: ReadonlyMap<string, Entry>,
  sources: Sources,
  allOriginals: boolean,
): { files: Entry[]; excluded: Entry[] } {
  const decisions = new Map<string, Decision>();
  const problems: object[] = [];
  const all = [
    ...files.map((entry): Decision => ({ kind: 'file', entry })),
    ...excluded.map((entry): Decision => ({ kind: 'exclusion', entry })),
  ];
  // The first decision for a source stands. An equal one after it is ignored and a different one
  // is a problem, so a model that repeats itself isn't refused.
  for (const decision of all) {
    const { importId } = decision.entry;
    const before = decisions.get(importId);
    if (!sources.has(importId)) problems.push({ kind: 'unknown', importId });
    else if (!before) decisions.set(importId, decision);
    else if (isOther(before, decision)) problems.push({ kind: 'conflicting', importId, decisions: [before, decision] });
  }
  // Keeping a link outranks skipping it. A file decision stays, so a source can be both imported
  // and referenced.
  for (const importId of references.keys())
    if (decisions.get(importId)?.kind === 'exclusion') decisions.delete(importId);

  const missing = [...sources.keys()].filter((importId) => !decisions.has(importId) && !references.has(importId));
  // Emptying the list while taking from it is what keeps the check below from refusing these
  // sources. Unknown and conflicting ids are still refused in a whole pull.
  if (allOriginals) for (const importId of missing.splice(0)) decisions.set(importId, own(importId, sources));
  if (problems.length + missing.length) {
    const count = (kind: string) => problems.filter((problem) => fields(problem)['kind'] === kind).length;
    // The error also carries the problems, the missing ids and the current sources as data, so
    // that whoever catches it can give the model more than the sentence. One decision for five
    // sources reads as 0 unknown, 0 conflicting and 4 missing.
    throw Object.assign(
      new Error(
        `The file proposal contains ${count('unknown')} unknown source IDs, ${count('conflicting')} conflicting decisions and ${missing.length} missing sources. Account for every discovered attachment/link using the current source inventory.`,
      ),
      { sourceDecisions: { problems, missing, currentSources: listOf(sources) } },
    );
  }
  const those = (kind: Decision['kind']) =>
    [...decisions.values()].filter((decision) => decision.kind === kind).map(({ entry }) => entry);
  return { files: those('file'), excluded: those('exclusion') };
}

/**
 * Compares what matters for the kind: the group of a file, or the reason and purpose of an
 * exclusion. Two exclusions that differ only in wording are therefore different; reviewConflicts
 * has to merge them beforehand.
 */
const isOther = (a: Decision, b: Decision): boolean =>
  a.kind !== b.kind ||
  (a.kind === 'file'
    ? a.entry.category !== b.entry.category
    : a.entry.reason !== b.entry.reason || a.entry.purpose !== b.entry.purpose);

/** What the model has forgotten in a whole pull is decided here. */
function own(importId: string, sources: Sources): Decision {
  const { name, source, referenceType: purpose } = sources.get(importId)!;
  // A source without a name is sorted by its address.
  if (!purpose) return { kind: 'file', entry: { importId, category: categoryOf(name || source) } };
  const reason = `Verified ${purpose} reference, not a downloadable project original.`;
  return { kind: 'exclusion', entry: { importId, purpose, reason } };
}

/**
 * The first match wins, so the order decides: "Lobby schedule.pdf" goes to Schedules, though a pdf
 * would otherwise go to Briefs & Specs.
 */
function categoryOf(name: string): string {
  if (/schedule|timeline|calendar/i.test(name)) return 'Schedules';
  // The slashes around the short host make it match as a whole, not as the end of a longer host
  // name.
  if (name.includes(reviewHost) || name.includes(`//${shortReviewHost}/`) || endsIn(name, 'mp4|mov|m4v|webm'))
    return 'Edits & References';
  if (endsIn(name, 'png|jpe?g|gif|webp|svg')) return 'Artwork';
  if (endsIn(name, 'pdf') || name.includes(docsHost)) return 'Briefs & Specs';
  return 'Source Assets';
}

function requireWhole(excluded: readonly Entry[], sources: Sources): void {
  // Here a purpose is needed, which the tool for ordinary pulls doesn't ask for.
  demand(
    excluded.every(({ purpose }) => isOneOf(purpose, purposes)),
    'Project download/review pages must be attempted; exclude only meeting, signature or unrelated reference links.',
  );
  // Even an accepted purpose doesn't let a required source be left out.
  demand(
    !excluded.some(({ importId }) => sources.get(importId)!.required),
    'Every email attachment and direct project file/deck must be included in files for this complete pull. Do not silently exclude schedules, artwork, PDFs or edits.',
  );
}

function importActions(files: readonly Entry[]): Action[] {
  // Categories are checked this late because files also come from questions, which may lack one.
  demand(
    files.every(({ category }) => isFilled(category, 80)),
    'Choose a category for every imported original.',
  );
  // Makes one action for each category: pdf and font, both under Briefs, become one import with
  // the two ids.
  return [...groupedBy(files, ({ category }) => category!)].map(([category, list]) => ({
    ...{ kind: 'import-media', category },
    importIds: list.map(({ importId }) => importId),
  }));
}
