// The accounts that members have linked. What opens them is sealed and never leaves the service.

import { createHash, createHmac, randomBytes } from 'node:crypto';
import { setTimeout as wait } from 'node:timers/promises';
import { people } from '../../cloud/service/members.ts';
import { hash } from '../../cloud/service/sessions.ts';
import { isolated } from '../../model/isolated.ts';
import { fields, isText } from '../../model/reading.ts';
import { Refusal } from '../../service/refusal.ts';
import { accountPlace } from '../../service/streams.ts';
import type { Service } from '../../service/subject.ts';
import { askForTokens, clientOf, isSetUp, returnAddress } from './clients.ts';
import { seal, unseal } from './model.ts';
import { driveScope, expired, mailScope, notLinked, notSetUp, reach, refusalIn, type Site, sites } from './sites.ts';

/**
 * The primary key of `assistant_links` allows a member one account for each site; linking again
 * replaces the row. `token` holds the sealed refresh token, while access tokens stay in memory.
 */
export const linkTables = [
  // `state` is the hash of what the browser brings back.
  `CREATE TABLE assistant_linking (
     state TEXT PRIMARY KEY, account TEXT NOT NULL REFERENCES accounts, site TEXT NOT NULL, at INTEGER NOT NULL
   );
   CREATE TABLE assistant_links (
     account TEXT NOT NULL REFERENCES accounts, site TEXT NOT NULL, email TEXT NOT NULL, token BLOB NOT NULL,
     scope TEXT NOT NULL, PRIMARY KEY (account, site)
   )`,
];

type Link = { account: string; site: Site; email: string; token: Buffer; scope: string };
export type Linking = { account: string; site: Site };
/** `root` is where a team's folders begin at Dropbox. */
type Access = { token: string; until: number; root?: string };

/** In milliseconds. */
const lifetime = 30 * 60_000;
/**
 * If a site asks for a longer pause than this, the user is told at once and nobody is kept
 * waiting.
 */
const longestWait = 20_000;
const mostBegun = 10;

export type Links = ReturnType<typeof createLinks>;

