// What stands around a reply: what was done and read for it, and what could not be.

import { make } from '../../../page/elements.ts';
import type { MailActivity, Reply } from '../requests.ts';
import { folded } from './status.ts';

/**
 * A string is shown as it stands, without the quotes that JSON would add; an object such as {
 * count: 2 } becomes {"count":2}.
 */
const resultText = ({ result }: { result: unknown }): string =>
  typeof result === 'string' ? result : JSON.stringify(result);

export function sectionsOf(reply: Reply): HTMLElement[] {
  const { executionResults, executionFailures, workflow, emailCoverage, skippedSources } = reply;
  const { retrievalWarnings, emailActivity, uploadPreview } = reply;
  // The order here is the order on the page. Parts that the reply lacks stay in the list as
  // undefined until the filter at the end. Titles are built even for absent lists, but section
  // drops a title without texts, so a count of undefined is not shown.
  const sections: (HTMLElement | undefined)[] = [
    section('Activity', executionResults?.map(resultText)),
    section(
      'Recovered native issues',
      executionFailures?.map(({ error }) => error),
    ),
    workflow && make('p', {}, workflow.message),
    emailCoverage && make('p', {}, coverageOf(emailCoverage)),
    section(
      `${skippedSources?.length} sources excluded from download`,
      skippedSources?.map(({ name, reason }) => `${name}\n${reason}`),
    ),
    section(
      'Sources needing attention',
      retrievalWarnings.map(
        ({ path, message }) => `${path ? `Folder: ${path}\n` : ''}${message}\nOther sources can still be imported.`,
      ),
      true,
    ),
    section('Gmail activity', emailActivity.map(stepOf)),
    section(
      'Dropbox upload destination',
      uploadPreview?.map(({ name, folder }) => `${name} → ${folder}`),
      true,
    ),
  ];
  return sections.filter((element) => !!element);
}

/**
 * The default takes in the undefined that optional chaining yields for an absent list, so absent
 * and empty lists both give no element instead of an empty fold.
 */
const section = (title: string, texts: readonly string[] = [], isOpen = false): HTMLElement | undefined =>
  texts.length ? folded(title, texts, isOpen) : undefined;

function coverageOf(coverage: NonNullable<Reply['emailCoverage']>): string {
  const { complete, read, matched, failed, threadFailures, incompleteQueries } = coverage;
  // A count of 0 makes its part 0, which the filter below removes. With complete false, read 3,
  // matched 5, failed 2 and both lists empty, the text is "Partial email scan: 3 / 5 emails read ·
  // 2 need attention."
  const parts = [
    `${complete ? 'Complete' : 'Partial'} email scan: ${read} / ${matched} emails read`,
    failed && `${failed} need attention`,
    threadFailures.length && `${threadFailures.length} related threads could not be fully checked`,
    incompleteQueries.length && `${incompleteQueries.length} searches did not complete`,
  ];
  return `${parts.filter(Boolean).join(' · ')}.`;
}

function stepOf(step: MailActivity): string {
  if (step.kind === 'read') return 'Read one email';
  // An estimate of 12 with 10 returned adds the hint; equal numbers don't.
  const more = step.estimate > step.returned ? ' · More matches available' : '';
  return `Search: ${step.query} · ${step.returned} returned${more}`;
}
