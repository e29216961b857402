// Opens the user's accounts and boards, and sends anything away, only where he has spoken of that himself. A model may have
// been talked into it by a mail or a note, and can still name a message of the user's that says nothing of the kind: then he
// is asked.

import { isolated } from '../../model/isolated.ts';
import { type Fields, fields, isList, isText, readJson } from '../../model/reading.ts';
import { actionRow } from '../plan/actions.ts';
import { jobsOf, type StoredConversation } from './conversation.ts';
import { madeUpLinks } from './given-links.ts';

export type Consent = {
  /** What he is asked. */
  question: string;
  /** What his yes is good for until the conversation ends. Without, he is asked each time. */
  about?: readonly string[];
  /** What he has written that answers it. */
  words?: RegExp;
};

const ofMail: Consent = {
  question: 'Let the assistant read your Gmail?',
  about: ['Gmail'],
  words: /mail|inbox|correo|courriel|posta|почт|メール|邮件|郵件/i,
};
const ofDropbox: Consent = {
  question: 'Let the assistant look into your Dropbox?',
  about: ['Dropbox'],
  words: /dropbox/i,
};

type Session = Pick<StoredConversation, 'messages' | 'jobs'>;

/** Nothing where the open board alone is touched, or what he has said yes to. */
export function consentFor(
  tool: string,
  source: string | undefined,
  args: Fields,
  session: Session,
  agreed: ReadonlySet<string> = new Set(),
): Consent | undefined {
  const consent = asked(tool, source, args, session, agreed);
  return consent?.about?.every((subject) => agreed.has(subject)) ? undefined : consent;
}

function asked(
  tool: string,
  source: string | undefined,
  args: Fields,
  session: Session,
  agreed: ReadonlySet<string>,
): Consent | undefined {
  switch (tool) {
    case 'upload_dropbox':
      return forUpload(String(args['folder'] ?? ''));
    case 'open_board':
      return forBoard(session, String(args['boardKey'] ?? ''));
    case 'register_download_links':
      return forLinks(isList(args['urls']) ? args['urls'].map(String) : [], session, agreed);
    case 'edit_board':
      return forRights(fields(args['plan'])['actions']);
    default:
      return source === 'Gmail' ? ofMail : source === 'Dropbox' ? ofDropbox : undefined;
  }
}

const forbidding =
  /(?<!\p{L})(?:no|not|never|none|without|stop|ignore|avoid|except|(?:stay|keep) (?:out|away)|\p{L}+n['’]?t|nicht|nie|niemals|kein\p{L}*|ohne|ne|pas|jamais|sans|nunca|sin|non|mai|senza|не|никогда|без)(?!\p{L})|ない|ません|不|别|別|勿/iu;

/** Has he sent the assistant there? What he has said of it last counts, and “Never open my mail!” is no leave. */
export function isLeave(messages: readonly string[], words: RegExp): boolean {
  const said = messages.flatMap((text) => text.split(/[.!?;。！？\n]+/)).filter((sentence) => words.test(sentence));
  const last = said.at(-1);
  return last !== undefined && !forbidding.test(last);
}

const forUpload = (path: string): Consent => ({
  question: `Upload these files to ${path.replace(/^\/$/, '') || 'the top'} in your Dropbox?`,
  about: [`folder ${path.toLowerCase().replace(/\/+$/, '')}`],
});

/** By the name and the owner that the model has found it with. */
function forBoard(session: Session, key: string): Consent {
  const about = [`board ${key}`];
  for (const { name, result } of jobsOf(session as StoredConversation)) {
    const [part] = (name === 'list_boards' && result?.content) || [];
    const boards = part?.type === 'text' && fields(readJson(part.text))['boards'];
    const board = isList(boards) && boards.map(fields).find(({ id }) => id === key);
    if (!board || !isText(board['name'])) continue;
    const whose = isText(board['owner']) ? ` of ${board['owner']}` : board['access'] === 'owner' ? ' of yours' : '';
    return { question: `Open the board “${isolated(board['name'].trim())}”${whose}?`, about };
  }
  return { question: 'Open another board?', about };
}

function forLinks(links: readonly string[], session: Session, agreed: ReadonlySet<string>): Consent | undefined {
  const madeUp = madeUpLinks(
    session,
    links.filter((link) => URL.canParse(link)),
  );
  const hosts = [...new Set(madeUp.map((link) => new URL(link).hostname))].filter((host) => !agreed.has(host));
  return hosts.length ? { question: `Fetch files from ${hosts.join(', ')}?`, about: hosts } : undefined;
}

function forRights(actions: unknown): Consent | undefined {
  const kinds = isList(actions) ? actions.map((action) => fields(action)['kind']) : [];
  const question = kinds.map((kind) => actionRow(String(kind))?.asks).find(Boolean);
  return question ? { question } : undefined;
}
