// Which settings a field type takes, and the light check that a new field passes before it is built. Full
// validation follows when the table is saved; these sentences are for whoever asked for the field.

import { isObject } from '../../model/reading.ts';
import { type FieldType, settingsOf, types } from '../field-types.ts';
import { numberFormats } from '../table.ts';

export function isFieldType(value: unknown): value is FieldType {
  return types.has(value as FieldType);
}

export function assertFieldConfig(type: unknown, config: unknown = {}, location = 'Field'): asserts type is FieldType {
  if (!isFieldType(type))
    throw new Error(
      `${location}.type: Unsupported ${JSON.stringify(type)}. Accepted types: ${[...types].join(', ')}. Email is not a dedicated type; ask whether text is acceptable.`,
    );
  if (!isObject(config)) throw new Error(`${location}.config: Use an object of field settings.`);
  const allowed = ['description', ...settingsOf(type)];
  const stray = Object.keys(config).find((key) => config[key] !== undefined && !allowed.includes(key));
  if (stray !== undefined) {
    const hint =
      stray === 'format' ? ' Email format is unavailable; ask whether plain text without a format is acceptable.' : '';
    throw new Error(`${location}.${stray}: Unsupported setting for ${type}. Accepted: ${allowed.join(', ')}.${hint}`);
  }
  const { imageAttachments, format } = config;
  if (imageAttachments !== undefined && typeof imageAttachments !== 'boolean')
    throw new Error(
      `${location}.imageAttachments: Use true for native Image / attachments, or false for legacy photos.`,
    );
  if (format !== undefined && !numberFormats.includes(format as never))
    throw new Error(
      `${location}.format: Accepted number formats: number, currency, percent. Email format is unavailable.`,
    );
}
