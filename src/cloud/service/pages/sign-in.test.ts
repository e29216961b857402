/*
 * Drives the sign-in pages and the account routes over HTTP against a running service, reading
 * status, redirect, cookies and text as a browser would get them. Most of it shares one service
 * and one clock, so the order counts: the first test makes Mara the owner, the second lets Odile
 * join, and later ones sign in with what these left behind. Time is moved forward by hand and
 * isn't set back. The test about rights over HTTP and HTTPS starts a service of its own, since it
 * needs another address.
 */
import { afterAll, beforeAll, expect, test } from 'vitest';
import { startTestService, type TestService } from '../../../../tests/service.ts';
import { readSettings } from '../../../service/settings.ts';
import { ask } from '../../core/ask.ts';
import { accountRoutes } from '../../routes.ts';
import { invitationLink, invitations, invite, ownersLink } from '../invitations.ts';

let service: TestService;
/**
 * The service asks for the time through a function that reads this variable, so adding to it lets
 * hours or days pass at once, for all later tests too.
 */
let now = Date.now();
beforeAll(async () => {
  service = await startTestService({ now: () => now });
});
afterAll(() => service.stop());

/** What a browser shows after the form was sent, as text without markup. */
async function send(path: string, form: Record<string, string>, headers: Record<string, string> = {}) {
  const body = new URLSearchParams(form);
  // Redirects aren't followed, because the location and the cookies to be checked are on this
  // first answer.
  const answer = await fetch(service.origin + path, { method: 'POST', body, headers, redirect: 'manual' });
  const markup = await answer.text();
  // Finds an input only if value comes directly after name, as in the hidden fields of the form.
  // Gives '' if there is none.
  const field = (name: string) => new RegExp(`name="${name}" value="([^"]*)"`).exec(markup)?.[1] ?? '';
  // The cookies are told apart by their order, the session first and the known browser second, as
  // signedIn sets them. Only name=value is kept, ready to be sent back as a Cookie header. Tags
  // turn into blanks, but escaped signs stay escaped.
  return {
    status: answer.status,
    to: answer.headers.get('location'),
    cookie: answer.headers.getSetCookie()[0]?.split(';')[0] ?? '',
    known: answer.headers.getSetCookie()[1]?.split(';')[0] ?? '',
    text: markup.replace(/<[^>]*>/g, ' ').replace(/\s+/g, ' '),
    field,
  };
}

/**
 * Gives the body whatever the status, so refusals can be compared as well.
 */
const post = async (path: string, body: unknown) =>
  (await fetch(service.origin + path, { method: 'POST', body: JSON.stringify(body) })).json();

test('signs the application in through the browser', async () => {
  // The markup in the name is deliberate: it must come out escaped on the page below.
  const mara = { name: 'Mara <b>Aune</b>', email: 'mara@northlight.example', password: 'correct horse' };
  const pairing = (await post('/auth/desktop/start', {})) as { id: string; displayCode: string; verifier: string };
  // Until somebody confirms in the browser, polling answers an empty object and not an error.
  expect(await post('/auth/desktop/poll', pairing)).toEqual({});

  // Nobody has an account yet, so create works without an invitation and makes Mara the owner.
  // With a pairing, the answer is a page that shows its code and holds the ticket for confirming.
  const code = await send('/auth/signin', { ...mara, create: '1', desktop: pairing.id });
  expect(code.text).toContain(pairing.displayCode);
  // User's texts are shown as text.
  expect(code.text).toContain('Signed in here as Mara &lt;b&gt;Aune&lt;/b&gt;.');
  const confirm = { desktop: pairing.id, answer: 'yes' };
  // The forged ticket is refused without ending the pairing, for the real one still works in the
  // next step.
  expect((await send('/auth/signin', { ...confirm, ticket: 'forged' })).status).toBe(410);
  await send('/auth/signin', { ...confirm, ticket: code.field('ticket') });

  // An answer that gets lost is repeated, until the token has been used.
  const { token } = (await post('/auth/desktop/poll', pairing)) as { token: string };
  expect(await post('/auth/desktop/poll', pairing)).toEqual({ token });
  const me = await fetch(`${service.origin}/api/me`, { headers: { Authorization: `Bearer ${token}` } });
  expect(await me.json()).toMatchObject({ user: { name: mara.name, role: 'owner' }, canCreateBoards: true });
  // The request to /api/me has used the token, and from then on the pairing is over.
  expect(await post('/auth/desktop/poll', pairing)).toEqual({ error: 'This sign-in has ended. Start it again.' });
});

