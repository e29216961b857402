// Mail and files of the Google account that a member has linked. All of it only reads.

import { linkKey } from '../../imports/project-links.ts';
import type { DriveEntry } from '../../imports/routes.ts';
import { type Fields, fields, isList, isText } from '../../model/reading.ts';
import { Refusal } from '../../service/refusal.ts';
import type { Reply } from '../../service/reply.ts';
import type { Mail, MailFound } from '../routes.ts';
import { passedOn } from './downloads.ts';
import type { Links } from './links.ts';
import { allParts, isWritten, mailFrom, readPart } from './mail.ts';

const mail = 'https://gmail.googleapis.com/gmail/v1/users/me';
const drive = 'https://www.googleapis.com/drive/v3/files';
const folderType = 'application/vnd.google-apps.folder';
const shortcutType = 'application/vnd.google-apps.shortcut';

/**
 * The id becomes part of an address. Letting only hex digits through keeps a slash or question
 * mark from turning the request into another one.
 */
const requireId = (id: unknown): string => {
  if (!isText(id) || !/^[\da-f]{1,64}$/i.test(id)) throw new Refusal(400, 'This is no message of Gmail.');
  return id;
};

export function googleOf({ call, status }: Links, account: string) {
  const site = 'google';
  // Answers the parsed body. A request that fails doesn't get as far as parsing, since `call`
  // throws for it.
  const askMail = async (path: string, query: Record<string, string> = {}): Promise<Fields> => {
    const link = { account, site, missing: 'This message is no longer in Gmail.' } as const;
    return fields(await (await call(link, `${mail}/${path}?${new URLSearchParams(query)}`)).json());
  };

  // Fetches the written parts that Gmail left out and puts them into the tree before `mailFrom`
  // decodes it. Named files are not fetched here; they wait for `attachment`.
  async function read(message: Fields): Promise<Mail> {
    const body = readPart(message['payload']);
    // Long texts don't come along.
    for (const part of allParts(body))
      if (isWritten(part) && part.attachmentId) part.data = await attachment(String(message['id']), part.attachmentId);
    return mailFrom(message, body, status(account, site).email);
  }

  // Gmail writes bytes in base64url. An answer without data gives an empty buffer.
  const attachment = async (message: string, id: string): Promise<Buffer> =>
    Buffer.from(String((await askMail(`messages/${message}/attachments/${id}`))['data'] ?? ''), 'base64url');

  /** With what a link names it by, and what it needs to be opened where it was shared long ago. */
  function fileAt(link: unknown): { id: string; headers: Record<string, string> } {
    const address = isText(link) && URL.canParse(link) ? new URL(link) : undefined;
    // Only an https address for which `linkKey` answers "google:" and an id gets through. Anything
    // else leaves `id` undefined and is refused below.
    const [, id] = (address?.protocol === 'https:' && /^google:([\w-]+)$/.exec(linkKey(address.href))) || [];
    if (!id) throw new Refusal(400, 'This is no link to a file on Google Drive.');
    // The address was parsed if there is an id, which is why the assertion holds here.
    const key = address!.searchParams.get('resourcekey');
    // The key goes into a header, so one with other signs is left out and the file is asked for
    // without it. For id "abc" and key "0-x" the header reads "abc/0-x".
    return { id, headers: key && /^[\w-]+$/.test(key) ? { 'X-Goog-Drive-Resource-Keys': `${id}/${key}` } : {} };
  }

  // An empty `path` asks for the list of files, "/" and an id for a single one. Files on shared
  // drives are found only with `supportsAllDrives`.
  const askDrive = (path: string, query: Record<string, string>, headers: Record<string, string> = {}) =>
    call(
      { account, site, missing: 'The linked Google account can’t open this on Google Drive.' },
      `${drive}${path}?${new URLSearchParams({ supportsAllDrives: 'true', ...query })}`,
      { headers },
    );

  return {
    async search(query: unknown, pageToken: unknown): Promise<MailFound> {
      // Unlike in Dropbox, an empty query is let through: Gmail then lists mail without a filter.
      if (!isText(query, 500)) throw new Refusal(400, 'Search Gmail with up to 500 characters.');
      const found = await askMail('messages', {
        ...{ q: query, maxResults: '100' },
        ...(isText(pageToken) && pageToken && { pageToken }),
      });
      const { messages, nextPageToken, resultSizeEstimate } = found;
      return {
        messages: (isList(messages) ? messages : []).map((message) => {
          // The search yields no more than ids. Subject and text come with `read` or `thread`.
          const { id, threadId } = fields(message);
          return { id: String(id), threadId: String(threadId) };
        }),
        nextPageToken: isText(nextPageToken) ? nextPageToken : null,
        estimate: Number(resultSizeEstimate) || 0,
      };
    },

    async thread(id: unknown): Promise<Mail[]> {
      const { messages } = await askMail(`threads/${requireId(id)}`, { format: 'full' });
      // The messages are read side by side but stay in the order of the thread. If one can't be
      // read, the whole thread fails.
      return Promise.all((isList(messages) ? messages : []).map((message) => read(fields(message))));
    },

    // Within the arrow, `read` is the function above and not this property, so it doesn't call
    // itself.
    read: async (id: unknown): Promise<Mail> => read(await askMail(`messages/${requireId(id)}`, { format: 'full' })),

    /** Its id at Gmail is another each time, so the message is looked at again. */
    async attachment(messageId: unknown, partId: unknown): Promise<Reply> {
      const message = await askMail(`messages/${requireId(messageId)}`, { format: 'full' });
      // The part id is the place within the message and stays the same, so it can be searched for.
      // A part without a name is no file and isn't handed out.
      const part = allParts(readPart(message['payload'])).find((part) => part.name && part.partId === partId);
      if (!part) throw new Refusal(404, 'This file is no longer in the Gmail message.');
      // Small files may come along in the message; the others are fetched by the attachment id
      // just received.
      const bytes = part.attachmentId ? await attachment(String(messageId), part.attachmentId) : part.data;
      return passedOn(bytes ?? Buffer.alloc(0), part);
    },

    async file(link: unknown): Promise<Reply> {
      const { id, headers } = fileAt(link);
      // The type has to be known first, because it decides which of two requests gets the content.
      const about = fields(await (await askDrive(`/${id}`, { fields: 'name,mimeType' }, headers)).json());
      const [name, type] = [String(about['name']), String(about['mimeType'])];
      const isDocument = type.startsWith('application/vnd.google-apps.');
      // Google's own documents have no bytes to download, so they are exported as PDF. Other files
      // come as they are stored.
      const answer = isDocument
        ? await askDrive(`/${id}/export`, { mimeType: 'application/pdf' }, headers)
        : await askDrive(`/${id}`, { alt: 'media' }, { ...headers, 'Accept-Encoding': 'identity' });
      return passedOn(answer, isDocument ? { name: `${name}.pdf`, type: 'application/pdf' } : { name, type });
    },

    async folder(link: unknown, pageToken: unknown) {
      // The id goes between quotes into the search below. `fileAt` lets only letters, digits,
      // underscores and hyphens through, so it can't end the quoted text.
      const { id, headers } = fileAt(link);
      // Neither request needs the other, so both run at once. If one fails, the folder fails.
      const [about, list] = await Promise.all([
        askDrive(`/${id}`, { fields: 'name' }, headers),
        askDrive(
          '',
          {
            ...{ q: `'${id}' in parents and trashed = false`, orderBy: 'folder,name_natural', pageSize: '200' },
            fields: 'nextPageToken,files(id,name,size,mimeType,resourceKey,shortcutDetails)',
            includeItemsFromAllDrives: 'true',
            ...(isText(pageToken) && pageToken && { pageToken }),
          },
          headers,
        ),
      ]);
      const { files, nextPageToken } = fields(await list.json());
      return {
        name: String(fields(await about.json())['name']),
        entries: (isList(files) ? files : []).map((file) => entryOf(fields(file))),
        ...(isText(nextPageToken) && { nextPageToken }),
      };
    },
  };
}

