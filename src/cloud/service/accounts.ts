// Accounts of the one workspace. Whoever signs up first owns it; everybody else needs an invitation.

import { isWithinSides } from '../../model/picture-sides.ts';
import { isText, misleading } from '../../model/reading.ts';
import { Pace, paceOf } from '../../service/pace.ts';
import { Refusal } from '../../service/refusal.ts';
import { senderOf } from '../../service/request.ts';
import type { Store } from '../../service/store.ts';
import { on, type Service, type Subject } from '../../service/subject.ts';
import { idOfRareColor } from '../profile.ts';
import { accountRoutes, type Profile, type ProfileFields } from '../routes.ts';
import { anyone, member } from './guards.ts';
import { pollPairing, startPairing } from './pairing.ts';
import { closeSession } from './sessions.ts';

const tables = [
  `CREATE TABLE workspace (id INTEGER PRIMARY KEY CHECK (id = 1), name TEXT NOT NULL);
   CREATE TABLE accounts (
     id TEXT PRIMARY KEY, email TEXT NOT NULL UNIQUE COLLATE NOCASE, name TEXT NOT NULL, role TEXT NOT NULL,
     is_test INTEGER NOT NULL DEFAULT 0, created_at INTEGER NOT NULL, left_at INTEGER,
     password TEXT, website TEXT NOT NULL DEFAULT '', socials TEXT NOT NULL DEFAULT '{}', avatar TEXT NOT NULL DEFAULT ''
   );
   CREATE TABLE sessions (
     hash TEXT PRIMARY KEY, account TEXT NOT NULL REFERENCES accounts, used INTEGER NOT NULL, ends INTEGER NOT NULL
   ) WITHOUT ROWID;
   CREATE INDEX sessions_of ON sessions (account);
   CREATE TABLE pairings (
     id TEXT PRIMARY KEY, code TEXT NOT NULL, verifier TEXT NOT NULL, started_at INTEGER NOT NULL,
     account TEXT, refused INTEGER NOT NULL DEFAULT 0, session TEXT
   ) WITHOUT ROWID;
   CREATE TABLE invitations (email TEXT PRIMARY KEY COLLATE NOCASE, invited_at INTEGER NOT NULL) WITHOUT ROWID;`,
  // The address that colleagues see is one thing, the one to sign in with another.
  `ALTER TABLE accounts ADD COLUMN contact TEXT NOT NULL DEFAULT '';
   UPDATE accounts SET contact = email;`,
  // Whoever has the picture of that time needn't read it again.
  'ALTER TABLE accounts ADD COLUMN pictured_at INTEGER NOT NULL DEFAULT 0',
  'ALTER TABLE sessions ADD COLUMN for_pages INTEGER NOT NULL DEFAULT 0',
  // Nobody knows where these were made, and browsers sign in anew.
  'DELETE FROM sessions WHERE for_pages = 1',
  // Links that whoever looks after the service makes for the owner; nobody else sees them.
  'ALTER TABLE invitations ADD COLUMN ends_at INTEGER',
];

/**
 * Empty until the first account has been created, because `createAccount` writes the row.
 */
export const teamName = (store: Store): string => store.get<{ name: string }>('SELECT name FROM workspace')?.name ?? '';

/**
 * The contact address goes out under the name `email`; the one to sign in with stays here. The id
 * must be that of an existing account, since the `!` checks nothing when the code runs.
 */
export const profileOf = (store: Store, account: string): Profile =>
  store.get<Profile>(
    'SELECT id, name, avatar, contact AS email, website, socials FROM accounts WHERE id = ?',
    account,
  )!;

const profiles = paceOf();

/** Changes what is named, or nothing at all. Whoever shows people somewhere reads them anew. */
export function changeProfile(
  { store, streams, now }: Pick<Service, 'store' | 'streams' | 'now'>,
  account: string,
  fields: { [Name in keyof ProfileFields]?: unknown },
): void {
  // Fields that aren't named keep their stored values, so `{ name: 'Ana' }` still passes through
  // `readProfile` as a whole profile.
  const before = profileOf(store, account);
  const profile = readProfile({ ...before, ...fields });
  // Compared after reading, so a name that differs only in surplus spaces counts as unchanged. It
  // then costs nothing of the pace, writes nothing and tells nobody.
  if (Object.entries(profile).every(([name, value]) => value === before[name as keyof Profile])) return;
  const hasNewPicture = profile.avatar !== before.avatar;
  // Removing a picture leaves an empty text, which has no sides to measure. An unchanged picture
  // isn't measured again.
  if (hasNewPicture && profile.avatar && !isWithinSides(profile.avatar, largestSide)) throw smallerPicture();
  // Everybody reads all pictures for it.
  profiles(store).take(account, now());
  // Moves on removal too, but not when only the name or a link changes, so pictures that people
  // already have stay valid.
  if (hasNewPicture) store.run('UPDATE accounts SET pictured_at = ? WHERE id = ?', now(), account);
  store.run(
    'UPDATE accounts SET name = ?, avatar = ?, contact = ?, website = ?, socials = ? WHERE id = ?',
    ...[profile.name, profile.avatar, profile.email, profile.website, profile.socials, account],
  );
  // The message carries no profile, only the news that something about members has changed.
  for (const place of streams.places) streams.tell(place, { type: 'members' });
}