test('takes new members by their invitation alone', async () => {
  invite(service.service, 'odile@saltandclay.example');
  const invited = invitationLink(service.service, invitations(service.service)[0]!);
  const odile = { name: 'Odile', email: 'odile@saltandclay.example', password: 'correct horse', create: '1' };
  // First no link at all, then a good link with somebody else's address. Neither attempt uses the
  // invitation up, as Odile joins with it below.
  expect((await send('/auth/signin', odile)).text).toContain('This invitation link isn’t valid.');
  expect((await send('/auth/signin', { ...odile, invited, email: 'o@x.example' })).text).toContain('isn’t invited yet');
  // Gives where the link leads, or the heading of the page if it doesn't redirect, together with
  // the status.
  const open = async (headers = {}) => {
    const answer = await fetch(invited, { headers, redirect: 'manual' });
    return [answer.headers.get('location') ?? /<h1>(.*?)<\/h1>/.exec(await answer.text())?.[1], answer.status];
  };
  expect(await (await fetch(invited)).text()).toMatch(/Mara .* invites you to Mara/);
  const joined = await send('/auth/signin', { ...odile, invited });
  expect(joined).toMatchObject({ status: 303, to: '/welcome' });
  // The link leads on for whoever clicks it again, here and in another browser.
  expect(await open({ Cookie: joined.cookie })).toEqual(['/welcome', 303]);
  // Without the cookie the service can't tell who it is, so a used link offers the form to sign
  // in.
  expect(await open()).toEqual(['Sign in', 200]);
  expect((await send('/auth/signin', { ...odile, invited })).text).toContain('This invitation link isn’t valid.');
});

test('a new password leaves nothing of the old one, however far a sign-in had come', async () => {
  const start = () => post('/auth/desktop/start', {}) as Promise<{ id: string; verifier: string }>;
  // Three sign-ins halted at different points: one confirmed but never polled, one whose token has
  // been fetched but not used, and one that has only been shown its ticket.
  const [confirmed, fetched, open] = [await start(), await start(), await start()];
  const email = 'odile@saltandclay.example';
  const show = (desktop: string) => send('/auth/signin', { email, password: 'correct horse', desktop });
  const confirm = async (desktop: string, ticket: string) =>
    (await send('/auth/signin', { desktop, ticket, answer: 'yes' })).status;
  for (const { id } of [confirmed, fetched]) await confirm(id, (await show(id)).field('ticket'));
  const { token } = (await post('/auth/desktop/poll', fetched)) as { token: string };
  const { cookie, field } = await show(open.id);

  // Inviting somebody who has an account is the way to a new password, so the same form is sent as
  // for joining.
  invite(service.service, email);
  const invited = invitationLink(service.service, invitations(service.service)[0]!);
  const renewed = await send('/auth/signin', {
    name: 'Odile',
    email,
    password: 'battery staple',
    create: '1',
    invited,
  });
  expect(renewed.status).toBe(303);
  // The ticket was good when it was shown, yet confirming after the change must fail.
  expect(await confirm(open.id, field('ticket'))).toBe(410);
  // The fetched token had not been used, so without the new password this poll would have repeated
  // it.
  for (const each of [confirmed, fetched])
    expect(await post('/auth/desktop/poll', each)).toEqual({ error: 'This sign-in has ended. Start it again.' });
  const status = async (headers: Record<string, string>, path = '/api/me') =>
    (await fetch(service.origin + path, { headers, redirect: 'manual' })).status;
  expect(await status({ Authorization: `Bearer ${token}` })).toBe(401);
  // A page answers an ended session with a redirect, where the API answers 401.
  expect(await status({ Cookie: cookie }, '/account')).toBe(303);
  // What a browser has opens pages alone: other programs on this computer may get it as well.
  expect(await status({ Cookie: renewed.cookie }, '/account')).toBe(200);
  expect(await status({ Authorization: `Bearer ${renewed.cookie.split('=')[1]}` })).toBe(401);
});

