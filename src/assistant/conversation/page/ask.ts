// How the page asks the core: over HTTP, with the key that came behind the "#" of its address.

import type { Failure } from '../copy.ts';
import type { RouteName, Routes } from '../requests.ts';

const token = takeToken();

/** It leaves the address at once, and is there again when the page is reloaded. */
function takeToken(): string {
  const given = location.hash.slice(1);
  if (!given) return sessionStorage.getItem('vqPanelSession') ?? '';
  sessionStorage.setItem('vqPanelSession', given);
  history.replaceState(null, '', location.pathname);
  return given;
}

/** In bytes. */
const largest = 64_000_000;
/** The server breaks off whatever is larger. */
const largestTaken = 34_000_000;

const failure = (message: string, more: Omit<Failure, 'message'> = {}): Error =>
  Object.assign(new Error(message), more);

/** `path` is below the server's own. */
export const reach = (path: string, { headers, ...init }: RequestInit = {}): Promise<Response> =>
  fetch(path, { ...init, headers: { Authorization: `Bearer ${token}`, ...headers } });

export async function ask<Name extends RouteName>(
  route: Name,
  ...[sent]: Routes[Name]['sent'] extends undefined ? [] : [Routes[Name]['sent']]
): Promise<Routes[Name]['answered']> {
  const body = sent && new TextEncoder().encode(JSON.stringify(sent));
  if (body && body.length > largest) throw failure('Combined message exceeds 64 MB. Remove an image and try again.');
  const request = body && { method: 'POST', headers: { 'Content-Type': 'application/json' }, body };
  const response = await reach(`/api/${route}`, request).catch(() => {
    if (body && body.length > largestTaken) throw failure('Message exceeds 32 MB.');
    throw failure('Could not reach the local Assistant.', { kind: 'local-connection' });
  });
  return answerOf(response);
}

export async function answerOf<Answer>(response: Response): Promise<Answer> {
  const answer = await response.json();
  if (response.ok) return answer;
  const { error = 'Request failed.', status = response.status, code } = answer;
  throw failure(error, { status, code });
}
