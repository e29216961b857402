// What is known of a project, in sections that name the mails they come from. Each becomes a note on the board.

import { demand, type Fields, fields, isList, isObject, isText } from '../../model/reading.ts';
import type { Action } from '../plan/plan.ts';

/**
 * The keys are the property names that the model fills in, and their order here is the order of
 * the notes.
 */
const headings = {
  overview: 'Project overview',
  scope: 'Project scope',
  responsibilities: 'Your responsibilities',
  deliverables: 'Deliverables and formats',
  schedule: 'Schedule and milestones',
  meetings: 'Meetings and important links',
  questions: 'Dependencies and outstanding questions',
  crew: 'Crew & Contacts',
} as const;
type Section = keyof typeof headings;

/**
 * Both the schema and briefNotes take their sections from here, so the two must be given the same
 * answer about the crew.
 */
const sectionsFor = (hasCrew: boolean): Section[] =>
  (Object.keys(headings) as Section[]).filter((name) => hasCrew || name !== 'crew');

/**
 * Sets no length for `text`; briefNotes checks that when the brief arrives.
 */
const section = {
  type: 'object',
  properties: {
    text: { type: 'string' },
    sourceEmailIds: { type: 'array', items: { type: 'string' }, maxItems: 40 },
  },
  required: ['text', 'sourceEmailIds'],
  additionalProperties: false,
} as const;

export const briefSchema = (hasCrew = false) => ({
  type: 'object',
  properties: Object.fromEntries(sectionsFor(hasCrew).map((name) => [name, section])),
  required: sectionsFor(hasCrew),
  additionalProperties: false,
});

type Messages = ReadonlyMap<string, Fields>;

/** `messages` are those that were read: nothing else can be cited. */
export function briefNotes(brief: unknown, messages: Messages, { crew = false } = {}, now = new Date()): Action[] {
  demand(
    isObject(brief),
    'Provide the actual project brief, scope, responsibilities, deliverables, schedule, meetings and questions—not promises to create them.',
  );
  return sectionsFor(crew).map((name) => {
    const heading = headings[name];
    const { text, sourceEmailIds: cited } = fields(brief[name]);
    // Counted without surrounding spaces: 34 characters are refused, 35 pass.
    demand(
      isText(text, 10_000) && text.trim().length >= 35 && isList(cited),
      `Write substantive content for ${heading}; explicitly state missing information.`,
    );
    demand(!placeholder.test(text.trim()), `Replace placeholder text in ${heading} with actual sourced project facts.`);
    // An empty list of sources is accepted only where the text itself says that something is
    // missing, as in "not specified".
    demand(
      cited.length > 0 || saysMissing.test(text),
      `Cite source emails for ${heading}, or clearly mark the information as unspecified.`,
    );
    if (name === 'meetings') requireToCome(text, now);
    // Repeated ids are dropped and the first order is kept. A message without a URL is cited as
    // "Email" and its id.
    const sources = [...new Set(cited)].map((id) => {
      const message = messages.get(id as string);
      demand(!!message, 'Brief citations must use messages read in this project scan.');
      return message['url'] || `Email ${id}`;
    });
    const citations = sources.length ? ['', 'Source emails:', ...sources] : [];
    return { kind: 'note', text: [heading, '', text, ...citations].join('\n') };
  });
}

const placeholder = /^(?:files include all|board groups will include|refer to (?:the )?overview)/i;
const saysMissing =
  /not specified|not found|not provided|unclear|unknown|no (?:unresolved|outstanding|open|additional) questions|no (?:upcoming|confirmed|specific)/i;

/**
 * The position is the month as Date.UTC counts it, from 0: "September" is cut to "sep" and gives
 * 8.
 */
const months = ['jan', 'feb', 'mar', 'apr', 'may', 'jun', 'jul', 'aug', 'sep', 'oct', 'nov', 'dec'];
/**
 * Takes the nearest month and day within 200 characters after "upcoming". The `(?!\d)` keeps
 * "March 2025" from being read as 20 March. The `g` flag is required by matchAll.
 */
const upcoming =
  /upcoming[\s\S]{0,200}?\b(jan(?:uary)?|feb(?:ruary)?|mar(?:ch)?|apr(?:il)?|may|june?|july?|aug(?:ust)?|sep(?:tember)?|oct(?:ober)?|nov(?:ember)?|dec(?:ember)?)\s+(\d{1,2})(?!\d)(?:st|nd|rd|th)?(?:,?\s*(20\d\d))?/gi;

const halfYear = 183 * 24 * 3600 * 1000;

/** Refuses meetings that are called upcoming and have been. A day ends with the zone five hours behind UTC. */
function requireToCome(text: string, now: Date): void {
  for (const [, month, day, given] of text.matchAll(upcoming)) {
    // Hour 28 runs over into the next day: a meeting on 5 March ends on 6 March at 04:59:59 UTC.
    const endIn = (year: number): number =>
      Date.UTC(year, months.indexOf(month!.slice(0, 3).toLowerCase()), Number(day), 23 + 5, 59, 59);
    // Without a year, the current one is tried first. On 20 December 2025, "January 10" would lie
    // some 343 days back, more than half a year, and so becomes 2026. "November 10" lies about 39
    // days back, stays in 2025 and is refused.
    let year = Number(given) || now.getFullYear();
    // In December, January is the next one.
    if (!given && now.getTime() - endIn(year) > halfYear) year++;
    demand(
      endIn(year) >= now.getTime(),
      `A meeting dated ${month} ${day}, ${year} is in the past; do not label it upcoming. Keep past and upcoming meetings separate.`,
    );
  }
}
