// The call to the online service in the name of the signed-in account.

import { readFileSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { version } from '../../../package.json';
import { isNotAnswering, onDrivesOf } from '../../core/drives.ts';
import type { Secrets } from '../../platform/host.ts';
import { accountRoutes, type Identity } from '../routes.ts';
import { type CloudFetch, readAnswer } from './cloud-fetch.ts';
import { type ServiceAddress, testOrigin } from './service-address.ts';
import { type Steady, steadily } from './steadily.ts';

export type ApiOptions = Steady;

/** Answers what is granted. A refusal fails with its sentence and `status`; without a `status`, nobody answered. */
export type Api = {
  (route: string, options?: ApiOptions): Promise<Response>;
  /** What the user reads when an answer breaks off, if that isn't the online service's. */
  readonly unreachable?: (cause: unknown) => Error;
};

export type ApiSetting = {
  profile: string;
  secrets: Pick<Secrets, 'available' | 'decrypt'>;
  cloudFetch: CloudFetch;
  address: ServiceAddress;
};

const refusal = (sentence: string, status?: number): Error =>
  Object.assign(new Error(sentence), status !== undefined && { status });

/** Of a refusal; nothing when nobody answered. */
export const statusOf = (error: unknown): number | undefined => (error as { status?: number }).status;

/** Did nobody answer, or did the service refuse for the moment alone? */
export const isPassing = (error: unknown): boolean =>
  [undefined, 408, 429, 500, 502, 503, 504].includes(statusOf(error));

export const tokenFile = (profile: string): string => join(profile, 'cloud-account.enc');

/** The stored sign-in; undefined without one, also when it is damaged. */
export const readToken = async ({ profile, secrets }: Pick<ApiSetting, 'profile' | 'secrets'>) => {
  const stored = await storedToken(profile);
  return stored && secrets.decrypt(stored).catch(() => undefined);
};

/** Fails when the profile's drive doesn't answer: nobody is signed out by that. */
async function storedToken(profile: string): Promise<Buffer | undefined> {
  const file = tokenFile(profile);
  return onDrivesOf([file], () => readFile(file)).catch((error) => {
    if (isNotAnswering(error)) throw error;
    return undefined;
  });
}

export const signedInAs = (token: string): { Authorization: string } => ({ Authorization: `Bearer ${token}` });

/** The way to one address. `unsaid` is what the user reads of a refusal without words; `always` goes along with every call. */
export const openApi =
  (client: CloudFetch, origin: string, unsaid: (status: number) => string, always: ApiOptions = {}): Api =>
  async (route, options = {}) => {
    const headers = new Headers(options.headers);
    for (const [name, value] of new Headers(always.headers)) headers.set(name, value);
    const answer = await steadily(client, origin + route, { ...always, ...options, headers });
    if (answer.ok) return answer;
    throw refusal((await refusalSentence(answer)) ?? unsaid(answer.status), answer.status);
  };

export function createApi(setting: ApiSetting): Api {
  const { secrets, cloudFetch, address } = setting;
  const isolated = testOrigin();
  const origin = async () => isolated ?? (await address.origin());
  /** Of a test user's view, the token that has proved to be that user's. */
  let verified: string | undefined;

  async function verify(token: string): Promise<void> {
    const { id } = JSON.parse(readFileSync(join(setting.profile, 'test-user-view.json'), 'utf8'));
    const asked = { headers: signedInAs(token), longest: 15_000 };
    const answer = await steadily(cloudFetch, (await origin()) + accountRoutes.me.path, asked);
    if (!answer.ok) throw refusal('Test-user view has expired or is offline. Return to your account.', answer.status);
    const { user } = (await readAnswer(answer)) as Partial<Identity>;
    if (user?.isTest !== true || user.id !== id)
      throw refusal('This isolated profile did not authenticate as the selected test user. Return to your account.');
    verified = token;
  }

  return async (route, options = {}) => {
    // Whoever never signs in is never asked to open the system's key store.
    if ((await storedToken(setting.profile)) && !(await secrets.available()))
      throw refusal('Secure account storage unavailable.');
    // Read anew each time, so that a change of the account counts from the next call on.
    const token = await readToken(setting);
    if (!token) throw refusal('Sign in through Your boards first.', 401);
    if (process.env['QUILLFEN_TEST_USER_VIEW'] === '1' && token !== verified) await verify(token);
    const headers = { ...signedInAs(token), 'X-Pelliton-Version': version };
    return openApi(cloudFetch, await origin(), unsaid, { headers })(route, options);
  };
}

const unsaid = (status: number): string =>
  // The service says so itself. What stands in front of it doesn't.
  status === 413
    ? 'The web server in front of the online service refuses files of this size. Whoever looks after it can allow them.'
    : 'Board could not be saved. Your local recovery copy is preserved.';

/** What is said of a refusal, if anything. */
async function refusalSentence(answer: Response): Promise<string | undefined> {
  const { error } = Object(await readAnswer(answer).catch(() => undefined)) as { error?: unknown };
  return typeof error === 'string' && error ? error : undefined;
}
