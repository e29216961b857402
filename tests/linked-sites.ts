// Google and Dropbox, played in this process for an online service that runs in it: their sign-in pages, a mailbox, files on
// Google Drive and in Dropbox. Nothing is asked of the real ones. They are as strict as their descriptions say, and no test
// shows more than that.
//
//   const sites = playSites();
//   sites.mail.push({ id: 'a1', from: 'Ilse <ilse@studio.example>', subject: 'Lamp', text: 'The brass one.' });
//   sites.dropbox.folders.add('/Lamps');
//   await sites.setUp(mara);                      the workspace's clients, on the page "Assistant"
//   await sites.link(mara, 'google');             as the member does it in the browser
//   sites.expire(); sites.limit(2); sites.fail('append_v2', 503);
//   sites.stop();

import { createHash, randomUUID } from 'node:crypto';
import { sourceRoutes } from '../src/assistant/routes.ts';
import { ask } from '../src/cloud/core/ask.ts';
import { type TestMember, visit } from './service.ts';

/**
 * Only `id` is needed. A mail without `threadId` stands in a thread of its own under its own id,
 * both in lists and when a thread is asked for.
 */
export type PlayedMail = {
  id: string;
  threadId?: string;
  from?: string;
  subject?: string;
  text?: string;
  html?: string;
  files?: { name: string; type?: string; body: Uint8Array }[];
};
/**
 * A file without a `parent` is listed only when the query names no folder. Without a `body` it has
 * no size, and its content can't be read.
 */
type DriveFile = { id: string; name: string; type: string; body?: Uint8Array; parent?: string };
type Site = 'google' | 'dropbox';
type Answer = Response | object | undefined;
/**
 * One request, taken apart once in the replaced `fetch`. `form` is filled only for token and
 * revoke addresses; `args` comes from the Dropbox argument header or a JSON body, and is an empty
 * object otherwise.
 */
type Call = { url: URL; form: URLSearchParams; args: Record<string, never>; body: Buffer; headers: Headers };

const client = { google: 'quillfen.apps.example', dropbox: 'quillfen-key' } as const;
export const clientSecret = 'client-secret-0123456789';
/**
 * Holds for mail lists and for Dropbox lists and searches. A test needs more than 100 entries to
 * see a second page; Drive folders come whole.
 */
const pageSize = 100;

/**
 * Replaces the global `fetch` at once and keeps all state in this call. A second call made before
 * `stop` takes the first one's `fetch` for the real one, so they have to be stopped in reverse
 * order.
 */
