// Opens the user's accounts and boards, and sends anything away, only where he has spoken of that himself. A model may have
// been talked into it by a mail or a note, and can still name a message of the user's that says nothing of the kind: then he
// is asked.

import { type Fields, fields, isList, isText, readJson } from '../../model/reading.ts';
import { actionRow } from '../plan/actions.ts';
import { jobsOf, type StoredConversation } from './conversation.ts';
import { madeUpLinks } from './given-links.ts';

export type Consent = {
  /** What he is asked. */
  question: string;
  /** What he has written that answers it. Without, he is asked each time. */
  words?: RegExp;
};

const ofMail: Consent = {
  question: 'Let the assistant read your Gmail?',
  words: /mail|inbox|correo|courriel|posta|почт|メール|邮件|郵件/i,
};
const ofDropbox: Consent = { question: 'Let the assistant look into your Dropbox?', words: /dropbox/i };

/** Nothing where the open board alone is touched. */
export function consentFor(
  tool: string,
  source: string | undefined,
  args: Fields,
  session: Pick<StoredConversation, 'messages' | 'input' | 'jobs'>,
): Consent | undefined {
  switch (tool) {
    case 'upload_dropbox':
      return forUpload(String(args['folder'] ?? ''));
    case 'open_board':
      return forBoard(nameOfBoard(session, args['boardKey']));
    case 'register_download_links':
      return forLinks(isList(args['urls']) ? args['urls'].map(String) : [], session);
    case 'edit_board':
      return forRights(fields(args['plan'])['actions']);
    default:
      return source === 'Gmail' ? ofMail : source === 'Dropbox' ? ofDropbox : undefined;
  }
}

/** The whole name, and no part of another word. */
function naming(name: string): RegExp {
  const literal = name.replace(/[\\^$.*+?()[\]{}|/]/g, '\\$&');
  return new RegExp(`(?<![\\p{L}\\p{N}])${literal}(?![\\p{L}\\p{N}])`, 'iu');
}

function forUpload(path: string): Consent {
  const name = path.replace(/\/+$/, '').replace(/^.*\//s, '');
  const question = `Upload these files to ${path.replace(/^\/$/, '') || 'the top'} in your Dropbox?`;
  return { question, ...(name && { words: naming(name) }) };
}

const forBoard = (name: string): Consent =>
  name ? { question: `Open the board “${name}”?`, words: naming(name) } : { question: 'Open another board?' };

/** As the model has found it. */
function nameOfBoard(session: Pick<StoredConversation, 'jobs'>, key: unknown): string {
  for (const { name, result } of jobsOf(session as StoredConversation)) {
    const [part] = (name === 'list_boards' && result?.content) || [];
    const boards = part?.type === 'text' && fields(readJson(part.text))['boards'];
    const board = isList(boards) && boards.map(fields).find(({ id }) => id === key);
    if (board && isText(board['name'])) return board['name'].trim();
  }
  return '';
}

function forLinks(links: readonly string[], session: Parameters<typeof madeUpLinks>[0]): Consent | undefined {
  const madeUp = madeUpLinks(
    session,
    links.filter((link) => URL.canParse(link)),
  );
  const hosts = [...new Set(madeUp.map((link) => new URL(link).hostname))];
  return hosts.length ? { question: `Fetch files from ${hosts.join(', ')}?` } : undefined;
}

function forRights(actions: unknown): Consent | undefined {
  const kinds = isList(actions) ? actions.map((action) => fields(action)['kind']) : [];
  const question = kinds.map((kind) => actionRow(String(kind))?.asks).find(Boolean);
  return question ? { question } : undefined;
}
