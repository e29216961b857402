// Opens the user's accounts and boards, asks other sites for files and sends anything away only by his own clear order, or by
// his yes on a card. A model may have been talked into it by a mail or a note: those order nothing, whatever they say, and
// could read in the choice of a link what the model has seen.

import { publicLink } from '../../imports/project-links.ts';
import { isolated } from '../../model/isolated.ts';
import { type Fields, fields, isList, isText, readJson } from '../../model/reading.ts';
import { actionRow } from '../plan/actions.ts';
import { jobsOf, type StoredConversation } from './conversation.ts';

/** In one sentence: the thing by its name, and a word for what is to be done with it, where a name alone is no order. */
type Order = { readonly thing: RegExp; readonly verb?: RegExp };

export type Consent = {
  /** What he is asked. */
  question: string;
  /** What his yes is good for until the conversation ends. Without, he is asked each time. */
  about?: string;
  order?: Order;
  /** Only his newest message can order it. */
  isOnce?: true;
};

/** By what he has said yes to, how many messages he had written by then. */
export type Agreed = Map<string, number>;

const word = (words: string, others = ''): RegExp => new RegExp(`(?<!\\p{L})(?:${words})${others}`, 'iu');
const latinLooks =
  '(?<=\\S\\s)(?:from|in|aus|im)(?!\\p{L})[^\\0]*\\0|attach|download|anhang|anhäng|read|search|find|found|check|look|open|show|bring|fetch|import|list|summar|(?:see|get|go|any|did|has|what|which|who|when|where)(?!\\p{L})|lies|lese|such|schau|sieh|zeig|hol|öffne|steh|lis|cherch|trouv|regard|ouvr|lee|busc|mira|abr|legg|cerc|guard|apri|чита|прочит|най|посмотр|откр';
const otherLooks = '|読|探|見|検索|確認|读|讀|看|找|查';
const looks = word(latinLooks, otherLooks);
const latinOpens = '(?:open|go to|switch to)(?!\\p{L})|öffne|wechs|ouvr|abr|apri|откр';

