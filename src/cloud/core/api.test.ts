// The call to the online service, against a real one and its diagnostics.

import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setFlagsFromString } from 'node:v8';
import { runInNewContext } from 'node:vm';
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { startTestService, type TestMember, type TestService } from '../../../tests/service.ts';
import { fileStore, userSecrets } from '../../platform/secrets.ts';
import { accountRoutes, boardRoutes, uploadRoutes } from '../routes.ts';
import { readToken, tokenFile } from './api.ts';
import { ask } from './ask.ts';
import { createCloudFetch } from './cloud-fetch.ts';
import { serviceAddress } from './service-address.ts';
import { accountSession, type Session } from './session.ts';

/**
 * All tests here share this one folder, with its key, token file, account list and test-user file,
 * so what a test leaves there is met by the next.
 */
const profile = mkdtempSync(join(tmpdir(), 'quillfen-'));
const secrets = userSecrets(fileStore(join(profile, 'key')));
let service: TestService;
let mara: TestMember;
let session: Session;
/**
 * Sessions for other origins use the same profile, so they send the sign-in that `session` has
 * kept and need none of their own.
 */
const sessionAt = (origin: string): Session =>
  accountSession({
    ...{ profile, secrets, cloudFetch: createCloudFetch(fetch) },
    address: { origin: async () => origin, expected: () => origin },
  });

beforeAll(async () => {
  service = await startTestService();
  mara = service.member('Mara');
  session = sessionAt(service.origin);
});
// Some tests sign out or overwrite the token file, so each one starts with Mara's token stored
// anew.
beforeEach(() => session.keep(mara.token));
afterAll(async () => {
  await service.stop();
  rmSync(profile, { recursive: true });
});
const failure = (path: string, effect: object) => service.diagnose('rules', { method: 'GET', path, effect } as never);

test('a refusal is the sentence of the service and its status, and trouble on the way has neither', async () => {
  const unreachable =
    'Could not reach Quillfen. Check your connection and try again. You can still work on a local canvas.';
  // The second sentence comes from `unsaid` in api.ts, which speaks when the answer has none. A
  // redirect counts as no answer because the client is called with `redirect: 'error'`, so like
  // the broken connection it rejects and leaves `status` undefined.
  const cases: [effect: object, message: string, status?: number][] = [
    [{ status: 503, error: 'Back in a minute.' }, 'Back in a minute.', 503],
    [{ status: 500, error: '' }, 'Board could not be saved. Your local recovery copy is preserved.', 500],
    [{ redirect: '/api/profile' }, unreachable],
    [{ hangUp: 'before' }, unreachable],
  ];
  for (const [effect, message, status] of cases) {
    await failure('/api/me', effect);
    // The call goes through `api` and not `ask`, so `throughLosses` has no part in it. A call that
    // wrongly succeeded would yield a Response without a message and fail the comparison.
    const error = await session.api('/api/me').catch((error: Error & { status?: number }) => error);
    expect([(error as Error).message, (error as { status?: number }).status]).toEqual([message, status]);
  }
});

test('a slow service ends in its own sentence, while the headers are awaited and while the body is read', async () => {
  // `/never` gets no headers at all. Other paths get a 200 at once and then a line every 100 ms
  // without end, so only the client's own limit can finish the reading.
  const slow = createServer((request, response) => {
    if (request.url === '/never') return;
    response.writeHead(200);
    setInterval(() => response.write('{}\n'), 100).unref();
  }).listen(0, '127.0.0.1');
  // The system picks the port because 0 is asked for, and `address()` knows it only once the
  // server is listening.
  await new Promise((resolve) => slow.once('listening', resolve));
  const { api } = sessionAt(`http://127.0.0.1:${(slow.address() as { port: number }).port}`);
  await expect(api('/never', { longest: 50 })).rejects.toThrow(
    'The connection to Quillfen timed out. Please try again.',
  );
  // The client forgets a signal whose memory is wanted for something else.
  setFlagsFromString('--expose-gc');
  // The flag works for contexts created after it is set, so `gc` is taken from a new one; the
  // running context doesn't get it.
  const collect = runInNewContext('gc');
  for (let time = 0; time < 3; time++) {
    const stream = await api('/stream', { longest: 1000 });
    // Collecting every 300 ms gives about three collections before the limit of 1000 ms. If one of
    // them took the timeout along, `text()` would go on reading for good and the test would hang.
    const collecting = setInterval(collect, 300);
    await expect(stream.text()).rejects.toThrow();
    clearInterval(collecting);
  }
  // The stream is never ended from this side, so its connections are cut first; `close` alone
  // waits for them.
  slow.closeAllConnections();
  slow.close();
});

test('an answer without end is given up, and said to be one', async () => {
  // Eight of these parts make exactly the 128 MiB of `largestAnswer`, so the ninth, at 144 MiB, is
  // certainly past it.
  const part = new Uint8Array(16 * 1024 * 1024);
  const endless = new ReadableStream({ pull: (stream) => stream.enqueue(part) });
  // `ask` passes a `TooLarge` on as it is. Turned into an `Unanswered`, it would tell the user to
  // check a connection that works.
  await expect(ask(async () => new Response(endless), accountRoutes.me, {})).rejects.toThrow(
    'More came than Quillfen can read.',
  );
});

