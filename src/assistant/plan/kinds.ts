// All that a plan can ask for. Its actions are carried out by families: those of one plan belong to one.

import { settingsActions } from '../../tables/views/view-actions.ts';
import { objectKinds } from './creation.ts';

export const tableKinds = [
  'table-column',
  'table-row',
  'table-update-row',
  'table-move-rows',
  'table-reorder-sections',
  'table-delete-row',
  'table-update-column',
  'table-delete-column',
  'table-section',
  'table-update-section',
  'table-delete-section',
  'table-settings',
  'table-work-policy',
  'table-share-records',
  'table-revoke-sharing',
  'table-create',
  'table-select',
  'table-reorder',
  'table-delete',
  'table-batch',
  ...settingsActions,
] as const;

export const actionKinds = ['note', 'move', 'command', ...tableKinds, ...objectKinds] as const;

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
