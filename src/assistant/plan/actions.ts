// All that a plan can ask for: one row for each kind of action says everything that others need to know of it. Its actions
// are carried out by families: those of one plan belong to one.

import { type Fields, fields } from '../../model/reading.ts';
import { type ActionTraits, tableActionRow, tableActions } from '../../tables/assistant-actions.ts';

type Family = 'creation' | 'command' | 'table' | 'layout' | 'selection' | 'edit' | 'import' | 'upload';
type Row = ActionTraits & {
  readonly family: Family;
  /** The fields of its targets that it writes over, or all of them: nothing but what the model has seen. */
  readonly overwrites?: (action: Fields) => readonly string[];
};

const all = (): string[] => [''];
const places = (): string[] => ['x', 'y'];

const tableRows = Object.fromEntries(
  Object.keys(tableActions).map((kind) => {
    const { says, asks, lasts, sets } = tableActionRow(kind);
    return [kind, { family: 'table', says, ...(asks && { asks }), ...(lasts && { lasts }), ...(sets && { sets }) }];
  }),
) as { readonly [Kind in keyof typeof tableActions]: Row & { readonly family: 'table' } };

/** In the order in which models are told of them. */
const rows = {
  note: { family: 'creation', says: ['Add', 'note'] },
  move: { family: 'creation', says: ['Move', 'object'], sets: true, overwrites: Object.keys },
  command: { family: 'command', says: 'Use the board’s own buttons', lasts: true },
  ...tableRows,
  'fit-groups': { family: 'layout', says: 'Fit groups to their contents', sets: true },
  'arrange-grid': { family: 'layout', says: 'Arrange objects in a grid', sets: true, overwrites: places },
  'arrange-media': { family: 'layout', says: 'Arrange pictures and films', sets: true, overwrites: places },
  align: { family: 'layout', says: 'Align objects', sets: true, overwrites: places },
  distribute: { family: 'layout', says: 'Distribute objects', sets: true, overwrites: places },
  select: { family: 'selection', says: ['Select', 'object'], sets: true, lasts: true },
  delete: { family: 'selection', says: ['Delete', 'object'], overwrites: all },
  duplicate: { family: 'selection', says: ['Duplicate', 'object'] },
  update: {
    family: 'edit',
    says: ['Change', 'object'],
    sets: true,
    overwrites: ({ patch }) => Object.keys(fields(patch)),
  },
  ungroup: { family: 'edit', says: ['Ungroup', 'object'], overwrites: all },
  stack: { family: 'edit', says: ['Restack', 'object'] },
  widget: { family: 'creation', says: ['Add', 'widget'] },
  checklist: { family: 'creation', says: ['Add', 'checklist'] },
  drawing: { family: 'creation', says: ['Add', 'drawing'] },
  group: { family: 'creation', says: ['Add', 'group'] },
  reference: { family: 'creation', says: ['Add', 'picture or file'] },
  palette: { family: 'creation', says: ['Add', 'palette'] },
  'import-media': { family: 'import', says: ['Add', 'file'], lasts: true },
  'dropbox-upload': { family: 'upload', says: ['Upload', 'file'], lasts: true },
} as const satisfies Record<string, Row>;

export type ActionKind = keyof typeof rows;
export type KindOf<Of extends Family> = {
  [Kind in ActionKind]: (typeof rows)[Kind]['family'] extends Of ? Kind : never;
}[ActionKind];

export const actionKinds = Object.keys(rows) as ActionKind[];
export const kindsOf = <Of extends Family>(...families: Of[]): KindOf<Of>[] =>
  actionKinds.filter((kind) => (families as Family[]).includes(rows[kind].family)) as KindOf<Of>[];

/** For actions of plans that were checked. */
export const actionRow = (kind: string): Row => rows[kind as ActionKind];
/** Files travel, which takes its time. */
export const isTransfer = ({ kind }: { kind: string }): boolean =>
  ['import', 'upload'].includes(actionRow(kind).family);

/** Each command presses one control of the board's window: here by the id of its element. */
export const commandControls = {
  fit: 'fit',
  arrange: 'arrange',
  group: 'group',
  undo: 'undo',
  redo: 'redo',
  saver: 'saver-toggle',
  boards: 'cloud-home',
  chat: 'board-chat-open',
  import: 'import',
  save: 'save',
  note: 'add-note',
  layers: 'layers-toggle',
  settings: 'header-more',
  review: 'review-links',
  share: 'collaborate',
  snip: 'snip',
  open: 'open',
  new: 'new',
  saveAs: 'save-as',
  help: 'keyboard-settings',
  lock: 'lock',
  zoomIn: 'zoom-in',
  zoomOut: 'zoom-out',
  zoomReset: 'zoom-reset',
} as const;

export const commands = Object.keys(commandControls);
