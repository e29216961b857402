// What each record of a board may be by itself, and the sentence for what it may not. scene-validation.ts asks this of
// every record, and of the board as a whole what they are to each other.

import { isColor } from './colors.ts';
import { PackedPoints } from './points.ts';
import { demand, type Fields, fields, isFlag, isList, isOneOf, isText, isWithin } from './reading.ts';
import { annotationTypes, type Collection, fonts, itemTypes, limits, shapes } from './scene.ts';

/**
 * Unknown, because ids are looked up here before anything has shown that they are texts.
 */
type Ids = ReadonlySet<unknown>;

/**
 * A layer that is no record has no fields, and is refused for its missing id.
 */
export function validateLayer(layer: unknown): void {
  const { id, name, visible } = fields(layer);
  demand(
    isText(id, limits.id) && isText(name, limits.name) && (visible === undefined || isFlag(visible)),
    'Invalid layer.',
  );
}

/**
 * Throws at the first thing that is wrong. The caller passes the same `ids` for all items of a
 * board, as each call adds its own, and `layerIds` must be complete before the first call.
 */
export function validateItem(value: unknown, ids: Set<unknown>, layerIds: Ids): void {
  const item = fields(value);
  const { id, type, rotation, layerId, noteColor, thumbnail } = item;
  demand(value !== null, 'Invalid reference in scene.');
  demand(rotation === undefined || isPosition(rotation), 'Invalid reference rotation.');
  // This also enters the id, so asking twice about one item with the same set refuses it the
  // second time.
  demand(isNew(id, ids) && isOneOf(type, itemTypes), 'Invalid reference in scene.');
  demand(item.palette === undefined || hasPalette(item), 'Invalid palette.');
  demand(item.widget === undefined || hasWidget(item), 'Invalid widget.');
  demand(layerId === undefined || layerIds.has(layerId), 'Reference belongs to a missing layer.');
  demand(item.checklist === undefined || hasChecklist(item), 'Invalid checklist.');
  demand(noteColor === undefined || (type === 'note' && isColor(noteColor)), 'Invalid note color.');
  // Sizes have to pass as positions first: that makes them finite numbers, which the casts in the
  // next step rely on.
  demand([item.x, item.y, item.w, item.h].every(isPosition), 'Invalid reference position.');
  demand((item.w as number) > 0 && (item.h as number) > 0, 'Invalid reference size.');
  demand(thumbnail === undefined || isStill(thumbnail), 'Invalid thumbnail.');
  // An image has its comments in one field and a video in the other. With only the wrong field
  // filled, `comments` is undefined and the item is refused, as is a note with either.
  if (item.videoComments !== undefined || item.reviewComments !== undefined) {
    const comments = type === 'image' ? item.reviewComments : item.videoComments;
    demand(isList(comments, limits.comments) && isOneOf(type, ['video', 'image']), 'Invalid video comments.');
    // Ids of comments need to differ within one item only.
    const commentIds = new Set();
    for (const comment of comments) validateComment(fields(comment), commentIds);
  }
}

/**
 * A note shows one thing at most: a palette excludes a widget, and a checklist excludes both.
 */
function hasPalette({ type, widget, palette }: Fields): boolean {
  const { version, colors } = fields(palette);
  return (
    type === 'note' &&
    !widget &&
    version === 1 &&
    isList(colors, limits.paletteColors) &&
    colors.length > 0 &&
    colors.every(isColor)
  );
}

/**
 * All three parts must be there, though each may be empty.
 */
function hasWidget({ type, widget }: Fields): boolean {
  const { version, html, css, js } = fields(widget);
  return type === 'note' && version === 1 && [html, css, js].every((part) => isText(part, limits.widgetPart));
}

function hasChecklist({ type, widget, palette, checklist }: Fields): boolean {
  const { version, items } = fields(checklist);
  const ids = new Set();
  return (
    type === 'note' &&
    !widget &&
    !palette &&
    version === 1 &&
    isList(items, limits.checklistRows) &&
    items.length > 0 &&
    items.every((row) => {
      const { id, text, checked } = fields(row);
      // The length is asked first, since isNew takes a text of any length. Row ids need to differ
      // within this checklist only.
      return isText(id, limits.id) && isNew(id, ids) && isText(text, limits.rowText) && isFlag(checked);
    })
  );
}

