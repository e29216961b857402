// Signing in on a page with a password, and the cookies by which the browser is known afterwards.

import { createHmac, randomUUID } from 'node:crypto';
import { Refusal } from '../../../service/refusal.ts';
import { type Incoming, senderOf } from '../../../service/request.ts';
import type { Service } from '../../../service/subject.ts';
import { cookieValue, sessionCookie } from '../guards.ts';
import { type Attempts, isPassword, type Sender } from '../passwords.ts';
import { openSession } from '../sessions.ts';

const week = 7 * 24 * 60 * 60;
const year = 365 * 24 * 60 * 60;
/** By which a browser is known that has signed in before. It opens nothing. */
const knownCookie = '__Host-pn_known';
/** In signs. */
const longestEmail = 254;

export const cookie = (name: string, value: string, age: number): string =>
  `${name}=${value}; Path=/; Secure; HttpOnly; SameSite=Lax; Max-Age=${age}`;

const markOf = ({ key }: Service, account: string, browser: string): string =>
  createHmac('sha256', key).update(`known ${browser} ${account}`).digest('base64url');

/** The cookies of a browser that has just signed in. */
export function signedIn(
  service: Service,
  account: string,
  { headers }: Incoming['message'],
): { 'Set-Cookie': string[] } {
  const browser = randomUUID();
  const reach = headers.origin?.startsWith('https:') ? 'rights' : 'pages';
  return {
    'Set-Cookie': [
      cookie(sessionCookie, openSession(service, account, { reach }), week),
      cookie(knownCookie, `${browser}.${markOf(service, account, browser)}`, year),
    ],
  };
}

/** Nobody who knows an address keeps its owner out: each sender waits for himself, and so does a browser that is known. */
export function senderFor(service: Service, request: Pick<Incoming, 'message'>, account = ''): Sender {
  const [browser = '', mark] = cookieValue(request, knownCookie)?.split('.') ?? [];
  const isKnown = mark === markOf(service, account, browser);
  return { name: isKnown ? browser : senderOf(request.message, service, 'site'), isKnown };
}

/** Answers the account's id. */
export async function signIn(
  service: Service,
  attempts: Attempts,
  request: Pick<Incoming, 'message'>,
  { email = '', password = '' }: { email?: string; password?: string },
): Promise<string> {
  const { store, now } = service;
  if (email.trim().length > longestEmail) throw new Refusal(400, 'Enter an email address.', { about: 'email' });
  const found = store.get<{ id: string; password: string | null }>(
    'SELECT id, password FROM accounts WHERE email = ? AND left_at IS NULL AND is_test = 0',
    email.trim(),
  );
  const sender = senderFor(service, request, found?.id);
  const key = `${sender.name} ${email.trim().toLowerCase()}`;
  attempts.check(key, now());
  attempts.note(key, now());
  // One member may have any number of browsers that are known, and others wait behind them.
  const waiting = sender.isKnown && found ? { ...sender, name: found.id } : sender;
  if (!(await isPassword(password, found?.password, waiting)) || !found)
    throw new Refusal(403, 'This email address and password don’t belong together.');
  attempts.clear(key);
  return found.id;
}
