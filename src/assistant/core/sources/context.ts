// How much of what was read reaches a model: each document once, however many mails it came with, and long ones a page at a
// time.

import { demand, type Fields, fields, isList, isText, isWithin } from '../../../model/reading.ts';
import { sha256 } from '../fingerprint.ts';
import { strict, text } from './function-tool.ts';

/** In characters. */
const [shortMail, longMail] = [6000, 24_000];
/**
 * In characters too. The first page comes along with a mail, the other two bound what a single
 * read may ask for. A text of 40,000 is thus read as 0 to 18,000 with the mail, then 18,000 to
 * 30,000 and 30,000 to 40,000.
 */
const [firstPage, longestPage, shortestPage] = [18_000, 12_000, 100];

export const documentTool = strict(
  'read_project_document',
  'Reads another page of the text of an inspected PDF or exported Google deck. Give the sourceImportId of a retrieved document, and follow nextOffset beyond its excerpt.',
  {
    sourceImportId: text,
    offset: { type: 'integer', minimum: 0 },
    limit: { type: 'integer', minimum: shortestPage, maximum: longestPage },
  },
);

export type SourceContext = ReturnType<typeof sourceContext>;

/** Remembers what one model has been given. */
export function sourceContext() {
  // Ids of the mails already given. A mail read in full counts as well, so a later search that
  // finds it answers without its body.
  const mails = new Set<unknown>();
  // Whole texts by sourceImportId, uncut, since read takes its pages from here and has no other
  // source.
  const documents = new Map<string, Fields & { text: string }>();
  /** By the digest of a text, the first document that had it. */
  const texts = new Map<string, string>();

  // Stores the whole text and answers its first page. A document without text passes through
  // unstored, so read refuses its id.
  function presentDocument(value: unknown): Fields {
    const { text, ...record } = fields(value);
    if (!isText(text)) return record;
    const id = String(record['sourceImportId']);
    // Stored before the check for duplicates, so that a copy can be paged by its own id as well.
    documents.set(id, { ...record, text });
    // Runs of white space count as one space here, so copies that differ in line breaks are
    // recognised. Offsets still count in the text as it came.
    const digest = sha256(text.replace(/\s+/g, ' ').trim());
    const first = texts.get(digest);
    if (first !== undefined) return { ...record, alreadyProvided: true, readSourceImportId: first };
    texts.set(digest, id);
    const isLonger = text.length > firstPage;
    return {
      ...record,
      text: text.slice(0, firstPage),
      textTruncated: record['textTruncated'] === true || isLonger,
      textCharacters: text.length,
      nextOffset: isLonger ? firstPage : null,
    };
  }

  function presentMail(mail: Fields, isFull: boolean): Fields {
    const { id, url, text, documents } = mail;
    // A full reading passes even for a known mail, as this is how a model gets beyond the excerpt.
    if (mails.has(id) && !isFull)
      return {
        ...{ id, url, alreadyProvided: true },
        instruction:
          'This email and its source import ids were supplied earlier in this request. read_email reads it again.',
      };
    mails.add(id);
    return {
      ...mail,
      ...(isText(text) && {
        text: text.slice(0, isFull ? longMail : shortMail),
        textTruncated: !isFull && text.length > shortMail,
        // By this a model sees that even the full form has an end.
        textCharacters: text.length,
      }),
      alreadyProvided: false,
      ...(isList(documents) && { documents: documents.map(presentDocument) }),
    };
  }

  return {
    // A result without a list of emails is taken for a single mail. Mails in a list get the short
    // form, whatever full says.
    present(result: Fields, { full = false } = {}): Fields {
      const { emails } = result;
      if (!isList(emails)) return presentMail(result, full);
      return {
        ...result,
        emails: emails.map((mail) => presentMail(fields(mail), false)),
        instruction:
          'The scan coverage tells retrieved emails from failures and remaining pages. Bodies are excerpts: read_email retrieves a whole message. Documents are excerpts, each given once: read_project_document retrieves the rest. Keep the sources, attachments, links and scan coverage.',
      };
    },

    // The defaults stand in for missing values only: null isn't an integer and is refused.
    read({ sourceImportId, offset = 0, limit = longestPage }: Fields) {
      const document = documents.get(sourceImportId as string);
      demand(!!document, 'Use a sourceImportId from an inspected document with available text.');
      demand(
        Number.isInteger(offset) &&
          isWithin(offset, 0, Infinity) &&
          Number.isInteger(limit) &&
          isWithin(limit, shortestPage, longestPage),
        'Use a valid document offset and limit.',
      );
      const { text, name, pages } = document;
      // An offset past the end is no error: it gives an empty text and a nextOffset of null.
      const end = offset + limit;
      return {
        ...{ name, sourceImportId, text: text.slice(offset, end), offset },
        ...{ nextOffset: end < text.length ? end : null, pages, textCharacters: text.length },
      };
    },
  };
}
