// What the page gets of a conversation. All of it is sent again with every step of a request, so what is large stays
// here: pictures go by an address of this server, which only that page has been told.

import { randomUUID } from 'node:crypto';
import type { Attachment, Message, ShownConversation, StoredConversation } from '../conversation.ts';

type Pictured = Exclude<Attachment, { kind: 'text' }>;

/** In characters. What a tool has read is for the model, and can be a whole board. */
const longestResult = 10_000;

const addresses = new WeakMap<Pictured, string>();
const pictures = new Map<string, Pictured>();

/** Without receipts and what the models were sent. */
export function shown({ jobs, input, taskState, via, ...session }: StoredConversation): ShownConversation {
  return { ...session, messages: session.messages.map(shownMessage) };
}

function shownMessage(message: Message): Message {
  const { attachments, result } = message;
  const isLong = result !== undefined && result.length > longestResult;
  if (!attachments && !isLong) return message;
  return {
    ...message,
    ...(attachments && { attachments: attachments.map(shownAttachment) }),
    ...(isLong && { result: `${result.slice(0, longestResult)}…` }),
  };
}

function shownAttachment(attachment: Attachment): Attachment {
  // Its text was written for the model, too.
  if (attachment.kind === 'text') return { ...attachment, text: '' };
  const known = addresses.get(attachment);
  const url = known ?? `/pictures/${randomUUID()}`;
  addresses.set(attachment, url);
  pictures.set(url, attachment);
  // The picture itself is left alone: of a long history nobody looks at most.
  const { kind, name } = attachment;
  if (kind === 'image') return { kind, name, url };
  const { id, duration, width, height } = attachment;
  return { kind, name, id, duration, width, height, url };
}

/** What stands at such an address. */
export function pictureAt(path: string): { type: string; bytes: Uint8Array } | undefined {
  const [, type, data] = /^data:(image\/(?:png|jpeg|webp));base64,(.*)$/s.exec(pictures.get(path)?.url ?? '') ?? [];
  return type && data ? { type, bytes: Buffer.from(data, 'base64') } : undefined;
}
