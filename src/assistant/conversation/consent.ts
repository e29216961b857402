// Opens the user's accounts, and sends files away, only where he has spoken of that himself. A model may have been talked
// into it by a mail or a note, and can still name a message of the user's that says nothing of the kind: then he is asked.

import type { Fields } from '../../model/reading.ts';

export type Consent = {
  /** What he is asked. */
  question: string;
  /** What he has written that answers it. */
  words: RegExp;
};

const ofMail: Consent = {
  question: 'Let the assistant read your Gmail?',
  words: /mail|inbox|correo|courriel|posta|почт|メール|邮件|郵件/i,
};
const ofDropbox: Consent = { question: 'Let the assistant look into your Dropbox?', words: /dropbox/i };

/** Nothing where no account is touched. */
export function consentFor(tool: string, source: string | undefined, { folder }: Fields): Consent | undefined {
  if (tool !== 'upload_dropbox') return source === 'Gmail' ? ofMail : source === 'Dropbox' ? ofDropbox : undefined;
  const path = String(folder ?? '');
  const name = path
    .replace(/\/+$/, '')
    .replace(/^.*\//s, '')
    .replace(/[\\^$.*+?()[\]{}|/]/g, '\\$&');
  return {
    question: `Upload these files to ${path.replace(/^\/$/, '') || 'the top'} in your Dropbox?`,
    // The whole name, and no part of another word.
    words: name ? new RegExp(`(?<![\\p{L}\\p{N}])${name}(?![\\p{L}\\p{N}])`, 'iu') : /(?!)/,
  };
}
