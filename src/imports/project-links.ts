// The links of a project, as people paste them and documents contain them.

import { docsHost, driveHost, isAmong, meetingHosts, searchHosts } from './hosts.ts';

/** https at its usual port, and nobody's name in it. */
export const isPlainHttps = ({ protocol, username, password, port }: URL): boolean =>
  protocol === 'https:' && !username && !password && !port;

/** The address in one form, taken out of the redirect of a search engine. */
export function normalizeLink(link: string): string {
  const given = new URL(link);
  const { searchParams } = given;
  const isRedirect = searchHosts.includes(given.hostname) && given.pathname === '/url';
  const wrapped = isRedirect && (searchParams.get('q') || searchParams.get('url'));
  const url = wrapped ? new URL(wrapped) : given;
  if (!isPlainHttps(url)) throw new Error('Project links must use public HTTPS addresses.');
  return url.href;
}

/** The same for links that anybody may have written: nothing where no download may go. */
export function publicLink(link: string, redirects = 5): string | undefined {
  try {
    const url = normalizeLink(link);
    if (url === link) return url;
    // One may lead to the next, but not for as long as somebody likes.
    return redirects ? publicLink(url, redirects - 1) : undefined;
  } catch {
    return undefined;
  }
}

const documentPath = /\/(?:file|presentation|document|spreadsheets)\/d\/([\w-]+)/;
const folderPath = /\/drive\/folders\/([\w-]+)/;

/** The same for all spellings of a link to one document or folder. */
export function linkKey(link: string): string {
  const url = new URL(normalizeLink(link));
  const { hostname, pathname, searchParams } = url;
  if (hostname === docsHost || hostname === driveHost) {
    const [, id] = documentPath.exec(pathname) ?? folderPath.exec(pathname) ?? [];
    const named = id ?? /^[\w-]+$/.exec(searchParams.get('id') ?? '')?.[0];
    if (named) return `google:${named}`;
  }
  url.hash = '';
  return url.href;
}

/** Whether it invites to a video call. */
export function isMeetingLink(link: string): boolean {
  const url = publicLink(link);
  return !!url && isAmong(meetingHosts, new URL(url).hostname);
}
