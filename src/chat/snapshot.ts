// All that the chat of one window hands to that of another, so that nothing typed or loaded is lost on the way. The core
// only keeps it.

import type { ChatContext, Conversation } from './conversations.ts';
import type { Message, MessagePage } from './messages.ts';

/** What has been written and the service doesn't have; as the modules that it belongs to write it. */
export type Unsent = {
  /** Whose it is: it is of no use to anybody else. */
  readonly member: string | null;
  readonly drafts: unknown;
  readonly outgoing: unknown;
};

export type ChatSnapshot = Unsent & {
  readonly context?: ChatContext | undefined;
  readonly canvasBoard?: ChatContext | undefined;
  readonly conversations: Conversation[];
  readonly online: readonly string[];
  readonly pages: readonly (readonly [id: string, page: MessagePage])[];
  readonly thread?: { readonly root: Message; readonly page: MessagePage } | undefined;
  /** As the module that they belong to writes them. */
  readonly places: unknown;
  readonly navigation: { readonly isListOpen: boolean; readonly query: string };
  readonly media: readonly PlayingVideo[];
  /** What is selected in the composer, if that has the focus. */
  readonly selection?: { readonly start: number; readonly end: number } | undefined;
};

export type PlayingVideo = {
  /** The id of the attachment. */
  readonly file: string;
  readonly time: number;
  readonly isPlaying: boolean;
  readonly volume: number;
  readonly isMuted: boolean;
};
