/*
 * Runs the pages against a real test service and checks what members see and may do: deleting and
 * restoring boards, giving access, inviting, leaving, and the icons of each page. Changes go
 * mostly through the forms by way of visit(), while listed() reads the outcome through the
 * application's own route, so the two sides check each other. The service and its members are
 * shared, and boards stay behind from test to test. Exact lists are therefore expected only for
 * Ilse and Ada; for Mara the tests look for one entry among others.
 */
import { afterAll, beforeAll, expect, test } from 'vitest';
import { startTestService, type TestMember, type TestService, visit } from '../../../../tests/service.ts';
import { ask } from '../../core/ask.ts';
import { accountRoutes, boardRoutes } from '../../routes.ts';

let service: TestService;
/**
 * Mara acts as the owner of the workspace throughout: she opens /people and /usage, and gets the
 * boards of whoever leaves. Ilse is an ordinary member.
 */
let mara: TestMember;
let ilse: TestMember;
beforeAll(async () => {
  service = await startTestService();
  mara = service.member('Mara');
  ilse = service.member('Ilse');
});
afterAll(() => service.stop());

async function newBoard(name: string): Promise<string> {
  // A third argument makes the visit a post, even when it is an empty form. Success redirects to
  // /boards/ and the id, so the id is what remains.
  const { to } = await visit(mara, '/boards/new', { name });
  return to.replace('/boards/', '');
}

const listed = async (member: TestMember) =>
  (await ask(member, boardRoutes.boards, { query: {} })).boards.map(({ id, access }) => [id, access]);

test('a board that was deleted can be restored by its owner alone', async () => {
  const board = await newBoard('Chairs');
  // An empty form lacks the yes, so the board has to survive this; the next line deletes the same
  // one.
  expect((await visit(mara, `/boards/${board}/delete`, {})).status).toBe(400);
  expect(await visit(mara, `/boards/${board}/delete`, { confirmed: 'yes' })).toMatchObject({ to: '/boards/deleted' });
  // Even the owner can't open a deleted board. It shows only in the list of deleted ones.
  expect((await visit(mara, `/boards/${board}`)).status).toBe(404);
  expect((await visit(ilse, `/boards/${board}/restore`, {})).status).toBe(404);
  expect((await visit(mara, '/boards/deleted')).text).toContain('Chairs');
  await visit(mara, `/boards/${board}/restore`, {});
  expect(await listed(mara)).toContainEqual([board, 'owner']);
});

test('the owner of a board says who may do what', async () => {
  const board = await newBoard('Lamps');
  const access = (member: TestMember, form?: Record<string, string>) => visit(member, `/boards/${board}/access`, form);
  // To Ilse a private board of others doesn't exist, hence 404. Further down, as a member without
  // the right to manage it, she gets 403.
  expect((await access(ilse)).status).toBe(404);
  const refused = await access(mara, { visibility: 'team', who: 'Nobody', role: 'editor', save: 'all' });
  expect(refused.text).toContain('Nobody in this workspace has this');
  // The unknown name was refused, yet the visibility sent with it was kept: Ilse sees the board as
  // a viewer.
  expect(await listed(ilse)).toEqual([[board, 'viewer']]);
  // What is chosen is kept by itself; a team board only once it was saved.
  await access(mara, { visibility: 'private' });
  expect(await listed(ilse)).toEqual([]);
  const waiting = await access(mara, { visibility: 'team', who: 'ilse', role: 'viewer' });
  // The choice of "team" travels in the address of the redirect and comes back checked, though it
  // isn't saved yet.
  expect((await visit(mara, waiting.to)).text).toMatch(/value="team"\s+checked/);
  expect(await listed(ilse)).toEqual([[board, 'viewer']]);
  await access(mara, { [`role ${ilse.id}`]: 'editor' });
  expect(await listed(ilse)).toEqual([[board, 'editor']]);
  // One name of several is enough while nobody else has it.
  const ada = service.member('Ada van Dorn');
  // "ada" finds Ada van Dorn by her first name, whatever the case of the letters.
  await access(mara, { visibility: 'private', who: 'ada', role: 'viewer' });
  expect(await listed(ada)).toEqual([[board, 'viewer']]);
  expect((await access(ilse)).status).toBe(403);

  // Assigned members edit records; on the board itself they look.
  const { body } = await ilse(`/api/boards/${board}/chat/events`);
  await access(mara, { visibility: 'private', [`role ${ilse.id}`]: 'assigned' });
  expect(await listed(ilse)).toEqual([[board, 'viewer']]);
  // Who is taken off the board hears no more of it.
  await access(mara, { visibility: 'private', remove: ilse.id });
  // text() resolves only when the stream has ended, so this also shows that the removal closes it.
  // It was opened while Ilse was still an editor.
  expect(await new Response(body).text()).toBe('{"type":"connected"}\n{"type":"canvas"}\n{"type":"members"}\n');
  expect(await listed(ilse)).toEqual([]);
});

