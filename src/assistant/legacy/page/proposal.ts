// A plan that the user wants to see first: what it would do, line by line, and the button that does it.

import { sentence } from '../../../bridge/bridge.ts';
import { demand, fields, isList, isOneOf, isText } from '../../../model/reading.ts';
import { startOf } from '../../../model/start-of.ts';
import { make } from '../../../page/elements.ts';
import { editKinds } from '../../plan/edit-check.ts';
import type { Action, Plan } from '../../plan/plan.ts';
import type { Reply } from '../requests.ts';
import { noDetails } from './execution.ts';
import { filePreview } from './file-preview.ts';
import { richText } from './rich-text.ts';
import type { StatusLine } from './status.ts';

/**
 * What the model wrote may be no list at all; that counts as 0 and doesn't throw.
 */
const count = (list: unknown): number => (isList(list) ? list.length : 0);

/**
 * Goes from the special to the general: `table-column` and `table-row` must come before the test
 * for `table-`, which would catch them. What no case knows ends as "Create", with its name or the
 * first 80 characters of its text.
 */
export function proposalLine(action: Action): string {
  const { kind, name, id, ids, text, category, collection } = action;
  if (kind === 'table-column') return `Add ${action['fieldType']} column: ${name}`;
  if (kind === 'table-row') return `Add row: ${JSON.stringify(action['values'])}`;
  // The first that isn't empty wins: the name, the id, or how many are selected.
  if (kind.startsWith('table-')) return `${kind.replaceAll('-', ' ')} · ${name || id || `${count(ids)} selected`}`;
  if (kind === 'note') return `Add note: ${text}`;
  if (kind === 'dropbox-upload')
    return `Upload ${count(action['assetIds'])} files to Dropbox ${action['folder'] || '/'}`;
  if (kind === 'import-media')
    return `Download and add ${count(action['importIds'])} project source(s)${category ? ` to ${category}` : ''}`;
  if (isOneOf<string>(kind, editKinds)) {
    // Shows which fields would change, as in "Update 2 items · x, y".
    const patched = kind === 'update' ? ` · ${Object.keys(fields(action['patch'])).join(', ')}` : '';
    return `${kind[0]!.toUpperCase()}${kind.slice(1)} ${count(ids)} ${collection}${patched}`;
  }
  if (kind === 'move') return `Move reference ${id}`;
  if (kind === 'command') return `Open ${action['command']}`;
  return `Create ${kind}: ${name || (isText(text) ? startOf(text, 80) : '')}`;
}

export type Proposing = {
  status: StatusLine;
  /** A request is at work: files are moved for it alone. */
  isAsking(): boolean;
  apply(plan: Plan): Promise<unknown>;
  /** Writes down in the conversation what came of it. */
  record: ((outcome: string) => Promise<unknown>) | undefined;
};

/**
 * Answers the elements for the caller to append. Nothing is changed on the board until the button
 * is pressed.
 */
export function proposal({ plan, importPreview = [] }: Reply & { plan: Plan }, given: Proposing): HTMLElement[] {
  const { status, isAsking, apply, record } = given;
  const button = make('button', { type: 'button', className: 'primary' }, 'Apply proposal');
  const lines = plan.actions.map((action) => make('li', {}, proposalLine(action)));
  const details = make('div', { className: 'assistant-proposal' }, make('ul', {}, ...lines), button);
  button.addEventListener('click', async () => {
    // Locked before the plan is applied, so a double click can't do it twice. It opens again after
    // a failure and stays locked after success.
    button.disabled = true;
    try {
      // Plans that move no files may be applied while a request is running.
      const isTransfer = plan.actions.some(({ kind }) => kind === 'import-media' || kind === 'dropbox-upload');
      // Throws within the `try`, so a refusal takes the same way as a failed action: the button
      // opens again and the status line tells why.
      demand(!isTransfer || !isAsking(), 'Wait for the current Assistant operation.');
      const result = await apply(plan);
      // Not waited for, and its failure is swallowed: the user hears of the action's result
      // whether or not it could be written down.
      void record?.(isText(result) && result ? result : 'Applied successfully.').catch(() => {});
      status.say(outcomeOf(plan, result));
    } catch (error) {
      button.disabled = false;
      void record?.(`Apply failed or partially completed: ${sentence(error)}`).catch(() => {});
      status.showFailure(error, { apply: true });
    }
  });

  const summary = richText(plan.summary);
  if (!importPreview.length) return [summary, details];
  // The Apply button is inside `details`, so with imports the user has to open the review before
  // anything can be applied.
  details.hidden = true;
  const review = make('button', { type: 'button', ariaExpanded: 'false' }, 'Review imports');
  review.addEventListener('click', () => {
    details.hidden = !details.hidden;
    review.ariaExpanded = String(!details.hidden);
  });
  const files = filePreview(importPreview);
  // Put at the end of the file list, so the sources are read before the button that uncovers the
  // lines of the plan.
  files.append(review);
  return [summary, files, details];
}

/**
 * For an import the first line of the report is enough for the status line. A plan with both kinds
 * takes this way, too, if the result is text; otherwise it gets the sentence about the transfer.
 */
function outcomeOf({ actions }: Plan, result: unknown): string {
  if (isText(result) && actions.some(({ kind }) => kind === 'import-media')) return result.split('\n')[0]!;
  if (actions.some(({ kind }) => kind === 'dropbox-upload'))
    return 'Transfer complete. See the Dropbox transfer report.';
  return isText(result) ? result : noDetails;
}
