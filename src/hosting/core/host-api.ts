// The way to the host of a board: on this computer, or wherever its address leads.

import { type Api, type ApiOptions, openApi } from '../../cloud/core/api.ts';
import { type CloudFetch, Unanswered } from '../../cloud/core/cloud-fetch.ts';

const client: CloudFetch = (address, options) =>
  // A token must never follow a redirect to another address.
  fetch(address, { ...options, redirect: 'error' }).catch((cause) => {
    if (cause.name !== 'TimeoutError') throw unreachable(cause);
    throw new Error('The host of this board took too long to answer. Try again.', { cause });
  });

export const unreachable = (cause: unknown): Error =>
  new Unanswered('Could not reach the host of this board. Its computer may be off, or no longer hosting.', { cause });

/** `always` goes along with every call, and says in whose name it comes. */
export const hostApi = (server: string, always?: ApiOptions): Api =>
  Object.assign(
    openApi(client, server, () => 'The host could not complete this request.', always),
    { unreachable },
  );
