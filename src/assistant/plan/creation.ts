// What the assistant may add to the board, and the files that it may bring or send. Whether the files and groups that
// it names are there is seen when the plan is carried out.

import { isColor } from '../../model/colors.ts';
import { fields, isList, isOneOf, isText, isWithin } from '../../model/reading.ts';
import { limits, shapes } from '../../model/scene.ts';
import { validate as validateWidget } from '../../widgets/widget.ts';
import { kindsOf } from './actions.ts';
import { layoutProperties, validateLayout } from './arrangement.ts';
import { editProperties, validateEdit } from './edit-check.ts';
import { type Action, isId } from './plan.ts';

/** All kinds that `validateObjectAction` checks. */
export const objectKinds = kindsOf('layout', 'selection', 'edit', 'creation', 'import', 'upload').filter(
  (kind) => kind !== 'note' && kind !== 'move',
);

/**
 * Wider than the shapes of the model: lines, pens and canvas texts are drawings as well.
 */
const drawingShapes = [...shapes, 'line', 'arrow', 'pen', 'highlighter', 'text'] as const;
const text = { type: 'string' } as const;
const texts = (maxItems: number) => ({ type: 'array', items: text, maxItems }) as const;

/**
 * One flat list of properties for all kinds together. Which of them a kind needs is not said here
 * but checked below.
 */
export const objectProperties = {
  ...layoutProperties,
  ...editProperties,
  assetIds: texts(200),
  folder: text,
  importIds: texts(200),
  category: text,
  colors: texts(limits.paletteColors),
  html: text,
  css: text,
  js: text,
  assetId: text,
  color: text,
  shape: { type: 'string', enum: drawingShapes },
  items: texts(100),
  memberIds: texts(200),
  points: {
    type: 'array',
    maxItems: 500,
    items: {
      type: 'object',
      properties: { x: { type: 'number' }, y: { type: 'number' } },
      required: ['x', 'y'],
      additionalProperties: false,
    },
  },
} as const;

/**
 * Notes and moves return at once, as objectKinds leaves them out. The first thing wrong is thrown
 * as one sentence.
 */
export function validateObjectAction(action: Action): void {
  const { kind, name, color, category } = action;
  if (!isOneOf(kind, objectKinds)) return;
  // Both are called for every kind and pass over those that are not theirs, so no choice is needed
  // here.
  validateLayout(action);
  validateEdit(action);
  // This is the name beside the kind. A name within the patch of an update has its own limit, 200,
  // in the table of properties.
  if (name !== undefined && !isText(name, 80)) throw new Error('Invalid object name.');
  if (color !== undefined && !isColor(color)) throw new Error('Invalid object color.');
  if (category !== undefined && !isText(category, 80)) throw new Error('Invalid import category.');
  if (kind === 'widget') {
    const { html, css, js } = action;
    // The same shape, version included, as the record that the board gets later, so the widget's
    // own rules are applied before anything is made.
    validateWidget({ version: 1, html, css, js });
  }
  // Kinds without an entry, such as align or widget, get an empty pair and are done: their checks
  // ran above.
  const [accepts, refusal] = checks[kind] ?? [];
  if (accepts && !accepts(action)) throw new Error(refusal);
}

/**
 * The length is read after isList has passed, and both bounds are included: with 1 and 200, a list
 * of one entry and one of 200 are accepted.
 */
const isListOf = (value: unknown, least: number, most: number, accepts: (entry: unknown) => boolean): boolean =>
  isList(value, most) && value.length >= least && value.every(accepts);

const isShort = (value: unknown): boolean => isText(value, 100);
const isCoordinate = (value: unknown): boolean => isWithin(value, -100_000, 100_000);

type Check = readonly [accepts: (action: Action) => boolean, refusal: string];

/**
 * A destination folder that is not empty has to begin with a slash: '/Films' passes and 'Films'
 * does not. A group may leave memberIds out and begin empty, while the other lists need at least
 * one entry.
 */
const checks: { readonly [Kind in (typeof objectKinds)[number]]?: Check } = {
  'import-media': [({ importIds }) => isListOf(importIds, 1, 200, isShort), 'Invalid project import.'],
  'dropbox-upload': [
    ({ assetIds, folder }) => isListOf(assetIds, 1, 200, isId) && isText(folder, 1400) && /^(?:\/|$)/.test(folder),
    'Dropbox uploads require nonempty assetIds from board context and a full destination folder path.',
  ],
  palette: [({ colors }) => isListOf(colors, 1, limits.paletteColors, isColor), 'Invalid palette.'],
  checklist: [({ items }) => isListOf(items, 1, 100, (entry) => isText(entry, 2000)), 'Invalid checklist.'],
  drawing: [isDrawing, 'Invalid drawing.'],
  group: [({ memberIds = [] }) => isListOf(memberIds, 0, 200, isShort), 'Invalid group members.'],
  reference: [({ assetId }) => isShort(assetId), 'Invalid media reference.'],
};

/**
 * Two points are the least for every shape, canvas texts included. The text is looked at for the
 * shape 'text' alone, so a stray one on an arrow is no reason to refuse.
 */
function isDrawing({ shape, points, text }: Action): boolean {
  const isPoint = (point: unknown): boolean => isCoordinate(fields(point)['x']) && isCoordinate(fields(point)['y']);
  return (
    isOneOf(shape, drawingShapes) && isListOf(points, 2, 500, isPoint) && (shape !== 'text' || isText(text, 12_000))
  );
}
