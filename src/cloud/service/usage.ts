// What the owner of the workspace has to look after: room on the disk.

import { isDiskFull } from '../../service/refusal.ts';
import { on, type Service, type Subject } from '../../service/subject.ts';
import { usageRoutes } from '../routes.ts';
import { workspaceOwner } from './guards.ts';

export type Alert = { id: string; message: string; began_at: number };

const gigabyte = 1e9;

const isNearlyFull = ({ free, size }: { free: number; size: number }): boolean =>
  free < Math.min(size / 10, 40 * gigabyte);

/** What is wrong right now. The same trouble keeps its id as long as it lasts; when it comes back it gets a new one. */
export async function alerts(service: Service): Promise<Alert[]> {
  const { store, files, now, newId } = service;
  const isFull = isNearlyFull(files.disk);
  const open = () => store.all<Alert>('SELECT id, message, began_at FROM alerts WHERE ended_at IS NULL');
  const known = open();
  if (isFull === known.length > 0) return known;
  const alert = { id: newId(), message: 'The disk is nearly full.', began_at: now() };
  try {
    if (isFull) store.run('INSERT INTO alerts VALUES (?, ?, ?, NULL)', alert.id, alert.message, alert.began_at);
    else store.run('UPDATE alerts SET ended_at = ? WHERE ended_at IS NULL', now());
  } catch (error) {
    if (!isDiskFull(error)) throw error;
    // Too full to write even this down.
    return [{ ...alert, id: 'full' }];
  }
  return open();
}

export const usage: Subject = {
  name: 'usage',
  tables: [
    `CREATE TABLE alerts (
       id TEXT PRIMARY KEY, message TEXT NOT NULL, began_at INTEGER NOT NULL, ended_at INTEGER
     ) WITHOUT ROWID`,
  ],
  handlers: (service) => [
    on(usageRoutes.alerts, workspaceOwner, async () => ({
      alerts: (await alerts(service)).map(({ id, message }) => ({ id, message })),
    })),
  ],
};