test('whoever looks after the service helps an owner who has forgotten the password', async () => {
  const shown = async (link: string) => /<h1>(.*?)<\/h1>/.exec(await (await fetch(link)).text())?.[1];
  const late = ownersLink(service.service);
  // A link for the owner has run out after 61 minutes and then counts like a used one, so the page
  // falls back to signing in.
  now += 61 * 60_000;
  expect(await shown(late)).toBe('Sign in');
  const link = ownersLink(service.service);
  // The owner's link isn't listed among the invitations, so it doesn't show on the page of
  // members.
  expect(invitations(service.service)).toEqual([]);
  expect(await shown(link)).toBe('Set a new password');
  // The same password as before, since the tests further down still sign in with it.
  const mara = { name: 'Mara', email: 'mara@northlight.example', password: 'correct horse', create: '1' };
  expect((await send('/auth/signin', { ...mara, invited: link })).status).toBe(303);
  expect((await send('/auth/signin', { email: mara.email, password: mara.password })).status).toBe(303);
  expect((await send('/auth/signin', { ...mara, invited: link })).text).toContain('This invitation link isn’t valid.');
});

test('what a browser has for this computer gives nobody rights, since other programs here get it as well', async () => {
  // The owner's own application goes this way also where others come over HTTPS.
  const shared = await startTestService({ address: 'https://boards.example.com' });
  // Goes straight to the port on this computer, although the service is known by its HTTPS
  // address.
  const here = `http://127.0.0.1:${readSettings(shared.folder)!.port}`;
  const mara = { name: 'Mara', email: 'mara@northlight.example', password: 'correct horse' };
  // Origin is what matters: signedIn opens a session with the reach 'rights' for an https: origin
  // and with 'pages' for any other.
  const signIn = async (Origin: string, form = {}) => {
    const body = new URLSearchParams({ ...mara, ...form });
    const answer = await fetch(`${here}/auth/signin`, {
      method: 'POST',
      body,
      headers: { Origin },
      redirect: 'manual',
    });
    return answer.headers.getSetCookie()[0]!.split(';')[0]!;
  };
  // The order is needed, as the first call creates the owner with whom the second signs in.
  const [stolen, own] = [await signIn(here, { create: '1' }), await signIn('https://boards.example.com')];
  const pairing = await (await fetch(`${here}/auth/desktop/start`, { method: 'POST' })).json();
  const see = async (path: string, Cookie: string) => {
    const answer = await fetch(here + path, { headers: { Cookie }, redirect: 'manual' });
    return { status: answer.status, text: await answer.text() };
  };
  expect(await see('/account', stolen)).toMatchObject({ status: 200 });
  // The same account in both cases: only the reach of the session makes the difference between 403
  // and 200.
  for (const path of ['/people', '/assistant', '/usage'])
    expect([(await see(path, stolen)).status, (await see(path, own)).status]).toEqual([403, 200]);
  const confirm = `/auth/signin?desktop=${(pairing as { id: string }).id}`;
  // Without rights the page for the pairing holds no ticket, so such a session can't confirm an
  // application and get a token that way.
  expect((await see(confirm, stolen)).text).not.toContain('name="ticket"');
  expect((await see(confirm, own)).text).toContain('name="ticket"');
  await shared.stop();
});

test('leads nobody to another site', async () => {
  const form = { email: 'mara@northlight.example', password: 'correct horse' };
  // The last two look like local paths, but resolving /.// leaves two slashes, and browsers read a
  // backslash as a slash. The location has to begin with exactly one.
  for (const next of ['https://evil.example/', '//evil.example/', '/.//evil.example/', '/\\evil.example/'])
    expect((await send('/auth/signin', { ...form, next })).to).toMatch(/^\/(?!\/)/);
});

