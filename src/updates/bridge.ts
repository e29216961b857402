// What the windows that show updates have in their bridge objects.

import { event, plain } from '../bridge/bridge.ts';
import type { UpdateAction, UpdateState } from './update.ts';

export const updateMembers = {
  updates: plain<[action: UpdateAction], UpdateState>('app-updates'),
  /** The whole state, after every change. */
  onUpdate: event<UpdateState>('app-update-state'),
};
