// Tools that search and read the user's mail, and the documents that came with it.

import { demand, type Fields } from '../../../../model/reading.ts';
import { documentTool, sourceContext } from '../../../core/sources/context.ts';
import { mailTools, readMail, readThread, searchMail } from '../../../core/sources/mail.ts';
import { noteSources, remembering, schema, type Tool, type ToolCall, text, withParameters } from './tool.ts';

/** What the model of a conversation has been given, and the mails that it has read. */
const known = remembering(() => ({ context: sourceContext(), mails: new Map<unknown, Fields>() }));

/**
 * Only a true value opens the mail; a run in which the setting is missing is refused like one
 * where it is off. Each tool here calls this before it touches mail or memory.
 */
const requireMail = ({ run }: ToolCall, sentence: string): void => demand(run.email === true, sentence);
const disabled =
  'Gmail is disabled for this request. Ask the user to enable Use email. No email search or import has run.';

/** Notes where its files and links lead, and answers what the model reads. */
function given(call: ToolCall, mail: Fields): Fields {
  const { at, run } = call;
  const { context, mails } = known(call);
  const message = at.imports.decorate(run.owner, mail);
  noteSources(call, message.attachments, message.links);
  // The mail is kept as it came, not as decorated: import ids run out, and inspectSourceDocuments
  // makes new ones from this copy. A mail that is read again replaces the earlier copy.
  mails.set(mail['id'], mail);
  return context.present(message, { full: true });
}

/**
 * Taken by position: the search has to stand first in mailTools and the reading second, or the two
 * tools below would swap descriptions and parameters.
 */
const [search, read] = mailTools;

export const searchEmail: Tool = {
  ...withParameters(search),
  // Hits aren't noted in the memory. A mail has to go through readEmail or listEmailThread before
  // its documents can be inspected.
  use(call) {
    requireMail(call, disabled);
    return searchMail(call.at.api, call.args);
  },
};

export const readEmail: Tool = {
  ...withParameters(read),
  async use(call) {
    requireMail(call, disabled);
    return given(call, await readMail(call.at.api, call.args));
  },
};

export const listEmailThread: Tool = {
  description:
    'Lists all messages of a Gmail thread by its id. Read each one that matters with read_email for its content and the import ids of its attachments.',
  inputSchema: schema({ id: text }, ['id']),
  async use(call) {
    requireMail(call, disabled);
    const { messages } = await readThread(call.at.api, call.args);
    // Each message goes through the same step as a mail read singly, so its attachments become
    // sources and its documents can be inspected afterwards.
    return { messages: messages.map((message) => given(call, message)) };
  },
};

export const inspectSourceDocuments: Tool = {
  description:
    'Reads the text and the links of the PDFs and Google decks that are attached to a mail or linked from it. Read the mail first. It answers source import ids for the real download; long documents come in pages.',
  inputSchema: schema({ messageId: text }, ['messageId']),
  async use(call) {
    requireMail(call, 'Enable Use email to read project source documents.');
    const { at, run, args } = call;
    const { context, mails } = known(call);
    // Looks only among mails that this conversation has been given, by their exact id. Nothing is
    // fetched for an unknown one.
    const mail = mails.get(args['messageId']);
    demand(!!mail, 'Read this email first to obtain current attachment IDs.');
    // Import ids of an hour ago lead nowhere.
    const found = await at.imports.inspectDocuments(run.owner, at.imports.decorate(run.owner, mail), {
      follow: run.follow,
    });
    noteSources(call, found.attachments, found.links);
    // Presented through the conversation's own context, the same one that readProjectDocument
    // reads from later.
    return context.present(found, { full: true });
  },
};

export const readProjectDocument: Tool = {
  ...withParameters(documentTool),
  // Takes its text from what the context of this conversation holds, so a document has to have
  // been presented there first.
  use(call) {
    requireMail(call, 'Enable Use email to read email documents.');
    return known(call).context.read(call.args);
  },
};