export function playSites({ email = 'mara@mail.example' } = {}) {
  const real = globalThis.fetch;
  const mail: PlayedMail[] = [];
  const drive: DriveFile[] = [];
  // Keys are full paths with a leading slash, in the case in which they were written. An upload
  // adds no folder, so a test adds those it wants listed.
  const dropbox = { files: new Map<string, Buffer>(), folders: new Set<string>() };
  const sessions = new Map<string, Buffer>();
  /** By code: what was agreed to. */
  const codes = new Map<string, URLSearchParams>();
  /** Those that are good. */
  const [lasting, short] = [new Set<string>(), new Set<string>()];
  // Each is used up by the first request whose path contains its words; earlier ones go first.
  const failures: { path: string; status: number; body: object; headers: Record<string, string> }[] = [];
  // Host and path without the query, noted before failures and tokens are looked at, so refused
  // calls are here too.
  const requests: string[] = [];

  const refuse = (status: number, body: object, headers: Record<string, string> = {}): Response =>
    Response.json(body, { status, headers });
  const summary = (error_summary: string, error = {}) => refuse(409, { error_summary, error });

  function token({ url, form }: Call): Answer {
    const site: Site = url.host.includes('google') ? 'google' : 'dropbox';
    // Dropbox with a verifier must come without a secret: `get` gives null for a field that isn't
    // there, and null is what is compared. Google, and a Dropbox refresh without a verifier, must
    // send the secret.
    const isProved = site === 'dropbox' && form.has('code_verifier');
    if (form.get('client_id') !== client[site] || form.get('client_secret') !== (isProved ? null : clientSecret))
      return refuse(401, { error: 'invalid_client' });
    const refreshed = form.get('refresh_token');
    if (refreshed) {
      if (!lasting.has(refreshed)) return refuse(400, { error: 'invalid_grant', error_description: 'Revoked.' });
    } else {
      const agreed = codes.get(form.get('code') ?? '');
      // Taken away before it is checked, so a code works once, even if that one attempt is
      // refused.
      codes.delete(form.get('code') ?? '');
      // The challenge sent to the sign-in page has to be the SHA-256 of this verifier in
      // base64url. An unknown code leaves `agreed` undefined, which can't equal a digest, and is
      // refused in the same way.
      const proof = createHash('sha256')
        .update(form.get('code_verifier') ?? '')
        .digest('base64url');
      if (agreed?.get('code_challenge') !== proof || agreed.get('redirect_uri') !== form.get('redirect_uri'))
        return refuse(400, { error: 'invalid_grant', error_description: 'Bad code.' });
    }
    const access_token = `access-${randomUUID()}`;
    short.add(access_token);
    // A refresh keeps its lasting token and doesn't send it back; only the exchange of a code
    // hands out a new one.
    const refresh_token = refreshed ?? `lasting-${randomUUID()}`;
    lasting.add(refresh_token);
    const scope = 'https://www.googleapis.com/auth/gmail.readonly https://www.googleapis.com/auth/drive.readonly';
    // The 3600 seconds are only told, not counted: an access token stays good until `expire` or
    // `withdraw`.
    return { access_token, expires_in: 3600, token_type: 'Bearer', scope, ...(!refreshed && { refresh_token }) };
  }

  const encode = (text: Uint8Array | string): string => Buffer.from(text).toString('base64url');
  const written = (mimeType: string, text: string, partId: string) => ({
    ...{ partId, mimeType, filename: '', headers: [{ name: 'Content-Type', value: `${mimeType}; charset=utf-8` }] },
    body: { size: text.length, data: encode(text) },
  });
  // Builds the nested tree of a mail: part 0 holds the text as 0.0 and the HTML as 0.1, each only
  // if there is one, and attachments follow from part 1.
  const message = ({
    id,
    threadId = id,
    from = 'ilse@studio.example',
    subject = '',
    text = '',
    html,
    files = [],
  }: PlayedMail) => ({
    ...{ id, threadId },
    payload: {
      ...{ partId: '', mimeType: 'multipart/mixed', filename: '', body: { size: 0 } },
      headers: Object.entries({ From: from, To: email, Subject: subject, 'X-Spam': 'no' }).map(([name, value]) => ({
        name,
        value,
      })),
      parts: [
        {
          ...{ partId: '0', mimeType: 'multipart/alternative', filename: '', body: { size: 0 } },
          parts: [
            ...(text ? [written('text/plain', text, '0.0')] : []),
            ...(html ? [written('text/html', html, '0.1')] : []),
          ],
        },
        ...files.map(({ name, type = 'application/pdf', body }, at) => ({
          ...{ partId: String(at + 1), mimeType: type, filename: name, headers: [] },
          // Another one with each look.
          body: { size: body.length, attachmentId: `${randomUUID()}.${at}` },
        })),
      ],
    },
  });

  function gmail({ url }: Call): Answer {
    // For /gmail/v1/users/me/messages/a1/attachments/x this gives "messages", "a1" and "x"; the
    // gap skips the word "attachments".
    const [what, id, , attachment] = url.pathname.split('/').slice(5);
    if (what === 'profile') return { emailAddress: email };
    const found =
      what === 'threads'
        ? mail.filter(({ id: own, threadId = own }) => threadId === id)
        : mail.filter((each) => each.id === id);
    if (id && !found.length) return refuse(404, { error: { code: 404, message: 'Requested entity was not found.' } });
    if (what === 'threads') return { messages: found.map(message) };
    // Only the number after the dot counts. A UUID has no dot, so an attachment id from any
    // earlier look still finds its file.
    if (attachment) return { data: encode(found[0]!.files![Number(attachment.split('.')[1])]!.body) };
    if (id) return message(found[0]!);
    const query = (url.searchParams.get('q') ?? '').toLowerCase();
    // A plain search for the words in sender, subject and text, not in the HTML. An empty query
    // finds every mail.
    const matches = mail.filter((each) =>
      JSON.stringify([each.from, each.subject, each.text]).toLowerCase().includes(query),
    );
    // The page token is the index at which the next page starts. With 250 matches the pages start
    // at 0, 100 and 200, and the last carries no token.
    const from = Number(url.searchParams.get('pageToken') ?? 0);
    const next = from + pageSize;
    // Without matches the field `messages` is left out altogether instead of being an empty list,
    // so a reader has to cope with its absence.
    return {
      ...(matches.length && { messages: matches.slice(from, next).map(({ id, threadId = id }) => ({ id, threadId })) }),
      ...(next < matches.length && { nextPageToken: String(next) }),
      resultSizeEstimate: matches.length,
    };
  }

  function googleDrive({ url }: Call): Answer {
    const [id, action] = url.pathname.split('/').slice(4);
    if (!id) {
      // The folder is read out of the query. If no such clause is found it stays undefined, which
      // matches the files without a parent.
      const folder = /'([\w-]+)' in parents/.exec(url.searchParams.get('q') ?? '')?.[1];
      const files = drive.filter(({ parent }) => parent === folder);
      return {
        files: files.map(({ id, name, type, body }) => ({
          id,
          name,
          mimeType: type,
          size: body && String(body.length),
        })),
      };
    }
    const file = drive.find((each) => each.id === id);
    if (!file) return refuse(404, { error: { code: 404, message: 'File not found.' } });
    // An export gives the stored bytes as they are, whatever type was asked for, so a test stores
    // what the export should yield.
    if (action === 'export' || url.searchParams.get('alt') === 'media') return new Response(new Uint8Array(file.body!));
    return { name: file.name, mimeType: file.type };
  }

  // Dropbox's content hash: SHA-256 of each block of 4 MiB, then SHA-256 of those digests in a
  // row. 5 MiB make two digests, so 64 bytes are hashed at the end.
  const hash = (bytes: Buffer): string => {
    const digests = [];
    for (let at = 0; at < bytes.length; at += 4 * 1024 * 1024)
      digests.push(
        createHash('sha256')
          .update(bytes.subarray(at, at + 4 * 1024 * 1024))
          .digest(),
      );
    return createHash('sha256').update(Buffer.concat(digests)).digest('hex');
  };
  // Whatever isn't among the files is described as a folder, even a path that doesn't exist, so
  // callers look the path up first. An empty file is still a file, as an empty Buffer is truthy.
  const entry = (path: string) => {
    const bytes = dropbox.files.get(path);
    const known = { name: path.slice(path.lastIndexOf('/') + 1), id: `id:${encode(path)}`, path_display: path };
    return bytes
      ? { '.tag': 'file', ...known, size: bytes.length, content_hash: hash(bytes) }
      : { '.tag': 'folder', ...known };
  };
  const paths = () => [...dropbox.folders, ...dropbox.files.keys()];
  const same = (one: string, other: string): boolean => one.toLowerCase() === other.toLowerCase();
  // "/Lamps/a.txt" gives "/Lamps", and "/Lamps" gives the empty string, which is how the root is
  // asked for.
  const parent = (path: string): string => path.slice(0, path.lastIndexOf('/'));
  // The cursor carries the whole list of paths and the next start, so files added between two
  // pages neither shift nor repeat entries.
  const paged = (all: readonly string[], from = 0) => ({
    all: all.slice(from, from + pageSize).map(entry),
    has_more: from + pageSize < all.length,
    cursor: JSON.stringify([all, from + pageSize]),
  });

  function dropboxFiles({ url, args, body, headers }: Call): Answer {
    const route = url.pathname.replace('/2/', '');
    if (route === 'users/get_current_account') return { email, root_info: { root_namespace_id: '7' } };
    if (route === 'auth/token/revoke') {
      lasting.clear();
      return {};
    }
    // The account answer above names namespace 7 as the root, and whatever follows must send it
    // back in this header. The account call and the revocation come before this check, so they
    // work without it.
    if (!headers.get('dropbox-api-path-root')?.includes('"7"')) return refuse(422, { error_summary: 'invalid_root/' });
    const { path = '', cursor, options, query = '', commit } = args as Record<string, string> & Record<string, never>;
    const known = paths().find((each) => same(each, path));
    const missing = summary('path/not_found/');
    if (route === 'files/get_metadata') return known ? entry(known) : missing;
    if (route === 'files/list_folder' || route === 'files/list_folder/continue') {
      if (path && !known) return missing;
      // With a cursor, its own list goes on and the path plays no part. Otherwise only direct
      // children are listed, not what lies deeper.
      const [all, from] = cursor ? JSON.parse(cursor) : [paths().filter((each) => same(parent(each), path)), 0];
      const { all: entries, ...rest } = paged(all, from);
      return { entries, ...rest };
    }
    if (route === 'files/search_v2') {
      const { path: folder } = options as unknown as { path: string };
      // The query may match anywhere in the path, folder names included, and ignores case; the
      // folder in front is compared exactly.
      const found = paths().filter(
        (each) => each.startsWith(folder) && each.toLowerCase().includes(String(query).toLowerCase()),
      );
      const { all, ...rest } = paged(found);
      return { matches: all.map((metadata) => ({ metadata: { '.tag': 'metadata', metadata } })), ...rest };
    }
    if (route === 'files/download') {
      // Here `path` has to be the id from an entry, such as one in a list, not a path.
      const found = [...dropbox.files.keys()].find((each) => entry(each).id === path);
      if (!found) return missing;
      // A header can't carry every character, so those beyond ASCII become underscores:
      // "Küche.pdf" arrives as "K_che.pdf".
      const result = JSON.stringify({ name: entry(found).name }).replace(/[\u007f-\uffff]/g, '_');
      return new Response(new Uint8Array(dropbox.files.get(found)!), { headers: { 'dropbox-api-result': result } });
    }
    if (route === 'files/upload_session/start') {
      const session_id = randomUUID();
      sessions.set(session_id, Buffer.alloc(0));
      return { session_id };
    }
    // Appending and finishing share these checks: the session must exist, and the offset must be
    // exactly what has arrived.
    const { session_id: id, offset } = (cursor ?? {}) as unknown as { session_id: string; offset: number };
    const sent = sessions.get(id);
    if (!sent) return summary('not_found/');
    // After 8 bytes an offset of 4 is refused with a `correct_offset` of 8, from which a sender
    // can go on after a lost answer.
    if (sent.length !== offset) return summary('incorrect_offset/', { correct_offset: sent.length });
    if (route === 'files/upload_session/append_v2') {
      sessions.set(id, Buffer.concat([sent, body]));
      return new Response('null');
    }
    const { path: to, mode, autorename } = commit as unknown as { path: string; mode: string; autorename: boolean };
    const there = paths().find((each) => same(each, to));
    // What is there may only be met again with the same bytes and the mode "add"; then the upload
    // succeeds and the old spelling of the path stays. Other bytes, or a folder of that name, are
    // a conflict.
    if (there && !(dropbox.files.get(there)?.equals(sent) && mode === 'add')) return summary('path/conflict/file/');
    // Thrown rather than answered, so the caller's `fetch` rejects.
    if (autorename) throw new Error('A second file would appear.');
    dropbox.files.set(there ?? to, sent);
    sessions.delete(id);
    return entry(there ?? to);
  }

  const hosts: Readonly<Record<string, (call: Call) => Answer>> = {
    'oauth2.googleapis.com': (call) => {
      if (call.url.pathname !== '/revoke') return token(call);
      // Google's revocation ends just the lasting token it names; Dropbox's, in `dropboxFiles`,
      // ends all of them. Access tokens already given out stay good in both cases.
      return lasting.delete(call.form.get('token') ?? '') ? {} : refuse(400, { error: 'invalid_token' });
    },
    'gmail.googleapis.com': gmail,
    'www.googleapis.com': googleDrive,
    'api.dropboxapi.com': (call) => (call.url.pathname === '/oauth2/token' ? token(call) : dropboxFiles(call)),
    'content.dropboxapi.com': dropboxFiles,
  };

  // The order matters: a planned failure comes before the token check, so it strikes even with an
  // expired token, and the play function runs only after both.
  globalThis.fetch = async (input, init = {}) => {
    const url = new URL(String(input));
    const play = hosts[url.host];
    if (!play) return real(input, init);
    requests.push(`${url.host}${url.pathname}`);
    const headers = new Headers(init.headers);
    const at = failures.findIndex(({ path }) => url.pathname.includes(path));
    if (at >= 0) {
      const [{ status, body, headers }] = failures.splice(at, 1) as [(typeof failures)[number]];
      // The kind of error a real `fetch` rejects with when the network fails.
      if (!status) throw new TypeError('fetch failed');
      return refuse(status, body, headers);
    }
    // Dropbox's own revocation also ends in "revoke", but lies under /2/ and needs an access token
    // like other calls. "/oauth2/token" doesn't start with /2/ and needs none.
    const isToken = /token$|revoke$/.test(url.pathname) && !url.pathname.startsWith('/2/');
    if (!isToken && !short.has(headers.get('authorization')?.replace('Bearer ', '') ?? ''))
      return refuse(401, { error: { code: 401 }, error_summary: 'expired_access_token/' });
    // `Response` reads every kind of body that `fetch` takes, so strings, forms and bytes all end
    // up as one Buffer.
    const body = Buffer.from(await new Response(init.body).arrayBuffer());
    const isJson = headers.get('content-type') === 'application/json';
    const args = JSON.parse(headers.get('dropbox-api-arg') ?? (isJson && body.length ? body.toString() : '{}'));
    const answer = play({ url, headers, body, args, form: new URLSearchParams(isToken ? body.toString() : '') });
    return answer instanceof Response ? answer : Response.json(answer ?? null);
  };

  /** What the user does on the site's own page. Answers where the browser is sent then. */
  function agree(address: string): URL {
    // The whole query of the sign-in address is kept under the code, because `token` later
    // compares its challenge and redirect address. The state goes back unchanged.
    const { searchParams } = new URL(address);
    const code = randomUUID();
    codes.set(code, searchParams);
    return new URL(
      `${searchParams.get('redirect_uri')}?${new URLSearchParams({ code, state: searchParams.get('state')! })}`,
    );
  }

  // These are the same arrays, map and set that the answers are read from, so what a test adds or
  // removes counts from the next request on.
  return {
    ...{ mail, drive, dropbox, requests, agree },
    setUp: async (owner: TestMember): Promise<void> => {
      for (const site of ['google', 'dropbox'] as const)
        await visit(owner, '/assistant/clients', { site, client: client[site], secret: clientSecret });
    },
    async link(member: TestMember, site: Site): Promise<void> {
      // The service makes the sign-in address, `agree` consents, and the member then visits the
      // way back, during which the code can be exchanged. Any status but 200 throws with the
      // page's text.
      const { url } = await ask(member, site === 'google' ? sourceRoutes.linkMail : sourceRoutes.linkDropbox, {});
      const { pathname, search } = agree(url);
      const { text, status } = await visit(member, pathname + search);
      if (status !== 200) throw new Error(text);
    },
    /** Tokens that last an hour are over. */
    expire: (): void => short.clear(),
    /** The user has taken the grants back at the site. */
    withdraw: (): void => {
      lasting.clear();
      short.clear();
    },
    /** The next call of a path that holds these words; without a status, no answer comes. */
    fail: (path: string, status = 0, body: object = {}, headers: Record<string, string> = {}): void =>
      void failures.push({ path, status, body, headers }),
    stop: (): void => {
      globalThis.fetch = real;
    },
  };
}
