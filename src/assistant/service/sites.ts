// Google and Dropbox, whose accounts members can link: where they answer, what they are asked for, and what their refusals
// mean to the user.

import { type Fields, fields, isList, isOneOf, isText, readJson } from '../../model/reading.ts';
import { Refusal } from '../../service/refusal.ts';

export type Site = 'google' | 'dropbox';
export const siteNames: readonly Site[] = ['google', 'dropbox'];

type About = {
  /** What the user links there. */
  name: string;
  authorize: string;
  token: string;
  /** Beside what every site is asked. */
  asks: Readonly<Record<string, string>>;
};

export const driveScope = 'https://www.googleapis.com/auth/drive.readonly';
export const mailScope = 'https://www.googleapis.com/auth/gmail.readonly';

export const sites: Readonly<Record<Site, About>> = {
  google: {
    name: 'Gmail',
    authorize: 'https://accounts.google.com/o/oauth2/v2/auth',
    token: 'https://oauth2.googleapis.com/token',
    // Without the question, a second link would come without a lasting token.
    asks: { access_type: 'offline', prompt: 'consent', scope: `${mailScope} ${driveScope}` },
  },
  dropbox: {
    name: 'Dropbox',
    authorize: 'https://www.dropbox.com/oauth2/authorize',
    token: 'https://api.dropboxapi.com/oauth2/token',
    asks: {
      token_access_type: 'offline',
      scope: 'account_info.read files.metadata.read files.content.read files.content.write',
    },
  },
};

/** `way` says who can do it, and where. */
export const notSetUp = (site: Site, way = ''): Refusal =>
  new Refusal(503, `${sites[site].name} is not set up on this service. ${way}`.trim());
export const notLinked = (site: Site): Refusal =>
  new Refusal(401, `${sites[site].name} is not linked. Link it in the assistant’s settings.`);
export const expired = (site: Site): Refusal =>
  new Refusal(401, `The authorization for ${sites[site].name} has expired. Link it again in the assistant’s settings.`);

/** A refusal of the site's, with all that it has said. */
export class SiteRefusal extends Refusal {
  readonly said: Fields;

  constructor(status: number, sentence: string, said: Fields) {
    super(status, sentence);
    this.said = said;
  }
}

/** In milliseconds, until an answer begins. A part of a file takes its time on a slow line. */
const patience = 60_000;
const patienceForFiles = 170_000;

export async function reach(site: Site, address: string, request: RequestInit = {}): Promise<Response> {
  const late = new AbortController();
  const timer = setTimeout(() => late.abort(), request.body instanceof Uint8Array ? patienceForFiles : patience);
  try {
    return await fetch(address, { ...request, signal: late.signal });
  } catch (cause) {
    throw new Refusal(502, unavailable(site), { cause });
  } finally {
    clearTimeout(timer);
  }
}

const unavailable = (site: Site): string => `${sites[site].name} is temporarily unavailable. Try again in a moment.`;

/** Why Google sends somebody away who may come back. */
const limits = ['rateLimitExceeded', 'userRateLimitExceeded', 'quotaExceeded', 'dailyLimitExceeded'];

/** What an answer that is none means to the user. `missing` is said of what isn't there. */
export async function refusalIn(site: Site, answer: Response, missing: string): Promise<SiteRefusal> {
  const text = await answer.text().catch(() => '');
  const said = fields(readJson(text));
  const { error, error_summary: summary } = said;
  const { errors, message, details } = fields(error);
  const reasons = [errors, details].flatMap((list) => (isList(list) ? list : [])).map((each) => fields(each)['reason']);
  const has = (...known: string[]): boolean => reasons.some((reason) => isOneOf(reason, known));
  const { status } = answer;
  const refuse = (as: number, sentence: string) => new SiteRefusal(as, sentence, said);

  const { name } = sites[site];
  if (status === 429 || has(...limits)) return refuse(429, `${name} is limiting requests. Try again in a few minutes.`);
  if (status >= 500) return refuse(502, unavailable(site));
  if (status === 401) {
    const { status, message } = expired(site);
    return refuse(status, message);
  }
  if (has('accessNotConfigured', 'SERVICE_DISABLED'))
    return refuse(502, 'The owner of the workspace has to enable the Gmail API and the Google Drive API at Google.');
  if (has('insufficientPermissions', 'ACCESS_TOKEN_SCOPE_INSUFFICIENT'))
    return refuse(403, 'Google Drive was left out when Gmail was linked. Link Gmail again, with permission for both.');
  if (has('exportSizeLimitExceeded')) return refuse(413, 'Google exports this document only up to 10 MB.');
  if (isText(summary) && summary.includes('insufficient_space'))
    return refuse(413, 'There is no room left in this Dropbox.');
  if (status === 404 || (isText(summary) && summary.includes('not_found'))) return refuse(404, missing);
  const reason = [message, summary, text].find((each) => isText(each) && each);
  return refuse(400, `${name} refused this: ${String(reason ?? status).slice(0, 300)}`);
}
