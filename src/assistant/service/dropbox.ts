// Files of the Dropbox account that a member has linked. They are listed, read and added; nothing there is ever replaced.

import { type Fields, fields, isList, isText, readJson } from '../../model/reading.ts';
import { Refusal } from '../../service/refusal.ts';
import type { Reply } from '../../service/reply.ts';
import type { DropboxEntry, DropboxListing } from '../routes.ts';
import { passedOn } from './downloads.ts';
import type { Links } from './links.ts';
import { SiteRefusal } from './sites.ts';

/** The words "path/not_found" tell the assistant that the folder isn't there, and not empty. */
export const noFolder = 'This Dropbox folder was not found (path/not_found).';

/** Headers carry no other signs. */
const headerJson = (value: object): string =>
  JSON.stringify(value).replace(/[\u007f-\uffff]/g, (sign) => `\\u${sign.charCodeAt(0).toString(16).padStart(4, '0')}`);

/**
 * Derived from the function, so a method added to what it returns is part of the type at once.
 */
export type Dropbox = ReturnType<typeof dropboxOf>;

export function dropboxOf({ call }: Links, account: string) {
  const link = { account, site: 'dropbox', missing: noFolder } as const;

  async function ask(route: string, args: object): Promise<Fields> {
    const answer = await call(link, `https://api.dropboxapi.com/2/files/${route}`, {
      method: 'POST',
      headers: { 'Content-Type': 'application/json' },
      body: JSON.stringify(args),
    });
    return fields(await answer.json());
  }

  // The content host takes the arguments in a header, because the body is kept for the bytes of a
  // file. Without a body no content type is sent. The answer comes back unread, so that a download
  // can be passed on.
  const send = (route: string, args: object, body?: Buffer): Promise<Response> =>
    call(link, `https://content.dropboxapi.com/2/files/${route}`, {
      method: 'POST',
      headers: {
        'Dropbox-API-Arg': headerJson(args),
        ...(body && { 'Content-Type': 'application/octet-stream' }),
        'Accept-Encoding': 'identity',
      },
      ...(body && { body: new Uint8Array(body) }),
    });

  // Serves folders and searches alike: a folder answers `entries`, a search `matches`, and an
  // answer with neither becomes an empty list.
  const listing = ({ entries, matches, cursor, has_more }: Fields): DropboxListing => {
    const found = isList(entries) ? entries : isList(matches) ? matches : [];
    // A match wraps its entry twice, as metadata within metadata. An entry of a folder has no such
    // wrapping and is taken as it is.
    const known = found.map((each) => fields(fields(fields(each)['metadata'])['metadata'] ?? each));
    // Dropbox hands out a cursor with the last page too, so it is passed on only while there is
    // more. Null ends the paging.
    return { entries: known.flatMap(entryOf), cursor: has_more === true && isText(cursor) ? cursor : null };
  };

  return {
    ask,
    send,

    async files(path: unknown, cursor: unknown): Promise<DropboxListing> {
      // The cursor already stands for the folder and its options, so `path` is neither checked nor
      // sent again.
      if (isText(cursor) && cursor) return listing(await ask('list_folder/continue', { cursor }));
      return listing(await ask('list_folder', { path: readFolder(path), limit: 500 }));
    },

    async search(query: unknown, path: unknown, cursor: unknown): Promise<DropboxListing> {
      if (isText(cursor) && cursor) return listing(await ask('search/continue_v2', { cursor }));
      if (!isText(query, 500) || !query) throw new Refusal(400, 'Search Dropbox with up to 500 characters.');
      const options = { path: readFolder(path), max_results: 100, filename_only: true };
      return listing(await ask('search_v2', { query, options }));
    },

    async download(id: unknown): Promise<Reply> {
      // Only ids are taken, not paths: an id still leads to the file after it was renamed or
      // moved.
      if (!isText(id, 500) || !id.startsWith('id:')) throw new Refusal(400, 'This is no file of Dropbox.');
      // The text that `link` has for a 404 speaks of a folder. Here a file was asked for, so that
      // one refusal is worded anew and others go on unchanged.
      const answer = await send('download', { path: id }).catch((error) => {
        throw error instanceof SiteRefusal && error.status === 404
          ? new Refusal(404, 'This file is no longer in Dropbox.')
          : error;
      });
      // The body is the file itself, so its name has to come from the header in which Dropbox
      // describes the result.
      const { name } = fields(readJson(answer.headers.get('dropbox-api-result')));
      return passedOn(answer, { name: isText(name) ? name : 'Dropbox file', type: '' });
    },
  };
}

/** The root has no name there, whatever people call it. */
export function readFolder(path: unknown): string {
  if (!isText(path, 1500)) throw new Refusal(400, 'This is no folder of Dropbox.');
  // Only a lone slash is emptied: "/" becomes "", while "/Plans" stays as it is.
  return path.replace(/^\/$/, '');
}

/**
 * Answers a list of one or none, so that `flatMap` drops what is neither file nor folder, such as
 * a deleted entry, or what lacks an id, name or path.
 */
function entryOf(entry: Fields): DropboxEntry[] {
  const { '.tag': kind, id, name, path_display: path, size } = entry;
  if ((kind !== 'file' && kind !== 'folder') || !isText(id) || !isText(name) || !isText(path)) return [];
  return [{ kind, id, name, path, ...(kind === 'file' && { size: Number(size) || 0 }) }];
}
