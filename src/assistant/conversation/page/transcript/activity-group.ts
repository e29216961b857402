// What was done for one request, folded. Its steps are elements only while it is open.

import { make } from '../../../../page/elements.ts';
import { icon } from '../../../../page/icons.ts';
import type { Entry } from '../../activity.ts';
import type { Message } from '../../conversation.ts';
import { activityLabel } from '../../copy.ts';
import { state } from '../state.ts';
import { messageElement } from './message.ts';

type Activity = Extract<Entry, { kind: 'activity' }>;
/**
 * `draw` has to be called once before the steps can be shown: opening reads the activity that it
 * was last given.
 */
export type ActivityElement = HTMLDetailsElement & { draw(activity: Activity): void };

/** The open ones, as "<conversation>:<key>". */
export const openActivities = new Set<string>();

/**
 * The element belongs to the conversation that is on screen when it is made, since `place` is
 * worked out once. `leaveEnd` is called when the user is about to open it.
 */
export function activityElement({ key }: Activity, leaveEnd: () => void): ActivityElement {
  const place = `${state.current}:${key}`;
  const summary = make('summary');
  const steps = make('div', { className: 'activity-steps' });
  const element = make('details', { className: 'activity folds', open: openActivities.has(place) }, summary, steps);
  let shown: Activity | undefined;
  let label = '';
  // What each step was last written from, by position. It is as long as `steps` has children.
  let drawn: readonly string[] = [];

  // Brings the steps in line by position and replaces just those whose status, text or result
  // differ. While folded the list counts as empty, so all of them are removed and `drawn` is
  // emptied; opening then builds each one again.
  const drawSteps = (): void => {
    const messages = element.open ? shown!.steps : [];
    const next = messages.map(({ text, status, result }) => `${status} ${text} ${result}`);
    for (const [at, message] of messages.entries()) {
      if (next[at] === drawn[at]) continue;
      const step = stepOf(message);
      if (steps.children[at]) steps.children[at].replaceWith(step);
      else steps.append(step);
    }
    // Takes away what is left over when there are fewer steps than before, or none because it was
    // folded.
    while (steps.children.length > messages.length) steps.lastElementChild!.remove();
    drawn = next;
  };
  // The click comes before the browser opens or folds the element, so `open` still tells how it
  // was.
  summary.addEventListener('click', () => {
    // "toggle" comes too late: until then it would be opened again.
    if (element.open) openActivities.delete(place);
    // What opens below the view is not the end of the conversation.
    else leaveEnd();
  });
  // Fires for opening by code as well, so the set and the steps follow whichever way it was opened
  // or folded.
  element.addEventListener('toggle', () => {
    if (element.open) openActivities.add(place);
    else openActivities.delete(place);
    drawSteps();
  });

  return Object.assign(element, {
    draw(activity: Activity) {
      shown = activity;
      // The place can be added to the set after the element was made, as happens when a view is
      // restored. `draw` only ever opens; folding is left to the user.
      if (!element.open && openActivities.has(place)) element.open = true;
      const { working, failed } = activity;
      const next = activityLabel(activity);
      // With the same label the summary's children stay as they are, spinner included, however
      // often the steps change.
      if (next !== label) {
        if (working) summary.replaceChildren(make('span', { className: 'spinner' }), next);
        else summary.replaceChildren(next, ...(failed ? [alertSign()] : []));
      }
      label = next;
      element.classList.toggle('failed', failed);
      drawSteps();
    },
  });
}

function alertSign(): SVGSVGElement {
  const sign = icon('alert');
  sign.classList.add('alert');
  return sign;
}

/**
 * A message element is empty until its first `draw`.
 */
function stepOf(message: Message): HTMLElement {
  const element = messageElement(message);
  element.draw(message);
  return element;
}