test('slows down whoever guesses passwords, and nobody who has signed in from there before', async () => {
  const guess = (password: string, Cookie = '') =>
    send('/auth/signin', { email: 'mara@northlight.example', password }, { Cookie });
  // A successful sign-in gives the cookie of a known browser and clears the count of attempts, so
  // the guesses below start from nothing.
  const { known } = await guess('correct horse');
  for (let i = 0; i < 5; i++) expect((await guess(`guess ${i}`)).text).toContain('don’t belong together');
  // Even the right password gets 429 here, because attempts are checked before the password is.
  expect((await guess('correct horse')).status).toBe(429);
  // The known browser is counted under its own name, so the guesses made without the cookie don't
  // hold it up.
  expect((await guess('correct horse', known)).status).toBe(303);
  // The mark is a SHA-256 value in base64url, 43 signs for 32 bytes. Its last sign carries only
  // four bits and can't be '_', so this always changes it, and the browser counts as unknown
  // again.
  expect((await guess('correct horse', known.replace(/.$/, '_'))).status).toBe(429);
  now += 1000;
  expect((await guess('correct horse')).status).toBe(303);
});

test('ends a session where it began, and 90 days after its last use', async () => {
  const signIn = async () =>
    (await send('/auth/signin', { email: 'mara@northlight.example', password: 'correct horse' })).cookie;
  const place = async (Cookie: string) =>
    (await fetch(`${service.origin}/account`, { headers: { Cookie }, redirect: 'manual' })).headers.get('location');
  const [cookie, other] = [await signIn(), await signIn()];
  // No location means that the page was shown, so the session is alive.
  expect(await place(cookie)).toBe(null);
  // A page of another site can't do it in the user's name.
  expect((await send('/auth/logout', {}, { Cookie: cookie, Origin: 'https://elsewhere.example' })).status).toBe(403);
  expect((await send('/auth/logout', {}, { Cookie: cookie })).to).toBe('/');
  // Signing out ends the one session and leaves the other of the same account open.
  expect([await place(cookie), await place(other)]).toEqual(['/?next=%2Faccount', null]);
  const ilse = service.member('Ilse');
  await ask(ilse, accountRoutes.signOut, {});
  await expect(ask(ilse, accountRoutes.me, {})).rejects.toMatchObject({ status: 401 });

  // Each visit starts the 90 days anew. After 80 and another 80 days the session is 160 days old
  // but was never idle for longer than 80, so it lives; 91 days without use end it. The Max-Age of
  // the cookie plays no part, as the test sends the cookie itself.
  const day = 24 * 60 * 60 * 1000;
  now += 80 * day;
  expect(await place(other)).toBe(null);
  now += 80 * day;
  expect(await place(other)).toBe(null);
  now += 91 * day;
  expect(await place(other)).toBe('/?next=%2Faccount');
});

test('keeps what a member says of himself in order', async () => {
  const bram = service.member('Bram');
  // The name has blanks at both ends, a double one inside and a sign that reverses the direction
  // of writing. All of these have to be gone from what is stored.
  await ask(bram, accountRoutes.changeProfile, {
    body: { name: ' Bram  \u202eKok ', website: 'https://bram.example' },
  });
  expect((await ask(bram, accountRoutes.profile, {})).profile).toMatchObject({ name: 'Bram Kok', avatar: '' });
  // Twenty kilobytes that would take gigabytes in the application of everybody who sees the face.
  const wide = Buffer.from('89504e470d0a1a0a0000000d4948445200004e2000004e20', 'hex').toString('base64');
  const cases = [
    [{ avatar: `data:image/png;base64,${wide}` }, 'Choose a smaller picture: PNG, JPEG, WebP or GIF.'],
    [{ email: 'bram' }, 'Enter an email address.'],
    [{ website: 'javascript:alert(1)' }, 'A website begins with https://.'],
    [{ avatar: 'data:text/html;base64,PGI+' }, 'Choose a smaller picture: PNG, JPEG, WebP or GIF.'],
  ] as const;
  // Each change is sent on its own, so each sentence belongs to the one field that is wrong.
  for (const [body, sentence] of cases)
    await expect(ask(bram, accountRoutes.changeProfile, { body })).rejects.toThrow(sentence);
});