test('whoever is missing in the workspace is invited right from the board, and finds it on arrival', async () => {
  const board = await newBoard('Kilns');
  const access = (form: Record<string, string>) => visit(mara, `/boards/${board}/access`, form);
  const email = 'jon@northlight.example';
  const refused = await access({ who: email, role: 'viewer' });
  expect(refused.text).toContain(`Invite ${email}</button>`);
  await access({ who: email, role: 'viewer', invite: email });
  const { text } = await visit(mara, `/boards/${board}/access`);
  // The match is the whole address up to the quotation mark, not just the code, and the form sends
  // it back like that.
  const [invited] = /[^"]*invited=[\w-]{22}/.exec(text)!;
  const body = new URLSearchParams({ name: 'Jon', email, password: 'correct horse', create: '1', invited });
  // Without "manual", fetch would follow the redirect, and the cookie set by this first reply
  // couldn't be read.
  const joined = await fetch(`${service.origin}/auth/signin`, { method: 'POST', body, redirect: 'manual' });
  const headers = { Cookie: joined.headers.getSetCookie()[0]!.split(';')[0]! };
  expect(await (await fetch(`${service.origin}/account`, { headers })).text()).toContain('Kilns');
});

test('the boards of a member who leaves go to the owner of the workspace', async () => {
  const bram = service.member('Bram');
  const { board } = await ask(bram, boardRoutes.createBoard, { body: { name: 'Vases', visibility: 'private' } });
  expect((await visit(ilse, `/people/${bram.id}/remove`, {})).status).toBe(403);
  // Invited for a new password, which he never made.
  await visit(mara, '/people', { invite: bram.person.email });
  const { code = '' } = /invited=(?<code>[\w-]+)/.exec((await visit(mara, '/people')).text)!.groups!;
  await visit(mara, `/people/${bram.id}/remove`, {});
  // The removal closes the open invitation too, so the code can't bring him back. This route still
  // answers him, while the list of boards refuses him with 401.
  expect(await ask(bram, accountRoutes.invitation, { query: { code } })).toEqual({ isOpen: false });
  expect(await listed(mara)).toContainEqual([board.id, 'owner']);
  await expect(ask(bram, boardRoutes.boards, { query: {} })).rejects.toMatchObject({ status: 401 });
});

test('every page has the icons that it shows', async () => {
  // A name full of markup shows whether each page escapes it. The page's own script tag has a src
  // attribute, so a plain "<script>" could only come from the name.
  const board = await newBoard('<script>alert("Q")</script>');
  const pages = ['/account', '/boards/new', '/boards/deleted', `/boards/${board}`, `/boards/${board}/access`];
  for (const path of [...pages, '/profile', '/people', '/usage']) {
    const { status, text } = await visit(mara, path);
    // The path is compared along with the status so that a failure says which page it was.
    expect([path, status]).toEqual([path, 200]);
    for (const [, icon] of text.matchAll(/href="#([\w-]+)"/g)) expect(text).toContain(`<symbol id="${icon}"`);
    expect(text).not.toContain('<script>');
  }
});
