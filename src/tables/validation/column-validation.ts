// The fields of a table as validation reads them: each with the settings of its type and no others.

import { isColor } from '../../model/colors.ts';
import { pathOf } from '../../model/isolated.ts';
import { type Fields, fields, isObject, isText, isWithin } from '../../model/reading.ts';
import { type FieldType, holds, linkReadingTypes, optionTypes, settingsOf, types } from '../field-types.ts';
import { formulaLimit } from '../formulas/formula.ts';
import { aggregates, type Column, numberFormats, validId } from '../table.ts';
import { isFieldType } from './field-settings.ts';
import { isFilled, isSet, refuse } from './refusal.ts';

/**
 * Reads the fields in order with one shared set of ids, so of two fields with the same id the
 * second is refused. The result holds new objects; the given columns stay as they were.
 */
export function readColumns(columns: readonly unknown[], table: string): Column[] {
  const taken = new Set<string>();
  return columns.map((column, position) => {
    // The name is needed for the place in a refusal before anything is checked, hence the
    // fallback. The position, counted from zero, tells apart fields of the same name, as in "T / X
    // [columns.1]".
    const name = isObject(column) && typeof column['name'] === 'string' && column['name'] ? column['name'] : 'column';
    const read = readColumn(column, taken, `${pathOf(table, name)} [columns.${position}]`);
    taken.add(read.id);
    return read;
  });
}

/** What can be judged only once all fields are known. */
export function checkPrimaryAndLinks(columns: readonly Column[], table: string): void {
  // Needs at least one column: the first is read without a check, so an empty list must be refused
  // before this call.
  const primary = columns[0]!.type;
  if (primary !== 'text' && primary !== 'formula')
    refuse(table, 'columns.0.type', 'Primary field must be text or formula.');
  // A field that reads through links must name a field of this table that holds records. One with
  // a sourceTable is passed over, because its links lie in the other table. A lookup whose
  // linkColumn is a text field is refused here, under the name of the table alone.
  for (const { type, sourceTable, linkColumn } of columns)
    if (linkReadingTypes.has(type) && !sourceTable)
      if (!columns.some(({ id, type }) => id === linkColumn && holds(type) === 'records')) refuse(table);
}

/**
 * Builds the field anew from checked settings, so a key that isn't picked up below is left behind.
 * The type comes first, since settingsOf, holds and the type sets all rely on it. The order of the
 * checks also decides which refusal is seen when several things are wrong.
 */
function readColumn(input: unknown, taken: ReadonlySet<string>, location: string): Column {
  const column = fields(input);
  const { type, id, name, description } = column;
  if (!isFieldType(type))
    refuse(location, 'type', `Accepted field types: ${[...types].join(', ')}. Email is not a dedicated type.`);
  // Unlike decimals or multiple, which are dropped without a word from a type that doesn't take
  // them, a format is refused even when its value would be valid for numbers. An undefined format
  // counts as absent.
  if (column['format'] !== undefined && !settingsOf(type).includes('format'))
    refuse(
      location,
      'format',
      `The ${type} field has no format setting. Only number fields accept number, currency or percent. Email format is unavailable; ask whether plain text is acceptable.`,
    );
  if (!validId(id) || taken.has(id) || !isFilled(name, 80)) refuse(location);

  const settings: Partial<Column> = {};
  if (optionTypes.has(type)) {
    if (!isOptions(column['options'])) refuse(location);
    settings.options = column['options'];
  }
  if (type === 'formula') {
    if (!isFilled(column['formula'], formulaLimit))
      refuse(location, 'formula', 'Use a nonempty formula of at most 1000 characters with {Field} references.');
    settings.formula = column['formula'];
  }
  if (holds(type) === 'timecode') {
    const { fps } = column;
    // Fractions such as 23.976 are allowed. There is no default here, so a timecode field without
    // fps is refused.
    if (!isWithin(fps, 1, 240)) refuse(location);
    settings.fps = fps;
  }
  const number = readNumberSettings(column, location);
  // Merged only after the check above has run, so a text field with decimals 2 passes and loses
  // them, while decimals 11 is refused on any type.
  if (settingsOf(type).includes('format')) Object.assign(settings, number);
  if (holds(type) === 'records') Object.assign(settings, readTarget(column, location));
  if (linkReadingTypes.has(type)) Object.assign(settings, readCalculation(type, column, location));
  if (description !== undefined && !isText(description, 500)) refuse(location);
  const choice = readChoiceSettings(column, location);
  // Options are set only on types that take them. An empty list still counts as set, so such a
  // field keeps colors and colorize too.
  if (settings.options) Object.assign(settings, choice);
  // Only true is stored. False and absent come out the same, and another value is ignored here,
  // not refused.
  if (holds(type) === 'pictures' && column['imageAttachments'] === true) settings.imageAttachments = true;
  // An empty description is left out, so it reads the same as none.
  return { id, name, type, ...settings, ...(description && { description }) };
}