/**
 * From the end of Google's type to the part of the address: a spreadsheet is found under
 * "spreadsheets", the others under their own word.
 */
const documents: Readonly<Record<string, string>> = {
  document: 'document',
  spreadsheet: 'spreadsheets',
  presentation: 'presentation',
};

function entryOf(file: Fields): DriveEntry {
  const { id, name, size, mimeType, resourceKey, shortcutDetails } = file;
  // What it leads to is meant.
  if (mimeType === shortcutType) {
    const { targetId, targetMimeType, targetResourceKey } = fields(shortcutDetails);
    // The shortcut keeps its own name, while id, type and key are those of the target. No details
    // are handed on, so this can't go round in circles.
    return entryOf({ name, id: targetId, mimeType: targetMimeType, resourceKey: targetResourceKey });
  }
  const type = String(mimeType);
  const folder = type === folderType;
  // "application/vnd.google-apps.spreadsheet" leaves "spreadsheet" and finds "spreadsheets".
  // "application/pdf" stays whole, finds nothing and gets the address of a plain file.
  const kind = documents[type.replace('application/vnd.google-apps.', '')];
  const key = isText(resourceKey) ? `?resourcekey=${resourceKey}` : '';
  const place = folder
    ? `drive.google.com/drive/folders/${id}`
    : kind
      ? `docs.google.com/${kind}/d/${id}/edit`
      : `drive.google.com/file/d/${id}/view`;
  // A size is left out where Drive gives none, so that it isn't mistaken for an empty file.
  return {
    ...{ id: String(id), name: String(name), url: `https://${place}${key}`, folder, mimeType: type },
    ...(Number(size) > 0 && { size: Number(size) }),
  };
}
