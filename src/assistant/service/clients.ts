// The clients by which the workspace is known at Google and Dropbox. Its owner registers them there and enters them here.

import { fields, isText, readJson } from '../../model/reading.ts';
import { Refusal } from '../../service/refusal.ts';
import type { Service } from '../../service/subject.ts';
import { seal, unseal } from './model.ts';
import { notSetUp, reach, type Site, sites } from './sites.ts';

export const clientTables = [
  `CREATE TABLE assistant_clients (
     site TEXT PRIMARY KEY, client TEXT NOT NULL, secret BLOB NOT NULL, accepted INTEGER NOT NULL DEFAULT 0
   )`,
];

/** Where a browser comes back to. The owner enters it at the site. */
export const returnAddress = ({ origin }: Pick<Service, 'origin'>, site: Site): string => `${origin}/assistant/${site}`;

export type Client = { client: string; secret: Buffer; accepted: number };
/** What the owner has entered, whether the site knows it or not. */
export const clientOf = ({ store }: Pick<Service, 'store'>, site: Site): Client | undefined =>
  store.get<Client>('SELECT client, secret, accepted FROM assistant_clients WHERE site = ?', site);

export const isSetUp = (service: Pick<Service, 'store'>, site: Site): boolean => !!clientOf(service, site)?.accepted;

/** Without a secret, the stored one counts. */
export function enteredClient(service: Service, site: Site, client: string, secret: string): Client {
  const sealed = secret ? seal(service, secret) : clientOf(service, site)?.secret;
  if (!sealed) throw new Refusal(400, 'Enter the secret as well.', { about: 'secret' });
  return { client, secret: sealed, accepted: 0 };
}

export const keepClient = ({ store }: Service, site: Site, { client, secret, accepted }: Client): void =>
  void store.run('INSERT OR REPLACE INTO assistant_clients VALUES (?, ?, ?, ?)', site, client, secret, accepted);

export const forgetClient = ({ store }: Service, site: Site): void =>
  void store.run('DELETE FROM assistant_clients WHERE site = ?', site);

export type Tokens = {
  access_token?: unknown;
  refresh_token?: unknown;
  /** In seconds. */
  expires_in?: unknown;
  scope?: unknown;
  /** There instead of all others. */
  error?: string;
};

/** Fails only where nothing is known afterwards. */
export async function askForTokens(
  service: Service,
  site: Site,
  wish: Record<string, string>,
  known = clientOf(service, site),
): Promise<Tokens> {
  if (!known) throw notSetUp(site);
  let secret: string;
  try {
    secret = unseal(service, known.secret);
  } catch {
    // The folder has lost the key to it: the owner enters it again.
    throw notSetUp(site);
  }
  // With a code, Dropbox takes either the secret or the verifier.
  const proof = site === 'dropbox' && wish['code_verifier'] ? undefined : { client_secret: secret };
  const body = new URLSearchParams({ client_id: known.client, ...proof, ...wish });
  const answer = await reach(site, sites[site].token, { method: 'POST', body, redirect: 'error' });
  const said = fields(readJson(await answer.text().catch(() => '')));
  if (answer.ok && isText(said['access_token'])) return said;
  if (answer.status >= 500 || answer.status === 429)
    throw new Refusal(502, `${sites[site].name} is temporarily unavailable. Try again in a moment.`);
  return { error: `${said['error'] ?? 'unknown'} ${said['error_description'] ?? ''}` };
}

/** Asks with a code that nobody has given out: a site refuses a client that it doesn't know before it looks at the code. */
export async function tryClient(service: Service, site: Site, client: Client): Promise<void> {
  const wish = { grant_type: 'authorization_code', code: 'none', redirect_uri: returnAddress(service, site) };
  const { error = '' } = await askForTokens(service, site, wish, client);
  const name = site === 'google' ? 'Google' : 'Dropbox';
  if (error.includes('redirect_uri'))
    throw new Refusal(400, `${name} doesn’t know the redirect URI yet. Enter it there as it stands here.`);
  if (!error.includes('invalid_grant'))
    throw new Refusal(400, `${name} doesn’t know this client, or the secret is another’s.`, { about: 'secret' });
}