/**
 * Both ends are included; NaN and the infinities fail. Rotations are held to the same range.
 */
const isPosition = (value: unknown): boolean => isWithin(value, -limits.position, limits.position);

/**
 * The length comes first, so that the pattern never runs over an overlong text. Only the form of
 * the address is looked at; how many pixels it stands for is a question for isWithinSides.
 */
const isStill = (value: unknown): boolean =>
  isText(value, limits.thumbnail) && /^data:image\/jpeg;base64,[A-Za-z\d+/=]+$/.test(value);

/**
 * Without an end, or with null, a comment belongs to a moment. An end may equal the start: from 10
 * to 10 passes, from 10 to 9 doesn't. The start is checked before it serves as the lower bound.
 */
function validateComment(comment: Fields, ids: Set<unknown>): void {
  const { id, author, text, resolved, start, end, shared, reviewOrigin, replies } = comment;
  demand(
    isNew(id, ids) &&
      isText(author, limits.author) &&
      isText(text, limits.commentText) &&
      isFlag(resolved) &&
      isWithin(start, 0, limits.seconds) &&
      (end == null || isWithin(end, start, limits.seconds)),
    'Invalid timestamped comment.',
  );
  demand(shared === undefined || isFlag(shared), 'Invalid review note visibility.');
  // Undefined is in the list because the field is optional; null is refused.
  demand(isOneOf(reviewOrigin, [undefined, 'app', 'guest']), 'Invalid review note origin.');
  if (replies === undefined) return;
  demand(isList(replies, limits.replies), 'Invalid comment replies.');
  for (const reply of replies) {
    // Unlike those of comments, ids of replies may repeat.
    const { id, author, text } = fields(reply);
    demand(isText(id) && isText(author, limits.author) && isText(text, limits.commentText), 'Invalid comment reply.');
  }
}

/**
 * A group's place only has to be finite; the range for positions of items isn't applied.
 */
export function validateGroup(group: Fields): void {
  const { id, name, collapsed, x, y, w, h, manualFrame, visible } = group;
  demand(
    isText(id) && isText(name, limits.name) && isFlag(collapsed) && Number.isFinite(x) && Number.isFinite(y),
    'Invalid group in scene.',
  );
  // Asked of a group only if its frame was set by hand; otherwise its sides may be missing or
  // anything else.
  const hasFrame = [w, h].every((side) => isWithin(side, limits.frame, Infinity));
  demand(
    manualFrame === undefined || manualFrame === false || (manualFrame === true && hasFrame),
    'Invalid group border.',
  );
  demand(visible === undefined || isFlag(visible), 'Invalid group visibility.');
}

export function validateTextStyle(record: unknown): void {
  // Every style is optional, and null reads as a record without fields, so it would pass all that
  // follows.
  demand(record !== null, 'Invalid annotation.');
  const { fontSize, bold, italic, underline, strike } = fields(record);
  demand(fontSize === undefined || isFontSize(fontSize), 'Invalid font size.');
  demand(
    [bold, italic, underline, strike].every((style) => style === undefined || isFlag(style)),
    'Invalid text style.',
  );
}

const isFontSize = (value: unknown): boolean => isWithin(value, limits.fontSize.min, limits.fontSize.max);

export function validateTextFace({ textAlign, fontFamily }: Fields): void {
  demand(isOneOf(textAlign, [undefined, 'left', 'center', 'right']), 'Invalid text alignment.');
  demand(fontFamily === undefined || isOneOf(fontFamily, fonts), 'Invalid font.');
}

export function validateTextRuns({ textRuns }: Fields): void {
  if (textRuns === undefined) return;
  demand(isList(textRuns, limits.runs), 'Too many text styles.');
  for (const run of textRuns) {
    const { start, end, key, value } = fields(run);
    // A range may be empty, and ranges may overlap; they aren't compared with the length of the
    // text. Asking for an own key matters: a name such as 'toString' would otherwise be found on
    // the prototype of the table.
    demand(
      isWithin(start, 0, limits.runEnd) &&
        isWithin(end, start, limits.runEnd) &&
        Number.isInteger(start) &&
        Number.isInteger(end) &&
        isText(key) &&
        Object.hasOwn(runValues, key),
      'Invalid text style range.',
    );
    demand(runValues[key as keyof typeof runValues](value), 'Invalid text style value.');
  }
}