function isOptions(value: unknown): value is readonly string[] {
  return isSet(value, 50, (option): option is string => isFilled(option, 80));
}

/** Checked on every type, kept on numbers. */
function readNumberSettings({ decimals, separator, currency, format }: Fields, location: string): Partial<Column> {
  if (decimals !== undefined && !(Number.isInteger(decimals) && isWithin(decimals, 0, 10)))
    refuse(location, 'decimals', 'Use an integer from 0 to 10.');
  if (separator !== undefined && typeof separator !== 'boolean') refuse(location, 'separator', 'Use true or false.');
  // Judges only the form: "eur" is refused, while any three capitals pass, whether or not such a
  // currency exists.
  if (currency !== undefined && !(typeof currency === 'string' && /^[A-Z]{3}$/.test(currency)))
    refuse(location, 'currency', 'Use a three-letter uppercase currency code, for example USD.');
  if (format !== undefined && !numberFormats.includes(format as never))
    refuse(
      location,
      'format',
      `Unsupported ${JSON.stringify(format)}. Accepted formats: number, currency, percent on number fields. Email is not a supported format; ask whether plain text is acceptable.`,
    );
  // Format and separator are always filled in, so a bare number field becomes number with a
  // separator; only false turns the separator off. Decimals and currency appear only when given.
  return {
    format: (format as Column['format']) ?? 'number',
    separator: separator !== false,
    ...(decimals !== undefined && { decimals: decimals as number }),
    ...(currency !== undefined && { currency: currency as string }),
  };
}

/** Checked on every type, kept on choices. */
function readChoiceSettings(column: Fields, location: string): Partial<Column> {
  const { colors, default: chosen } = column;
  // Without valid options the list is empty, so a default is refused on a field that has no
  // options, whatever its type.
  const options = isOptions(column['options']) ? column['options'] : [];
  if (chosen !== undefined && !options.includes(chosen as string)) refuse(location);
  if (colors !== undefined && colors !== null) {
    if (!isObject(colors) || column['options'] === undefined) refuse(location);
    for (const [option, color] of Object.entries(colors))
      if (!options.includes(option) || !isColor(color)) refuse(location);
  }
  // Spreading undefined or null gives an empty object, so colors is present even when none were
  // chosen.
  return {
    colors: { ...(colors as Column['colors']) },
    colorize: column['colorize'] !== false,
    ...(chosen !== undefined && { default: chosen as string }),
  };
}

/**
 * Checks the form of the ids only, not whether such a board or table exists. A multiple of false
 * must survive as false: the cell rule then takes one record instead of up to 100.
 */
function readTarget({ targetBoard, targetTable, multiple }: Fields, location: string): Partial<Column> {
  if (targetBoard !== undefined && !validId(targetBoard)) refuse(location);
  if (targetTable !== undefined && !validId(targetTable)) refuse(location);
  if (multiple !== undefined && typeof multiple !== 'boolean') refuse(location);
  return {
    ...(targetTable && { targetTable }),
    ...(targetBoard && { targetBoard }),
    ...(multiple !== undefined && { multiple }),
  };
}

function readCalculation(type: FieldType, column: Fields, location: string): Partial<Column> {
  const read: Partial<Column> = {};
  if (type === 'rollup') {
    const { aggregate, sourceTable, sourceLinkColumn } = column;
    if (!aggregates.includes(aggregate as never)) refuse(location);
    read.aggregate = aggregate as Column['aggregate'];
    if (sourceTable !== undefined) {
      // The source settings go in pairs: a sourceTable without a valid sourceLinkColumn is
      // refused. A sourceLinkColumn alone is left out.
      if (!validId(sourceTable) || !validId(sourceLinkColumn)) refuse(location);
      read.sourceTable = sourceTable;
      read.sourceLinkColumn = sourceLinkColumn;
    }
  }
  // A lookup needs both ids. A rollup with a sourceTable and the aggregate count needs neither;
  // with sum it needs only lookupColumn. Read after the block above, which sets sourceTable and
  // aggregate.
  const needed = {
    linkColumn: !read.sourceTable,
    lookupColumn: type === 'lookup' || (type === 'rollup' && read.aggregate !== 'count'),
  };
  for (const key of ['linkColumn', 'lookupColumn'] as const) {
    const value = column[key];
    // A valid id is kept even where it isn't needed, and an invalid one is refused only where it
    // is.
    if (validId(value)) read[key] = value;
    else if (needed[key]) refuse(location);
  }
  // The loop keeps any valid lookupColumn, but a count has no use for one.
  if (type === 'count') delete read.lookupColumn;
  return read;
}
