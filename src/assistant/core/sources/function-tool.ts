// Tools in the strict form of the models' interfaces: every argument is named, and nothing else may come.

import type { Fields } from '../../../model/reading.ts';

export const text = { type: 'string' } as const;
export const textOrNull = { type: ['string', 'null'] } as const;

export const strict = <Name extends string>(name: Name, description: string, properties: Fields) => ({
  ...{ type: 'function' as const, name, description },
  parameters: { type: 'object', properties, required: Object.keys(properties), additionalProperties: false },
  strict: true,
});