export function createLinks(service: Service) {
  const { store, now } = service;
  // Holds promises and not tokens, so that a refresh under way can be shared. The key is the
  // account and the site with a space between.
  const access = new Map<string, Promise<Access>>();

  const linkOf = (account: string, site: Site): Link | undefined =>
    store.get<Link>('SELECT * FROM assistant_links WHERE account = ? AND site = ?', account, site);

  /** Made of the state each time, so that it is kept nowhere. */
  const verifierOf = (state: string): string =>
    createHmac('sha256', service.key).update(`link ${state}`).digest('base64url');

  /** Where the browser goes. What it brings back counts once. */
  function begin(account: string, site: Site): string {
    const { client, accepted } = clientOf(service, site) ?? {};
    if (!client || !accepted) {
      const owner = people(store)[0]!;
      const way =
        account === owner.id
          ? 'Enter a client for it in Home, under Assistant.'
          : `${isolated(owner.name)} can enter a client for it in Home, under Assistant.`;
      throw notSetUp(site, way);
    }
    // The state itself goes only to the browser; the table gets its hash. From the table alone
    // nobody could finish a link or work out the verifier.
    const state = randomBytes(32).toString('base64url');
    store.write(() => {
      store.run('DELETE FROM assistant_linking WHERE at < ?', now() - lifetime);
      // Whoever begins again and again fills nothing.
      store.run(
        `DELETE FROM assistant_linking WHERE state IN
           (SELECT state FROM assistant_linking WHERE account = ? ORDER BY at DESC LIMIT -1 OFFSET ?)`,
        ...[account, mostBegun - 1],
      );
      // Before this, all but the nine newest rows of the account were deleted, so there are at
      // most ten with this one.
      store.run('INSERT INTO assistant_linking VALUES (?, ?, ?, ?)', hash(state), account, site, now());
    });
    const { authorize, asks } = sites[site];
    // The browser carries only the SHA-256 of the verifier. The verifier itself is sent in
    // `finish`, straight to the site, which compares the two.
    return `${authorize}?${new URLSearchParams({
      ...{ client_id: client, redirect_uri: returnAddress(service, site), response_type: 'code', state },
      code_challenge: createHash('sha256').update(verifierOf(state)).digest('base64url'),
      code_challenge_method: 'S256',
      ...asks,
    })}`;
  }

  /** Who has begun what the browser comes back from. */
  const linking = (site: Site, state: string): Linking | undefined =>
    store.get<Linking>(
      'SELECT account, site FROM assistant_linking WHERE state = ? AND site = ? AND at > ?',
      ...[hash(state), site, now() - lifetime],
    );

  // Answers whether there was something to delete. Of two calls with the same state only one gets
  // true.
  const endLinking = (state: string): boolean =>
    store.run('DELETE FROM assistant_linking WHERE state = ?', hash(state)).changes > 0;

  /** Answers the address of the linked account. */
  async function finish(site: Site, state: string, code: string): Promise<string> {
    const started = linking(site, state);
    // The state is used up before the code is exchanged. If a later step fails, the member has to
    // begin anew.
    if (!started || !endLinking(state)) throw new Refusal(410, 'This link has ended. Start it again in Quillfen.');
    const { account } = started;
    const { name } = sites[site];
    const given = await askForTokens(service, site, {
      ...{ grant_type: 'authorization_code', code, redirect_uri: returnAddress(service, site) },
      code_verifier: verifierOf(state),
    });
    const { access_token: token, refresh_token: lasting } = given;
    // Without the refresh token the link would end with the first access token, so both are
    // required.
    if (!isText(token) || !isText(lasting))
      throw new Refusal(502, `${name} could not be linked. Start it again in Quillfen.`);
    const scope = isText(given.scope) ? given.scope : '';
    // Google lets its users leave out a part.
    if (site === 'google' && !scope.includes(mailScope))
      throw new Refusal(403, 'Google was not asked to show your mail. Link Gmail again, and tick all that it asks.');
    const email = await emailOf(site, token);
    const before = linkOf(account, site);
    // Only another mailbox is taken back. With the same address, revoking the old grant could take
    // the new one along. This comes before the row is replaced, because `revoke` may still need
    // the old token from it.
    if (before && before.email !== email) await revoke(before);
    // Comes after `revoke`, which may just have put a token of the old account here. The next call
    // then refreshes with the new row.
    access.delete(`${account} ${site}`);
    store.run(
      'INSERT OR REPLACE INTO assistant_links VALUES (?, ?, ?, ?, ?)',
      ...[account, site, email, seal(service, lasting), scope],
    );
    tell(account);
    return email;
  }

  const tell = (account: string): void => service.streams.tell(accountPlace(account), { type: 'links' });

  // Gmail names the address `emailAddress`, Dropbox `email`. If both are missing the text is
  // empty, and `status` takes that as not linked.
  async function emailOf(site: Site, token: string): Promise<string> {
    const { email, emailAddress } = fields(await (await askAbout(site, token)).json());
    return String(emailAddress ?? email ?? '');
  }

  async function askAbout(site: Site, token: string): Promise<Response> {
    const headers = { Authorization: `Bearer ${token}` };
    // Dropbox wants POST even for a question without arguments.
    const answer = await (site === 'google'
      ? reach(site, 'https://gmail.googleapis.com/gmail/v1/users/me/profile', { headers })
      : reach(site, 'https://api.dropboxapi.com/2/users/get_current_account', { method: 'POST', headers }));
    if (!answer.ok) throw await refusalIn(site, answer, `${sites[site].name} doesn’t know this account.`);
    return answer;
  }

  // Trades the sealed refresh token for a short-lived access token. It doesn't look at `access`;
  // callers go through `accessTo`, so that one refresh isn't doubled.
  async function refresh(account: string, site: Site): Promise<Access> {
    const link = linkOf(account, site);
    if (!link) throw notLinked(site);
    const wish = { grant_type: 'refresh_token', refresh_token: opened(link) };
    const { access_token: token, expires_in: seconds, error } = await askForTokens(service, site, wish);
    if (error?.includes('invalid_grant')) {
      // The token is compared as well: if the member has linked anew while the site was asked, the
      // new row stays.
      store.run('DELETE FROM assistant_links WHERE account = ? AND site = ? AND token = ?', account, site, link.token);
      tell(account);
      throw expired(site);
    }
    if (!isText(token))
      throw new Refusal(
        502,
        `${sites[site].name} no longer accepts this service. Its owner can look at it in Home, under Assistant.`,
      );
    // Ends a minute early, so that a token doesn't run out on its way. With 3600 seconds it counts
    // for 59 minutes; a missing or unreadable number is taken as an hour.
    const until = now() + (Number(seconds) || 3600) * 1000 - 60_000;
    if (site === 'google') return { token, until };
    const { root_info: root } = fields(await (await askAbout(site, token)).json());
    // Without a namespace this is empty, and `call` then leaves out the header for it.
    return { token, until, root: String(fields(root)['root_namespace_id'] ?? '') };
  }

  // A token that can't be unsealed is treated like one that has run out: the member has to link
  // again.
  function opened({ site, token }: Link): string {
    try {
      return unseal(service, token);
    } catch {
      throw expired(site);
    }
  }

  /** One refresh serves all who ask meanwhile. */
  async function accessTo(account: string, site: Site): Promise<Access> {
    const key = `${account} ${site}`;
    // Kept to be compared after the wait, during which another caller may have replaced it.
    const pending = access.get(key);
    const known = await pending;
    if (known && known.until > now()) return known;
    // Somebody else was quicker, so theirs is looked at from the start. Between this check and
    // `set` nothing is awaited, so no second refresh can slip in.
    if (access.get(key) !== pending) return accessTo(account, site);
    const asked = refresh(account, site);
    access.set(key, asked);
    // A failure isn't kept, or it would be answered to whoever asks later. Those who wait on
    // `asked` still get the error.
    asked.catch(() => access.delete(key));
    return asked;
  }

  /** Fails with what the user has to know. Whoever is sent away for a moment comes back. */
  async function call(
    { account, site, missing }: { account: string; site: Site; missing: string },
    address: string,
    request: RequestInit = {},
    tries = 3,
  ): Promise<Response> {
    const { token, root } = await accessTo(account, site);
    const headers = new Headers(request.headers);
    headers.set('Authorization', `Bearer ${token}`);
    // Makes paths begin at the root of the team and not at the member's own folder. Only Dropbox
    // has a `root`.
    if (root) headers.set('Dropbox-API-Path-Root', JSON.stringify({ '.tag': 'root', root }));
    const answer = await reach(site, address, { ...request, headers });
    if (answer.ok) return answer;
    const refusal = await refusalIn(site, answer, missing);
    // It may have been taken back, or Dropbox has moved the folders of a team.
    if (tries > 1 && (answer.status === 401 || answer.status === 422)) {
      access.delete(`${account} ${site}`);
      // One try is left, so a second 401 or 422 is thrown and can't loop. The request is sent
      // again as it was, so its body must be one that can be read twice, such as text or bytes,
      // and no stream.
      return call({ account, site, missing }, address, request, 1);
    }
    // The header counts seconds. If it is missing or holds a date, the pause grows with each try:
    // 1333 ms with three tries left, 2000 ms with two.
    const pause = Number(answer.headers.get('retry-after')) * 1000 || 4000 / tries;
    // Only a 429 is worth waiting for. Other refusals, the last try and too long a pause end here.
    if (tries < 2 || refusal.status !== 429 || pause > longestWait) throw refusal;
    await wait(pause);
    return call({ account, site, missing }, address, request, tries - 1);
  }

  /** Takes the grant back at the site. Another member may have linked the same mailbox, and would lose it. */
  async function revoke(link: Link): Promise<boolean> {
    const { account, site, email } = link;
    // Looks for the same mailbox under another account, and leaves the grant alone if there is
    // one.
    if (store.get('SELECT 1 FROM assistant_links WHERE site = ? AND email = ? AND account <> ?', site, email, account))
      return false;
    try {
      if (site === 'google') {
        const body = new URLSearchParams({ token: opened(link) });
        return (await reach(site, 'https://oauth2.googleapis.com/revoke', { method: 'POST', body })).ok;
      }
      // Dropbox revokes by the access token in the header, so a fresh one may be needed first.
      // Google takes the stored token in the body.
      const { token } = await accessTo(account, site);
      const headers = { Authorization: `Bearer ${token}` };
      return (await reach(site, 'https://api.dropboxapi.com/2/auth/token/revoke', { method: 'POST', headers })).ok;
    } catch {
      // Whatever goes wrong, unlinking goes on. The caller only learns that the grant may remain.
      return false;
    }
  }

  /** Answers whether the grant is gone at the site as well. */
  async function unlink(account: string, site: Site): Promise<boolean> {
    const link = linkOf(account, site);
    // Has to come before the row is deleted, since a refresh reads it. Where nothing was linked,
    // nothing is left to revoke.
    const isRevoked = link ? await revoke(link) : true;
    store.run('DELETE FROM assistant_links WHERE account = ? AND site = ?', account, site);
    access.delete(`${account} ${site}`);
    tell(account);
    return isRevoked;
  }

  return {
    ...{ begin, linking, endLinking, finish, call, unlink },

    status(account: string, site: Site) {
      // Without a row both are empty, so the member counts as not linked and without Drive.
      const { email = '', scope = '' } = linkOf(account, site) ?? {};
      return {
        linked: !!email,
        email,
        configured: isSetUp(service, site),
        driveConnected: scope.includes(driveScope),
      };
    },

    /** How many members have linked an account there. */
    count: (site: Site): number =>
      store.get<{ n: number }>('SELECT count(*) AS n FROM assistant_links WHERE site = ?', site)!.n,

    /** What was linked by another client opens nothing any more. */
    async unlinkAll(site: Site): Promise<void> {
      const all = store.all<Link>('SELECT * FROM assistant_links WHERE site = ?', site);
      await Promise.all(all.map(({ account }) => unlink(account, site)));
    },

    /** Who has left the workspace leaves nothing open. */
    async tidy(): Promise<void> {
      const left = store.all<Link>(
        'SELECT l.* FROM assistant_links l JOIN accounts ON id = l.account WHERE left_at IS NOT NULL',
      );
      // One after another on purpose: if two who left had the same mailbox, the first only loses
      // the row, and the second, now the last, revokes the grant.
      for (const { account, site } of left) await unlink(account, site);
    },
  };
}