test('an upload tells how far it is, and the headers that prove who calls are always ours', async () => {
  const size = 300_000;
  const { board } = await ask(session.api, boardRoutes.createBoard, { body: { name: 'Cats', visibility: 'private' } });
  const upload = { kind: 'scene', target: board.id, size, revision: 0 };
  const { id } = await ask(session.api, uploadRoutes.startUpload, { body: upload });
  const sent: number[] = [];
  // `openApi` sets its own headers after the caller's, and `Headers` ignores case, so
  // `AUTHORIZATION` is replaced and not sent beside the real one. `createCloudFetch` drops the
  // `Content-Length` of 5, which doesn't fit the 300,000 bytes.
  await session.api(`/api/media-uploads/${id}/1`, {
    method: 'PUT',
    body: new Uint8Array(size),
    headers: { AUTHORIZATION: 'Bearer stolen', 'Content-Length': '5' },
    onUploadProgress: (bytes) => sent.push(bytes),
  });
  // Progress is the sum so far, not the size of a step: two steps of 131,072 bytes, then the
  // remaining 37,856.
  expect(sent).toEqual([131_072, 262_144, 300_000]);
});

test('without a readable sign-in nothing is asked at all', async () => {
  // This stands in for the network, to show that the refusal is made on this computer.
  const cloudFetch = vi.fn();
  const { api } = accountSession({
    ...{ profile, secrets, cloudFetch },
    address: { origin: async () => service.origin, expected: () => service.origin },
  });
  // The first round leaves a file that can't be decrypted, which `readToken` treats like no
  // sign-in. The second has no sign-in left, and both must end in the same 401.
  for (const file of ['not encrypted by us', undefined]) {
    if (file) writeFileSync(tokenFile(profile), file);
    else await session.signOut();
    await expect(api('/api/me')).rejects.toMatchObject({
      message: 'Sign in through Your boards first.',
      status: 401,
    });
  }
  expect(cloudFetch).not.toHaveBeenCalled();
});

test('the view of a test user serves only that one', async () => {
  // The variable is read at each call, so the session made in `beforeAll` obeys it too.
  vi.stubEnv('QUILLFEN_TEST_USER_VIEW', '1');
  // The id is Mara's own, so the refusal that follows can only come from `isTest`, which `verify`
  // also demands.
  writeFileSync(join(profile, 'test-user-view.json'), JSON.stringify({ id: mara.id }));
  await expect(ask(session.api, accountRoutes.me, {})).rejects.toThrow(
    'This isolated profile did not authenticate as the selected test user. Return to your account.',
  );
  // A failed check leaves `verified` unset, so the next call checks again and meets this 503
  // there, before its own request is made.
  await failure('/api/me', { status: 503 });
  await expect(ask(session.api, accountRoutes.me, {})).rejects.toThrow(
    'Test-user view has expired or is offline. Return to your account.',
  );
  // The file for the view stays in the profile, but nothing reads it once the variable is gone.
  // Left set, it would make the later calls of this session fail.
  vi.unstubAllEnvs();
});

test('accounts stay saved when one signs out, and a list that nobody can read any more keeps nobody out', async () => {
  const heard = vi.fn();
  // Listening starts after `beforeEach` has kept the token, so the 4 expected below are three
  // confirmations and one sign-out.
  session.onChange(heard);
  await session.confirm({ id: mara.id, name: 'Mara', email: 'mara@northlight.example' }, mara.token);
  await session.confirm({ id: 'jon', email: 'jon@northlight.example' }, 'other');
  await session.confirm({ id: mara.id, display_name: 'Mara V.', email: 'mara@northlight.example' }, mara.token);
  expect(await session.accountId()).toBe(mara.id);
  await session.signOut();
  expect([await session.accountId(), heard.mock.calls.length]).toEqual([undefined, 4]);
  // Jon gave no name, so his email stands in for it. Mara's second confirmation renamed her entry
  // and added no other.
  const accounts = [
    { id: 'jon', name: 'jon@northlight.example', email: 'jon@northlight.example' },
    { id: mara.id, name: 'Mara V.', email: 'mara@northlight.example' },
  ];
  expect(await session.accounts.list()).toEqual(accounts);
  // Reading a damaged list fails openly and doesn't pass for an empty one. Confirming an account
  // still works and begins a new list, so Mara's entry is gone and only Jon's remains.
  writeFileSync(join(profile, 'accounts.enc'), 'from another computer, with another key');
  await expect(session.accounts.list()).rejects.toThrow('Saved accounts could not be opened.');
  await session.confirm({ id: 'jon', email: 'jon@northlight.example' }, 'other');
  expect(await session.accounts.list()).toEqual(accounts.slice(0, 1));
});

test('each service has its own sign-in, and the address is set once', async () => {
  const stored = () => readToken({ profile, secrets });
  // Without a wish the variable is left out altogether, which shows what the profile itself
  // remembers.
  const choose = (wish?: string) =>
    serviceAddress('', profile, {
      PELLITON_TEST_PROFILE: profile,
      ...(wish !== undefined && { QUILLFEN_SERVICE: wish }),
    });
  choose('https://boards.example.com/any/page');
  // Only the origin of the address is kept, without its path. Mara's token belongs to the service
  // before, so none is found for this one.
  expect([await stored(), choose().expected()]).toEqual([undefined, 'https://boards.example.com']);
  await session.keep('of the team');
  choose('');
  expect(await stored()).toBe(mara.token);
  // A wrong address is reported when it is asked for, not when it is chosen, and the stored
  // sign-in stays as it was.
  for (const wrong of ['http://boards.example.com', 'boards']) expect(choose(wrong).expected).toThrow('must look like');
  expect(await stored()).toBe(mara.token);
  // Going back finds the token kept there earlier: changing the service puts a sign-in aside and
  // doesn't delete it.
  choose('https://boards.example.com/any/page');
  expect(await stored()).toBe('of the team');
});
