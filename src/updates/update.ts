// How the application stands to its newest version.

export type UpdateStatus =
  | 'idle'
  /** Nothing installs updates for this copy. */
  | 'portable'
  | 'checking'
  | 'current'
  | 'available'
  | 'downloading'
  | 'ready'
  | 'installing'
  | 'error';

export type UpdateState = {
  status: UpdateStatus;
  /** The version that runs. */
  current: string;
  channel: 'beta';
  /** The version that the feed offers. */
  version: string | null;
  notes: string;
  percent: number;
  /** Says more than the status does. */
  message: string;
};

export type UpdateAction = 'status' | 'check' | 'download' | 'install';
