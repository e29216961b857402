/*
 * Checks how a model's proposal becomes a plan, and how a written brief becomes notes. The pull
 * tests fill an inventory from one mail, lay a few decisions over an otherwise empty proposal and
 * pass it to parsePull as JSON, as a model would send it. The brief tests change single sections
 * of a brief that is otherwise unknown, with a fixed date. Refusals are matched by part of their
 * message, so rewording a message in the code can break a test.
 */
import { expect, test } from 'vitest';
import type { Fields } from '../../model/reading.ts';
import { briefNotes } from './brief.ts';
import { sourceInventory } from './inventory.ts';
import { type PullOptions, parsePull } from './pull.ts';

/**
 * Five sources, of which two are not project files: the meeting link, and the homepage, whose
 * domain is that of the sender. The tests rely on the order in which they stand here.
 */
const mail = {
  id: 'a1',
  headers: [{ name: 'From', value: 'Mara <mara@lamps.example>' }],
  attachments: [{ importId: 'pdf', name: 'Brief.pdf' }],
  links: [
    { importId: 'edit', url: 'https://f.io/abc' },
    { importId: 'call', url: 'https://meet.google.com/x' },
    { importId: 'home', url: 'https://www.lamps.example/' },
    { importId: 'font', url: 'https://files.example/Brass.otf' },
  ],
};

/**
 * The empty lists satisfy the check of the proposal's shape, so a test names only the decisions
 * that it is about.
 */
function pull(decisions: Fields, options: PullOptions = {}, found: Fields = mail) {
  const { sources, add } = sourceInventory();
  add(found);
  const all = { summary: 'Lamps', files: [], excluded: [], notes: [], checklists: [], ...decisions };
  return parsePull(JSON.stringify(all), sources, options);
}
const file = (importId: string, category = 'Briefs') => ({ importId, category });
const skip = (importId: string, purpose = 'unrelated') => ({ importId, purpose, reason: 'Not needed.' });
const planOf = (...given: Parameters<typeof pull>) => {
  const result = pull(...given);
  // Shows the text that came in place of a plan as the reason for the failure, and narrows the
  // type for the line below.
  if (!('plan' in result)) throw new Error(result.text);
  return { ...result.plan, skipped: result.skippedSources };
};

test('a whole pull has a decision for each source, those that the model forgot included', () => {
  // The model takes the homepage as a file and says nothing of the other four. The homepage is
  // moved to the exclusions, and decide fills in the rest.
  const plan = planOf({ files: [file('home')] }, { allOriginals: true });
  const imports = plan.actions.filter(({ kind }) => kind === 'import-media');
  expect(imports.map(({ category, importIds }) => [category, importIds])).toEqual([
    ['Briefs & Specs', ['pdf']],
    ['Edits & References', ['edit']],
    ['Source Assets', ['font']],
  ]);
  // The homepage comes first because it was moved before decide added the forgotten meeting link.
  expect(plan.skipped.map(({ importId, reason }) => [importId, reason])).toEqual([
    ['home', 'Email signature homepage; not a project asset.'],
    ['call', 'Verified meeting reference, not a downloadable project original.'],
  ]);
  expect(plan.actions.at(-1)).toEqual({
    kind: 'note',
    text: 'Meeting join links (references, not files)\nhttps://meet.google.com/x',
  });
});

// The first case decides one of five sources, hence 4 missing. The second needs allOriginals,
// which fills in the missing ones and leaves the unknown id as the sole problem. The skipped
// attachment has a purpose that is accepted, so it is refused for being required.
test.each([
  ['forgets sources', { files: [file('pdf')] }, {}, '0 unknown source IDs, 0 conflicting decisions and 4 missing'],
  ['invents one', { files: [file('x')] }, { allOriginals: true }, '1 unknown source IDs'],
  ['skips an attachment', { excluded: [skip('pdf')] }, { allOriginals: true }, 'Every email attachment'],
  ['skips without a purpose', { excluded: [skip('font', 'boring')] }, { allOriginals: true }, 'must be attempted'],
  ['asks about nothing', { review: [{ importId: 'pdf', category: 'A', reason: ' ' }] }, {}, 'Review questions'],
])('refuses a proposal that %s', (_, decisions, options, sentence) => {
  expect(() => pull(decisions, options)).toThrow(sentence);
});