/**
 * What each style may be within a range. A value is required here: undefined, which passes for a
 * whole record, fails in all of these.
 */
const runValues = {
  bold: isFlag,
  italic: isFlag,
  underline: isFlag,
  strike: isFlag,
  fontFamily: (value: unknown) => isOneOf(value, fonts),
  fontSize: isFontSize,
  color: isColor,
  // Web addresses only, in capitals or not, without blanks or angle brackets: one that begins with
  // mailto: is refused.
  href: (value: unknown) => isText(value, limits.href) && /^https?:\/\/[^\s<>]*$/i.test(value),
};

export function validateDrawing(drawing: unknown): void {
  const { id, type, points, rotation, textWidth, textHeight, fill, shape, width, opacity, videoStart, videoEnd } =
    fields(drawing);
  demand(rotation === undefined || isPosition(rotation), 'Invalid drawing rotation.');
  demand(
    [textWidth, textHeight].every(
      (side) => side === undefined || isWithin(side, limits.textBox.min, limits.textBox.max),
    ),
    'Invalid text box size.',
  );
  demand(fill === undefined || (type === 'box' && isColor(fill)), 'Invalid shape fill.');
  demand(shape === undefined || isOneOf(shape, shapes), 'Invalid shape.');
  demand(isOneOf(type, annotationTypes) && isText(id), 'Invalid annotation.');
  // Packed points become records first, so one check serves both ways of keeping them.
  const list = points instanceof PackedPoints ? points.toJSON() : points;
  demand(isList(list, limits.points) && list.every(isPoint), 'Invalid annotation points.');
  // isWithin lets 0 pass, so that is excluded separately.
  demand(isWithin(width, 0, limits.strokeWidth) && width > 0, 'Invalid annotation width.');
  demand(opacity === undefined || isWithin(opacity, 0, 1), 'Invalid annotation opacity.');
  // Once there is a start, an end is needed too, and it may not come before the start.
  demand(
    videoStart === undefined ||
      (isWithin(videoStart, 0, limits.seconds) && isWithin(videoEnd, videoStart, limits.seconds)),
    'Invalid video annotation time.',
  );
}

const isPoint = (point: unknown): boolean => {
  const { x, y } = fields(point);
  return Number.isFinite(x) && Number.isFinite(y);
};

/**
 * Checks a record of each collection without its board, so what depends on other records has to be
 * answered from the record itself.
 */
const records: Readonly<Record<Collection, (record: unknown) => void>> = {
  items(item) {
    // An empty set makes the id new, and the item's own layer counts as there, so neither question
    // can fail for want of a board.
    validateItem(item, new Set(), new Set([fields(item).layerId]));
    validateText(item);
  },
  groups: (group) => validateGroup(fields(group)),
  annotations(drawing) {
    validateText(drawing);
    validateDrawing(drawing);
  },
  layers: validateLayer,
};

function validateText(record: unknown): void {
  validateTextStyle(record);
  validateTextFace(fields(record));
  validateTextRuns(fields(record));
}

/** Whoever shows a record reads these as texts, where it has them. */
const texts = ['name', 'text', 'assetId', 'color', 'description', 'groupId', 'layerId', 'parent', 'parentId'] as const;

/** Refuses what no board may hold. The other records that this one names aren't asked for. */
export function validateRecord(collection: Collection, record: unknown): void {
  // This goes first, so that a record with several faults is refused with the more exact sentence.
  // The texts below may be missing or null, and have no limit of length here.
  records[collection](record);
  const known = fields(record);
  demand(
    texts.every((name) => known[name] == null || isText(known[name])),
    'Invalid text.',
  );
}

/** Could there be a board with this record in it? */
export function isSound(collection: Collection, record: unknown): boolean {
  // Any throw counts as no, and the sentence is lost; call validateRecord where it is to be shown.
  try {
    validateRecord(collection, record);
    return true;
  } catch {
    return false;
  }
}

/**
 * Not only a question: an id that passes is remembered in `seen`, even if its record is refused
 * later. An empty text counts as an id.
 */
function isNew(id: unknown, seen: Set<unknown>): boolean {
  if (typeof id !== 'string' || seen.has(id)) return false;
  seen.add(id);
  return true;
}
