import { actions, event } from '../bridge/bridge.ts';
import type { HostingActions, HostingEvent } from './requests.ts';

export const hostingMembers = {
  collaborate: actions<HostingActions>('collaboration'),
  onCollaboration: event<HostingEvent>('collaboration'),
};
