// The model that the owner of the workspace has named: where it answers, its key, and what is asked of which.

import { hkdfSync } from 'node:crypto';
import { decrypt, encrypt } from '../../service/cipher.ts';
import type { Service } from '../../service/subject.ts';
import type { CallKind } from '../routes.ts';
import type { Provider } from './provider.ts';

export const modelTables = [
  // `accepted` is the site that has taken the key.
  `CREATE TABLE assistant_model (
     id INTEGER PRIMARY KEY CHECK (id = 1), settings TEXT NOT NULL, key BLOB, accepted TEXT NOT NULL DEFAULT ''
   )`,
];

/** In dollars for a million tokens. */
export type Prices = { read: number; written: number };

export type ModelSettings = {
  /** Without "/responses". */
  address: string;
  /** Does what has no model of its own. */
  model: string;
  kinds: Record<CallKind, { model: string } & Prices>;
};

type Row = { settings: string; key: Buffer | null; accepted: string };
const row = ({ store }: Pick<Service, 'store'>): Row | undefined =>
  store.get<Row>('SELECT settings, key, accepted FROM assistant_model');

export function modelSettings(service: Pick<Service, 'store'>): ModelSettings | undefined {
  const known = row(service);
  return known && JSON.parse(known.settings);
}

export const hasKey = (service: Pick<Service, 'store'>): boolean => !!row(service)?.key;

export const modelFor = ({ model, kinds }: ModelSettings, kind: CallKind): string => kinds[kind].model || model;

/** The key to it lies in the file that only the service's user can read. */
const cipherKey = ({ key }: Pick<Service, 'key'>) => new Uint8Array(hkdfSync('sha256', key, '', 'assistant', 32));

export const seal = (service: Pick<Service, 'key'>, text: string): Buffer => encrypt(cipherKey(service), text);
export const unseal = (service: Pick<Service, 'key'>, bytes: Buffer): string => decrypt(cipherKey(service), bytes);

export function providerOf(service: Service, { address }: ModelSettings): Provider {
  const key = row(service)?.key;
  try {
    return { address, key: key ? unseal(service, key) : '' };
  } catch {
    // The folder has lost that file. The provider will ask for a key, and the owner enters it again.
    return { address, key: '' };
  }
}

/** Has the model answered that is kept now? */
export const hasAnswered = (service: Service): boolean => !!row(service)?.accepted;

/** Without a new key it is the stored one, unless another site has taken that: no provider learns the key of another. */
export function providerWith(service: Service, settings: ModelSettings, newKey: string): Provider {
  const accepted = row(service)?.accepted;
  const isElsewhere = !!accepted && accepted !== new URL(settings.address).origin;
  if (newKey || isElsewhere) return { address: settings.address, key: newKey };
  return providerOf(service, settings);
}

export function keepModel(service: Service, settings: ModelSettings, { address, key }: Provider, works: boolean): void {
  service.store.run(
    'INSERT OR REPLACE INTO assistant_model VALUES (1, ?, ?, ?)',
    ...[JSON.stringify(settings), key ? seal(service, key) : null, works ? new URL(address).origin : ''],
  );
}

export const forgetModel = ({ store }: Service): void => void store.run('DELETE FROM assistant_model');