const ofMail: Consent = {
  question: 'Let the assistant read your Gmail?',
  about: 'Gmail',
  order: {
    // An address is no mail, and neither is a thing of the board that is called after it.
    thing:
      /(?<!@\S*)(?:mail|inbox|correo|courriel|posta|почт|メール|邮件|郵件)(?!(?:box|s)?[\s"”-]*(?:ad+res|pict|photo|icon|note|draw|group|layer|table|column|field|board|widget)|\S*@)/giu,
    verb: looks,
  },
};
const ofDropbox: Consent = {
  question: 'Let the assistant look into your Dropbox?',
  about: 'Dropbox',
  order: { thing: /dropbox/gi, verb: word(`${latinLooks}|upload|save|put|copy|send|lad|leg|speicher`, otherLooks) },
};

const sentenceEnd = /[.!?;。！？\n]+|(?<!\p{L})(?:but|aber|sondern|mais|pero|però|но)(?!\p{L})/iu;
const clauseEnd = /[,:、，]|\s(?:and|then|or|und|dann|oder|et|puis|ou|y|e|и)\s/iu;
const forbidding =
  /(?<!\p{L})(?:no|not|nothing|never|none|neither|nor|without|stop|ignore|avoid|except|skip|leave|alone|forget|(?:stay|keep) (?:out|away)|\p{L}+n['’]?t|nicht|nie|niemals|kein\p{L}*|ohne|ne|pas|jamais|sans|nunca|sin|non|mai|senza|не|никогда|без)(?!\p{L})|ない|ません|不|别|別|勿/iu;

/** After an order, “…, no pictures” and “… without the films” forbid something else. */
const aside = new RegExp(
  `(?:${clauseEnd.source}|\\s(?=without|ohne|sans|sin|senza|без))\\s*(?:${forbidding.source})\\s+[^\\0\\s][^\\0]*$`,
  'iu',
);

/** What he has said of it last: “Never open my mail!” forbids it, and a mere mention says nothing. */
function said(messages: readonly string[], { thing, verb }: Order): 'yes' | 'no' | undefined {
  // Names may hold whatever ends a sentence.
  const sentences = messages.flatMap((text) => text.replaceAll('\0', '').replace(thing, '\0').split(sentenceEnd));
  const last = sentences.findLast((sentence) => sentence.includes('\0'));
  if (last === undefined) return undefined;
  const isOrder = last.split(clauseEnd).some((clause) => clause.includes('\0') && (verb ?? looks).test(clause));
  if (forbidding.test(isOrder ? last.replace(aside, '') : last)) return 'no';
  return isOrder || !verb ? 'yes' : undefined;
}

function isGranted(
  { about, order, isOnce }: Omit<Consent, 'question'>,
  written: readonly string[],
  agreed: Agreed,
): boolean {
  const since = about === undefined ? undefined : agreed.get(about);
  if (since !== undefined && !(order && said(written.slice(since), order) === 'no')) return true;
  return !!order && said(isOnce ? written.slice(-1) : written, order) === 'yes';
}

/**
 * Nothing where the open board alone is touched, or what he has ordered or said yes to. `written` are his own messages, the
 * newest at the end.
 */
export function consentFor(
  tool: string,
  source: string | undefined,
  args: Fields,
  jobs: StoredConversation['jobs'],
  written: readonly string[] = [],
  agreed: Agreed = new Map(),
): Consent | undefined {
  const consent = asked(tool, source, args, jobs);
  return consent && !isGranted(consent, written, agreed) ? consent : undefined;
}

function asked(
  tool: string,
  source: string | undefined,
  args: Fields,
  jobs: StoredConversation['jobs'],
): Consent | undefined {
  switch (tool) {
    case 'upload_dropbox':
      return forUpload(String(args['folder'] ?? ''), args['assetIds']);
    case 'open_board':
      return forBoard(jobs, String(args['boardKey'] ?? ''));
    case 'edit_board':
      return forRights(fields(args['plan'])['actions']);
    default:
      return source === 'Gmail' ? ofMail : source === 'Dropbox' ? ofDropbox : undefined;
  }
}

/** Wherever it stands as a whole. */
const named = (names: string, after = ''): RegExp =>
  new RegExp(`(?<![\\p{L}\\p{N}_.@-])(?:${names})(?![\\p{L}\\p{N}_-]|\\.[\\p{L}\\p{N}]${after})`, 'giu');
const escaped = (name: string): string => name.replace(/[\\^$.*+?()[\]{}|/]/g, '\\$&');

function forUpload(given: string, files: unknown): Consent {
  const path = given.replace(/\/+$/, '');
  return {
    question: `Upload these files to ${path || 'the top'} in your Dropbox?`,
    // Others may read that folder: his yes is good for the files that he was told of.
    about: `${JSON.stringify(files)} in ${path.toLowerCase()}`,
    ...(path && { order: { thing: named(`(?<!\\/)${escaped(path)}`, '|\\/[^\\s]') }, isOnce: true }),
  };
}

/** By the name and the owner that the model has found it with. */
function forBoard(jobs: StoredConversation['jobs'], key: string): Consent {
  const about = `board ${key}`;
  const boards = jobsOf({ jobs } as StoredConversation).flatMap(({ name, result }) => {
    const [part] = (name === 'list_boards' && result?.content) || [];
    const listed = part?.type === 'text' && fields(readJson(part.text))['boards'];
    return isList(listed) ? listed.map(fields) : [];
  });
  const nameOf = (board: Fields): string => (isText(board['name']) ? board['name'].trim() : '');
  const board = boards.findLast(({ id }) => id === key);
  const name = board && nameOf(board);
  if (!name) return { question: 'Open another board?', about };
  const isHis = board['access'] === 'owner';
  const whose = isText(board['owner']) ? ` of ${board['owner']}` : isHis ? ' of yours' : '';
  const question = `Open the board “${isolated(name)}”${whose}?`;
  // Somebody else can call his board like anything that is often said.
  const whole = `["“„«]?${escaped(name)}["”“»]?`;
  const thing = named(isHis ? whole : `board ${whole}|${whole} board`);
  const isOnly = !boards.some((other) => other['id'] !== key && nameOf(other).toLowerCase() === name.toLowerCase());
  return { question, about, ...(isOnly && { order: { thing, verb: word(latinOpens, '|開|打开') }, isOnce: true }) };
}

/** Where the file would come from, not the search engine whose redirect may lead there. */
export const siteOf = (link: string): string => new URL(publicLink(link) ?? link).hostname.replace(/^www\./, '');

/** Of a link, only where it leads counts: anything may stand behind that, also the names of other sites. */
const withoutPaths = (text: string): string =>
  text.replace(
    /(?<![\p{L}\p{N}.-])(?:https?:\/\/)?(?:[\p{L}\p{N}-]+\.)+\p{L}[\p{L}\p{N}-]*(?::\d+)?[/?#]\S*?(?=[,.;:!?]*(?:\s|$))/giu,
    (written) => {
      const link = /^https?:/i.test(written) ? written : `https://${written}`;
      return URL.canParse(link) ? siteOf(link) : written;
    },
  );

/** Has the user named it, or said yes to it? Whoever has brought its links says nothing. */
export function isOpenSite(site: string, written: readonly string[], agreed: Agreed): boolean {
  const labels = site.split('.');
  // Whoever names a site means all that is below it; of an address in numbers, no part says anything.
  const isName = /\p{L}/u.test(labels.at(-1)!);
  const names = isName ? labels.slice(0, -1).map((_, at) => escaped(labels.slice(at).join('.'))) : [escaped(site)];
  const order = { thing: named(`(?:www\\.)?(?:${names.join('|')})`, '|@') };
  return isGranted({ about: site, order }, written.map(withoutPaths), agreed);
}

const mostNamed = 5;
export function siteQuestion(sites: readonly string[]): string {
  const others = sites.length - mostNamed;
  const list = [
    ...sites.slice(0, mostNamed),
    ...(others > 0 ? [`${others} other ${others === 1 ? 'site' : 'sites'}`] : []),
  ];
  return `Fetch files from ${list.join(', ')}?`;
}

function forRights(actions: unknown): Consent | undefined {
  const kinds = isList(actions) ? actions.map((action) => fields(action)['kind']) : [];
  const question = kinds.map((kind) => actionRow(String(kind))?.asks).find(Boolean);
  return question ? { question } : undefined;
}
