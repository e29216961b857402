// The types of fields. A further type is a row here, and what else it needs doesn't compile without.

/** What a cell holds. What a field takes, and how its values are read, sorted and filtered, follows from that. */
export type Content =
  | 'text'
  | 'number'
  | 'seconds'
  | 'timecode'
  | 'tick'
  | 'day'
  | 'days'
  | 'moment'
  | 'moments'
  | 'choice'
  | 'choices'
  | 'person'
  | 'link'
  | 'records'
  | 'asset'
  | 'source'
  | 'pictures'
  /** Whatever a calculation comes to. */
  | 'result';

type Traits = {
  readonly holds: Content;
  /** Its values are worked out. Nobody writes them and no record stores them. */
  readonly isReadonly?: true;
  /** Another board may be let read it: no media, and nothing that is calculated from what isn't shared. */
  readonly isShareable?: true;
  /** What can be set of such a field, beside its name and description. */
  readonly settings?: readonly string[];
};

/** The types of fields, in the order in which messages list them. A further type is a row here. */
const fieldTypes = {
  filename: { holds: 'text', isReadonly: true },
  text: { holds: 'text', isShareable: true },
  number: {
    holds: 'number',
    isShareable: true,
    settings: ['format', 'decimals', 'separator', 'currency'],
  },
  choice: {
    holds: 'choice',
    isShareable: true,
    settings: ['options', 'colors', 'colorize', 'default'],
  },
  date: { holds: 'day', isShareable: true },
  person: { holds: 'person', isShareable: true },
  checkbox: { holds: 'tick', isShareable: true },
  link: { holds: 'link', isShareable: true },
  source: { holds: 'source' },
  thumbnail: { holds: 'text', isReadonly: true },
  asset: { holds: 'asset' },
  notes: { holds: 'text', isReadonly: true },
  longtext: { holds: 'text', isShareable: true },
  multi: { holds: 'choices', isShareable: true, settings: ['options', 'colors', 'colorize', 'default'] },
  duration: { holds: 'seconds', isShareable: true },
  formula: { holds: 'result', isReadonly: true, settings: ['formula'] },
  created: { holds: 'text', isReadonly: true },
  modified: { holds: 'text', isReadonly: true },
  createdBy: { holds: 'text', isReadonly: true },
  modifiedBy: { holds: 'text', isReadonly: true },
  daterange: { holds: 'days', isShareable: true },
  timecode: { holds: 'timecode', isShareable: true, settings: ['fps'] },
  linked: { holds: 'text', isReadonly: true },
  group: { holds: 'text', isReadonly: true },
  record: { holds: 'records', settings: ['targetTable', 'targetBoard', 'multiple'] },
  lookup: { holds: 'result', isReadonly: true, settings: ['linkColumn', 'lookupColumn'] },
  count: { holds: 'number', isReadonly: true, settings: ['linkColumn'] },
  rollup: {
    holds: 'result',
    isReadonly: true,
    settings: ['linkColumn', 'lookupColumn', 'sourceTable', 'sourceLinkColumn', 'aggregate'],
  },
  datetime: { holds: 'moment', isShareable: true },
  datetimerange: { holds: 'moments', isShareable: true },
  photos: { holds: 'pictures', settings: ['imageAttachments'] },
} as const satisfies Readonly<Record<string, Traits>>;
export type FieldType = keyof typeof fieldTypes;

export const holds = (type: FieldType): Content => fieldTypes[type].holds;
export const settingsOf = (type: FieldType): readonly string[] => (fieldTypes[type] as Traits).settings ?? [];

const typesWith = (fits: (traits: Traits) => unknown): ReadonlySet<FieldType> =>
  new Set((Object.keys(fieldTypes) as FieldType[]).filter((type) => fits(fieldTypes[type])));
const typesHolding = (...contents: readonly Content[]) => typesWith(({ holds }) => contents.includes(holds));

export const types = typesWith(() => true);
export const readonlyTypes = typesWith(({ isReadonly }) => isReadonly);
/** Records can be grouped by these. Messages list them so. */
export const groupableTypes: ReadonlySet<FieldType> = new Set(
  (['text', 'number', 'seconds', 'choice', 'person', 'day', 'tick', 'timecode'] as const).flatMap((content) => [
    ...typesWith(({ holds, isReadonly }) => holds === content && !isReadonly),
  ]),
);
export const shareableTypes = typesWith(({ isShareable }) => isShareable);
/** They read records that another field links to, or that link here. */
export const linkReadingTypes = typesWith(({ settings }) => settings?.includes('linkColumn'));
export const optionTypes = typesHolding('choice', 'choices');
/** Each of their values makes a lane of cards. */
export const laneTypes = typesHolding('choice', 'person');
/** They hold numbers, or may come to some. */
export const numericTypes = typesHolding('number', 'seconds', 'result');
/** They say when a record takes place. */
export const scheduleTypes = typesHolding('day', 'days', 'moment', 'moments');
export const endTypes = typesHolding('day', 'moment');
export const rangeTypes = typesHolding('days', 'moments');
export const timedTypes = typesHolding('moment', 'moments');
/** They say who is responsible, when, and what kind of work it is. */
export const summaryTypes = typesHolding('person', 'day', 'days', 'choices');
/** What such cells show may change with other records, members or the board. */
export const referenceTypes = typesHolding('records', 'person', 'asset', 'source', 'pictures');
/** Their values belong to one record each. */
export const ownTypes = typesHolding('records', 'asset', 'source', 'pictures');