/** Answers the id. The first account owns the workspace, and names it. */
export function createAccount(
  { store, now, newId }: Pick<Service, 'store' | 'now' | 'newId'>,
  {
    name,
    email,
    password = null,
    workspace = name,
  }: { name: string; email: string; password?: string | null; workspace?: string },
): string {
  // Looking for earlier accounts and adding this one belong in one transaction; otherwise two
  // first sign-ups could both find none.
  return store.write(() => {
    // Only ids of people who are still here matter for the choice of a new one.
    const colleagues = store.all<{ id: string }>('SELECT id FROM accounts WHERE left_at IS NULL');
    const id = idOfRareColor(
      colleagues.map((each) => each.id),
      newId,
    );
    // Unlike the query above, this counts people who have left. Were they ignored, a later sign-up
    // could become a second owner, and inserting the workspace row with id 1 again would fail.
    const role = store.get('SELECT 1 FROM accounts') ? 'member' : 'owner';
    if (role === 'owner') store.run('INSERT INTO workspace VALUES (1, ?)', workspace);
    store.run(
      'INSERT INTO accounts (id, email, contact, name, role, created_at, password) VALUES (?, ?, ?, ?, ?, ?, ?)',
      ...[id, email, email, name, role, now(), password],
    );
    return id;
  });
}

/** Strangers send it. In bytes. */
const longestPoll = 1000;
/**
 * Counts the data URL, not the picture. Base64 turns 3 bytes into 4 characters, so 2,000,000
 * characters hold a picture of about 1.5 MB.
 */
const longestAvatar = 2_000_000;
/**
 * The 100,000 on top leave room for the other fields and the JSON around them.
 */
const longestProfile = longestAvatar + 100_000;
/** In pixels. Everybody's application shows the pictures of all others at once. */
const largestSide = 1024;

const smallerPicture = (): Refusal =>
  new Refusal(400, 'Choose a smaller picture: PNG, JPEG, WebP or GIF.', { about: 'avatar' });

/**
 * Throws at the first field that doesn't fit, before anything is written, so a change is taken
 * whole or not at all.
 */
function readProfile({ name, avatar, email, website, socials }: { [Name in keyof Profile]: unknown }) {
  // The whole pattern is optional, so an empty text passes and means no picture. The length is
  // checked first, which keeps the pattern from running over endless text.
  if (!isText(avatar, longestAvatar) || !/^(data:image\/(png|jpeg|webp|gif);base64,[\w+/=]*)?$/.test(avatar))
    throw smallerPicture();
  // Empty means no website. Capitals in the scheme pass, while example.org without one is refused.
  if (!isText(website, 500) || !/^(https?:\/\/.+)?$/i.test(website.trim()))
    throw new Refusal(400, 'A website begins with https://.', { about: 'website' });
  if (!isText(socials, 5000)) throw new Refusal(400, 'These links are too long.');
  return {
    name: readName(name),
    email: email === '' ? '' : readEmail(email),
    avatar,
    website: website.trim(),
    socials,
  };
}

/**
 * Anything that isn't text is treated like an empty name and gets the same answer.
 */
export function readName(value: unknown): string {
  // Trimming comes last, because removing characters can leave a space at either end. '  Ana   Lee
  // ' first becomes ' Ana Lee ' and then 'Ana Lee'.
  const name = isText(value) ? value.replace(/\s+/g, ' ').replace(misleading, '').trim() : '';
  if (!name) throw new Refusal(400, 'Enter a name.', { about: 'name' });
  // Counts the name as it will be stored, in UTF-16 units, so many emoji count as two.
  if (name.length > 100) throw new Refusal(400, 'A name has at most 100 characters.', { about: 'name' });
  return name;
}

/**
 * Neither side may contain another @, so a@b@c fails, but a@b passes, as no dot is asked for.
 */
export const isEmail = (text: string): boolean => text.length <= 254 && /^[^\s@<>"]+@[^\s@<>"]+$/.test(text);

/**
 * Capitals stay as they were typed; the columns ignore them when they compare.
 */
export function readEmail(value: unknown): string {
  const email = isText(value) ? value.trim() : '';
  if (!isEmail(email)) throw new Refusal(400, 'Enter an email address.', { about: 'email' });
  return email;
}

export const accounts: Subject = {
  name: 'accounts',
  tables,
  handlers: (service) => {
    const { store } = service;
    // Made once for the service and shared by all requests, or else each request would start with
    // a fresh count.
    const pairings = new Pace();
    return [
      on(accountRoutes.startPairing, anyone, ({ message }) => {
        // Each is written down, and needs no account.
        pairings.take(senderOf(message, service, 'site'), service.now());
        return startPairing(service);
      }),
      on(accountRoutes.pollPairing, anyone, async ({ body }) => pollPairing(service, await body(longestPoll))),

      on(accountRoutes.signOut, member, ({ token }) => {
        closeSession(service, token);
        return {};
      }),

      on(accountRoutes.me, member, ({ account }) => {
        const isWorkspaceOwner = account.role === 'owner';
        // The account that the guard hands over is sent along as it is; only the picture is looked
        // up in addition.
        const { avatar } = profileOf(store, account.id);
        return {
          user: { ...account, display_name: account.name, avatar, isWorkspaceOwner },
          isWorkspaceOwner,
          canCreateBoards: !account.isTest,
          team: { name: teamName(store) },
          address: service.origin,
        };
      }),

      on(accountRoutes.profile, member, ({ account }) => ({ profile: profileOf(store, account.id) })),

      on(accountRoutes.changeProfile, member, async ({ account, body }) => {
        // Awaited before the transaction begins, because the function given to `write` runs
        // without waiting.
        const fields = await body(longestProfile);
        store.write(() => changeProfile(service, account.id, fields));
        return {};
      }),
    ];
  },
};
