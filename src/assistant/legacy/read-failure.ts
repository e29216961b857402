// A failed look into a mailbox or a Dropbox folder, as the model is told of it: never as an empty one.

import { sentence } from '../../bridge/bridge.ts';
import { type Fields, fields, isText } from '../../model/reading.ts';

/** Runs a tool of a source by its name. */
export type Execute = (name: string, args: Fields) => Promise<Fields>;

/**
 * `status` is null when the failure carried no whole number as its status, and `path` is set only
 * by Dropbox reads. `requiresReconnect` is separate from `code`: a Gmail 401 has the plain code
 * `read_failed` and still asks for a reconnect.
 */
export type ReadFailure = {
  readonly provider: 'gmail' | 'dropbox';
  readonly operation: string;
  readonly path?: string | null;
  readonly status: number | null;
  readonly code: string;
  readonly message: string;
  readonly requiresReconnect: boolean;
  readonly guidance: string;
};

export type Read = { ok: true; value: Fields } | { ok: false; error: ReadFailure };

/** What failed, told by `tell` with what is known of it. */
const reading =
  (
    provider: ReadFailure['provider'],
    tell: (
      status: unknown,
      error: unknown,
      args: Fields,
    ) => Omit<ReadFailure, 'provider' | 'operation' | 'status' | 'message'>,
  ) =>
  async (execute: Execute, operation: string, args: Fields): Promise<Read> => {
    // The `await` has to stay inside the `try`: a promise that was returned bare would reject past
    // the `catch`, and callers count on a `Read` even when the tool fails.
    try {
      return { ok: true, value: await execute(operation, args) };
    } catch (error) {
      const { status: given, message: said } = fields(error);
      // A status given as text, such as "404", becomes null here, so `tell` can't match it and the
      // general code is used.
      const status = Number.isInteger(given) ? (given as number) : null;
      const otherwise = `${provider === 'gmail' ? 'Gmail' : 'Dropbox'} lookup failed.`;
      const message = (isText(said) && said ? said : otherwise).slice(0, 1200);
      // `tell` gets the cleaned status but the raw error, since Dropbox looks for its reason in
      // the error's own words.
      return { ok: false, error: { provider, operation, status, message, ...tell(status, error, args) } };
    }
  };

export const gmailRead = reading('gmail', (status) => ({
  code: status === 404 ? 'message_unavailable' : status === 429 ? 'rate_limited' : 'read_failed',
  requiresReconnect: status === 401,
  guidance:
    status === 401
      ? 'Gmail authorization needs to be reconnected. Report this, and do not claim that the inbox is empty.'
      : 'The lookup failed; it did not return an empty inbox. Use exact message ids and page tokens from successful current searches. Go on with the other messages and with attachment and link sources, and report the unavailable source. Do not discard successful reads, and do not claim that every project file was retrieved.',
}));

/**
 * A missing folder is known by the error's text and not by its status. An error that contains
 * "path/not_found" gives `folder_not_found` and the guidance for it whatever the status, while 401
 * and 403 alone decide about reconnecting.
 */
export const dropboxRead = reading('dropbox', (status, error, { path }) => {
  const isMissing = sentence(error).includes('path/not_found');
  return {
    path: isText(path) ? path.slice(0, 1500) : null,
    code: isMissing ? 'folder_not_found' : 'read_failed',
    requiresReconnect: status === 401 || status === 403,
    guidance: isMissing
      ? 'This path was not found, which is not an empty folder. Do not guess another project path or a local Windows path. List the accessible root with the path "" and use exact paths that Dropbox returned. Go on with Gmail reads and import proposals independently; report a destination that you cannot resolve, and ask for the correct folder.'
      : 'Report this failure explicitly, and go on with independent Gmail reads and import proposals. Never claim that Dropbox returned no files. Reconnect only when requiresReconnect is true.',
  };
});