test('what the model both takes and skips is asked of the user, and the rest goes on', () => {
  // The pdf is both taken and skipped. The edit is skipped twice for different purposes, which
  // counts as a doubt too, though no file entry names it.
  const rest = { excluded: [skip('pdf'), skip('edit', 'meeting'), skip('edit')], files: [file('pdf'), file('font')] };
  const { reviewSources, excludedImportIds } = planOf(rest, { allOriginals: true });
  expect(reviewSources.map(({ importId, reason }) => [importId, reason.slice(0, 48)])).toEqual([
    ['pdf', 'The Assistant both included and skipped this sou'],
    ['edit', 'The Assistant both included and skipped this sou'],
  ]);
  // Neither torn source is excluded, as both stay in the plan while the user is asked. The two
  // that are left were forgotten by the model and decided by their type.
  expect(excludedImportIds).toEqual(['call', 'home']);
});

test('kinds of files that nobody asked for stay links, in notes of twenty', () => {
  // One more than a note holds, so that a second note has to be started.
  const links = Array.from({ length: 21 }, (_, n) => ({ importId: `f${n}`, url: `https://files.example/${n}.otf` }));
  const plan = planOf({ files: [file('f0')] }, { downloadTypes: ['document', 'video'] }, { links });
  const notes = plan.actions.map(({ text }) => String(text));
  expect(notes.map((text) => text.match(/\.otf —/g)?.length)).toEqual([20, 1]);
  // The font that the model chose as a file is among them: the requested kinds outrank its choice.
  expect(plan.excludedImportIds).toHaveLength(21);
});

test('without sources there is nothing to propose, and too many are refused', () => {
  expect(() => pull({}, {}, {})).toThrow('No current sources were retrieved.');
  const { add } = sourceInventory();
  // One more than the limit.
  const links = Array.from({ length: 201 }, (_, n) => ({ importId: `f${n}`, url: `https://files.example/${n}` }));
  expect(() => add({ links })).toThrow('More than 200 sources found.');
});

/**
 * Admitting that something isn't known passes without a source, while a stated fact needs one.
 */
const unknown = { text: 'This was not specified anywhere in the mails that were read.', sourceEmailIds: [] };
const sections = ['overview', 'scope', 'responsibilities', 'deliverables', 'schedule', 'meetings', 'questions'];
/**
 * Every section is present, so a refusal can be put down to the one that a test changes.
 */
const brief = (changed: Fields) => ({ ...Object.fromEntries(sections.map((name) => [name, unknown])), ...changed });
const written = (text: string, ...sourceEmailIds: string[]) => ({ text, sourceEmailIds });
/**
 * The date is fixed because the check of upcoming meetings compares with it. One mail, a1, counts
 * as read.
 */
const notesOf = (changed: Fields, now = '2026-12-20T12:00:00Z') =>
  briefNotes(brief(changed), new Map([['a1', { url: 'https://mail.example/a1' }]]), {}, new Date(now));

test('a brief cites the mails that were read', () => {
  // The id is given twice, and its link is expected once.
  const [first] = notesOf({ overview: written('Three lamps in brass for the lobby.', 'a1', 'a1') });
  expect(first!['text']).toBe(
    'Project overview\n\nThree lamps in brass for the lobby.\n\nSource emails:\nhttps://mail.example/a1',
  );
});

// In turn: too little content, a placeholder, no source, a source that wasn't read, and a meeting
// one day before the fixed date.
test.each([
  [{ scope: written('Three lamps, in brass, for a lobby', 'a1') }, 'Write substantive content for Project scope'],
  [{ scope: written('Refer to the overview for all that this includes.', 'a1') }, 'Replace placeholder text'],
  [{ scope: written('Three lamps in brass for the lobby.') }, 'Cite source emails for Project scope'],
  [{ scope: written('Three lamps in brass for the lobby.', 'b2') }, 'Brief citations must use messages read'],
  [{ meetings: written('The upcoming review is on December 19.', 'a1') }, 'A meeting dated December 19, 2026'],
])('a brief with %j is refused', (changed, sentence) => {
  expect(() => notesOf(changed)).toThrow(sentence);
});

// The day itself still counts as upcoming, and a January without a year is taken as the next one,
// not the one eleven months ago. The length is one note for each of the seven sections.
test.each(['December 20', 'January 5', 'March 2027'])('in December, a meeting may be upcoming in %s', (date) => {
  expect(notesOf({ meetings: written(`The upcoming review: ${date}, at noon.`, 'a1') })).toHaveLength(7);
});
