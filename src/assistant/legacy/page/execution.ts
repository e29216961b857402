// Carries out what the model has proposed, or only shows it: the user's words decide.

import { sentence } from '../../../bridge/bridge.ts';
import { isText } from '../../../model/reading.ts';
import type { Plan } from '../../plan/plan.ts';

const previews = [
  /^\s*(?:please\s+)?(?:preview|propose|(?:give me|draft|make) (?:a |the )?plan|plan only|show me (?:the )?(?:plan|changes|files|destinations)|how (?:would|could|do|does)|what would|explain)\b/i,
  /\b(?:preview first|let me (?:review|approve)|before (?:applying|uploading|downloading|changing|deleting))\b/i,
  /(?:do not|don['’]t)\s+(?:apply|execute|change (?:the |this )?board)\b/i,
];

/**
 * The patterns carry no `g` flag, so `test` keeps no position between calls.
 */
export const wantsPreview = (message: string): boolean => previews.some((wish) => wish.test(message));

export const noDetails = 'The app returned no completion details. Check the board before repeating this request.';

export type Execution = {
  plan: Plan;
  apply(plan: Plan): Promise<unknown>;
  /** Writes down in the conversation what came of it. */
  record?: (outcome: string) => Promise<unknown>;
  onProgress(text: string): void;
};

/** Answers what came of it, for the user to read. */
export async function executeAssistantPlan({ plan, apply, record, onProgress }: Execution): Promise<string> {
  const has = (kind: string): boolean => plan.actions.some((action) => action.kind === kind);
  onProgress(
    has('dropbox-upload')
      ? 'Uploading files…'
      : has('import-media')
        ? 'Downloading and organizing files…'
        : 'Updating the board…',
  );
  let result: unknown;
  try {
    result = await apply(plan);
  } catch (error) {
    // If this can't be recorded either, the caller still gets the error of the action itself.
    await record?.(`Action failed or partially completed: ${sentence(error)}`).catch(() => {});
    throw error;
  }
  // An answer that is no text, such as `{ rows: 1 }`, or a blank one becomes `noDetails`.
  const outcome = isText(result) && result.trim() ? result : noDetails;
  // Kept apart from the `try` above: the action is done by now, and an error thrown from here
  // would look like a failed one and invite the user to repeat it.
  try {
    await record?.(outcome);
    return outcome;
  } catch {
    return `${outcome}\nI could not save this result to conversation history. The action completed; do not repeat it just to save the history.`;
  }
}
