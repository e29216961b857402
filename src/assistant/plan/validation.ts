// The one gate that every plan passes before anything runs. It looks at the plan alone: whether the board has what the
// plan names is seen when it is carried out.

import { demand, isList, isObject, isOneOf, isText, isWithin } from '../../model/reading.ts';
import { isFieldType } from '../../tables/validation/field-settings.ts';
import { isFilled } from '../../tables/validation/refusal.ts';
import { actionKinds, commands } from './actions.ts';
import { validateObjectAction } from './creation.ts';
import { type Action, isId, type Plan } from './plan.ts';

/** The plan itself, if it may be carried out. */
export function validatePlan(plan: unknown): Plan {
  // The limits are inclusive: 4000 characters and 40 actions still pass. An empty list of actions
  // passes as well.
  demand(
    isObject(plan) && isText(plan['summary'], 4000) && isList(plan['actions'], 40),
    'The AI returned an invalid proposal.',
  );
  // The first action that fails refuses the whole plan, even if those before it were fine.
  for (const action of plan['actions']) {
    // The kind has to be known before the cast, since validateAction calls startsWith on it.
    demand(isObject(action) && isOneOf(action['kind'], actionKinds), 'Unsupported AI action.');
    validateAction(action as Action);
  }
  return plan as Plan;
}

function validateAction(action: Action): void {
  const { kind, sectionId, ids } = action;
  // Runs before the checks below, so where an action breaks several rules, its sentence comes
  // first.
  validateObjectAction(action);
  demand(sectionId === undefined || isText(sectionId, 100), 'Invalid section ID.');
  if (kind === 'table-move-rows' || kind === 'table-reorder-sections')
    demand(isList(ids, 1000) && ids.length > 0 && ids.every(isId), 'Choose current row or section IDs.');
  // Elsewhere the section may be left out. Here it must be given, though it may be empty.
  demand(kind !== 'table-move-rows' || isText(sectionId), 'Choose a section ID or empty string.');
  // Counts the whole action as JSON, so a batch of 250,000 characters is already too large with
  // its quotes and the other fields.
  demand(!kind.startsWith('table-') || JSON.stringify(action).length <= 250_000, 'Table edit too large.');
  demand(kind !== 'table-column' || isColumn(action), 'Invalid table column.');
  demand(kind !== 'table-row' || isRow(action), 'Invalid table row.');
  demand(kind !== 'command' || isOneOf(action['command'], commands), 'Unsupported command.');
  demand(kind !== 'note' || isText(action['text'], 12_000), 'Invalid note.');
  demand(kind !== 'move' || isText(action['id'], 100), 'Invalid item.');
  // The defaults lie within the ranges, so missing fields pass. Null gets no default and is
  // refused.
  const { x = 0, y = 0, w = 40, h = 40 } = action;
  demand(
    [x, y].every((place) => isWithin(place, -100_000, 100_000)) && [w, h].every((size) => isWithin(size, 40, 4000)),
    'Invalid layout dimensions.',
  );
}

/**
 * Missing options count as an empty list, which passes for every field type, 'choice' included.
 */
const isColumn = ({ name, fieldType, options = [] }: Action): boolean =>
  isFilled(name, 100) &&
  isFieldType(fieldType) &&
  isList(options, 100) &&
  options.every((option) => isFilled(option, 100));

/** In an object these would be no keys like others. */
const unsafeKeys = ['__proto__', 'constructor', 'prototype'];

/**
 * JSON.stringify answers undefined for a value that JSON can't hold; that counts as length 0
 * instead of throwing.
 */
function isRow({ values }: Action): boolean {
  if (!isObject(values)) return false;
  const cells = Object.entries(values);
  return (
    cells.length <= 40 &&
    cells.every(
      ([name, value]) =>
        !unsafeKeys.includes(name) && name.length <= 100 && (JSON.stringify(value) ?? '').length <= 12_000,
    )
  );
}
