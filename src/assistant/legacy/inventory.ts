// Everything that a request has found in mails and folders: attachments and links. The model has to decide about each.

import { docsHost, driveHost, mailHost, reviewHost, shortReviewHost } from '../../imports/hosts.ts';
import { isMeetingLink, publicLink } from '../../imports/project-links.ts';
import { type Fields, fields, isList, isText } from '../../model/reading.ts';

export type ReferenceType = 'meeting' | 'signature';

export type Source = {
  readonly name: string;
  /** The address or path that the user is shown. */
  readonly source: string;
  readonly origin?: 'attachment';
  /** Belongs to the project for certain. */
  readonly required: boolean;
  readonly referenceType?: ReferenceType;
};
/** By their import ids, in the order in which they were found. */
export type Sources = ReadonlyMap<string, Source>;

const most = 200;

export function sourceInventory() {
  const sources = new Map<string, Source>();
  return {
    sources: sources as Sources,

    /** A mail or a listing of Dropbox whose files have import ids. */
    add(result: Fields): void {
      for (const { importId, name } of entries(result['attachments'])) {
        if (!isText(importId)) continue;
        const source = isText(result['url'])
          ? result['url']
          : `https://${mailHost}/mail/u/0/#all/${String(result['id'])}`;
        sources.set(importId, { name: String(name), source, origin: 'attachment', required: true });
      }
      for (const { importId, name, url, path } of [...entries(result['links']), ...entries(result['entries'])]) {
        if (!isText(importId)) continue;
        const address = isText(url) ? url : '';
        const type = referenceType(address, result);
        sources.set(importId, {
          name: String(name || address),
          source: address || String(path),
          required: !!sources.get(importId)?.required || isProjectFile(address),
          ...(type && { referenceType: type }),
        });
      }
      if (sources.size > most)
        throw new Error('More than 200 sources found. Narrow the email search or split the project pull into batches.');
    },

    /** All of them, as the model is told. */
    decisions: () => listOf(sources),
  };
}

export const listOf = (sources: Sources) => [...sources].map(([importId, source]) => ({ importId, ...source }));

const entries = (value: unknown): readonly Fields[] => (isList(value) ? value.map(fields) : []);

function parsed(address: string): URL | undefined {
  const url = publicLink(address);
  return url === undefined ? undefined : new URL(url);
}

/** Tells links to calls, and those of the sender's own site below a mail, from files. */
export function referenceType(link: string, message: Fields): ReferenceType | undefined {
  if (isMeetingLink(link)) return 'meeting';
  const { hostname = '', pathname, search, hash } = parsed(link) ?? {};
  if (pathname !== '/' || search || hash) return undefined;
  const domain = `@${hostname.replace(/^www\./, '')}`.toLowerCase();
  const isTheirs = people(message).some((value) => {
    const text = value.toLowerCase();
    for (let at = text.indexOf(domain); at >= 0; at = text.indexOf(domain, at + 1))
      if (/^[>\s,;]|^$/.test(text.slice(at + domain.length))) return true;
    return false;
  });
  return isTheirs ? 'signature' : undefined;
}

/** Who has sent and received it. Headers come as a list or as a record. */
function people({ headers, from, to }: Fields): string[] {
  const named = isList(headers)
    ? headers.map(fields).map(({ name, value }) => [String(name), value] as const)
    : Object.entries(fields(headers));
  return [...named, ['from', from] as const, ['to', to] as const].flatMap(([name, value]) =>
    /^(?:from|to)$/i.test(name) && isText(value) ? value : [],
  );
}

function isProjectFile(address: string): boolean {
  const url = parsed(address);
  if (!url) return false;
  const { hostname, pathname } = url;
  return (
    (hostname === docsHost && /^\/(?:presentation|document|spreadsheets)\/d\//.test(pathname)) ||
    (hostname === driveHost && /^\/(?:file\/d|drive\/folders)\//.test(pathname)) ||
    (hostname === reviewHost && pathname.startsWith('/share/')) ||
    hostname === shortReviewHost ||
    endsIn(address, 'pdf|mp4|mov|m4v|png|jpe?g|zip')
  );
}

/** Whether a name or an address is that of such a file, whatever follows in the address. */
export const endsIn = (text: string, endings: string): boolean =>
  new RegExp(String.raw`\.(?:${endings})(?=$|[?#])`, 'i').test(text);
