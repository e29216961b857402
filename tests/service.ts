// The online service on a free port, with a folder of its own and members who are signed in already.
//
//   const service = await startTestService();
//   const mara = service.member('Mara');            the first one owns the workspace
//   const { board } = await ask(mara, boardRoutes.createBoard, { body: { name: 'Chairs', visibility: 'private' } });
//   await service.diagnose('rules', { method: 'GET', path: '/api/me', effect: { status: 503 } });
//   await service.stop();

import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
// @ts-expect-error: the build is plain JavaScript, so that a fresh clone can run it.
import { buildServicePages } from '../scripts/build.mjs';
import type { Api, ApiOptions } from '../src/cloud/core/api.ts';
import { createCloudFetch } from '../src/cloud/core/cloud-fetch.ts';
import { steadily } from '../src/cloud/core/steadily.ts';
import { createAccount } from '../src/cloud/service/accounts.ts';
import { sessionCookie } from '../src/cloud/service/guards.ts';
import { openSession } from '../src/cloud/service/sessions.ts';
import type { Logged, Rule } from '../src/service/diagnostics.ts';
import { type Running, type ServiceOptions, startService } from '../src/shell/service/start.ts';

const secret = 'for tests';
let assets: Promise<string> | undefined;

async function builtAssets(): Promise<string> {
  const folder = mkdtempSync(join(tmpdir(), 'quillfen-pages-'));
  process.once('exit', () => rmSync(folder, { recursive: true, force: true }));
  await buildServicePages(folder);
  return folder;
}

/** Calls the service in this member's name. */
export type TestMember = Api & {
  id: string;
  person: { name: string; email: string };
  token: string;
  /** Where the service is. */
  origin: string;
};

export type TestService = Running & {
  folder: string;
  /** An account of this name, signed in. */
  member(name: string): TestMember;
  /** See src/service/diagnostics.ts. */
  diagnose(what: 'rules', rule: Rule): Promise<void>;
  diagnose(what: 'streams', news: { place: string; line?: { type: string; [field: string]: unknown } }): Promise<void>;
  requests(): Promise<Logged[]>;
};

/** Opens a page of the service as this member does in a browser, or sends its form. */
export async function visit(member: TestMember, path: string, form?: Record<string, string>) {
  const answer = await fetch(member.origin + path, {
    headers: { Cookie: `${sessionCookie}=${member.token}` },
    redirect: 'manual',
    ...(form && { method: 'POST', body: new URLSearchParams(form) }),
  });
  return { status: answer.status, to: answer.headers.get('location') ?? '', text: await answer.text() };
}

/** Calls the service at that address as the application does. */
export const callAt =
  (origin: string, token: string): Api =>
  async (route, { headers, ...rest } = {}) => {
    const response = await steadily(createCloudFetch(fetch), origin + route, {
      ...rest,
      headers: { ...(headers as object), Authorization: `Bearer ${token}` },
    });
    if (response.ok) return response;
    const { error } = (await response.json()) as { error: string };
    throw Object.assign(new Error(error), { status: response.status });
  };

/** With a folder, that one is kept afterwards. */
export async function startTestService(options: Partial<ServiceOptions> = {}): Promise<TestService> {
  const folder = options.folder ?? mkdtempSync(join(tmpdir(), 'quillfen-service-'));
  assets ??= builtAssets();
  const running = await startService({ assets: await assets, port: 0, diagnostics: secret, ...options, folder });
  const { service, origin } = running;

  const call = (route: string, options: ApiOptions, token: string) => callAt(origin, token)(route, options);
  const diagnose = async (what: string, body: unknown) => {
    await call(`/diagnostics/${what}`, { method: 'POST', body: JSON.stringify(body) }, secret);
  };

  return {
    ...running,
    folder,
    member(name) {
      const person = { name, email: `${name.toLowerCase().replace(/\W+/g, '.')}@northlight.example` };
      const id = createAccount(service, person);
      const token = openSession(service, id);
      const api: Api = (route, request = {}) => call(route, request, token);
      // A function has a name of its own already.
      return Object.assign(api, { id, person, token, origin });
    },
    diagnose,
    requests: async () =>
      ((await (await call('/diagnostics/log', {}, secret)).json()) as { requests: Logged[] }).requests,
    async stop() {
      await running.stop();
      if (!options.folder) rmSync(folder, { recursive: true, force: true });
    },
  };
}
