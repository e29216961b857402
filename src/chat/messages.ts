// Messages of a team board or of a conversation, and the files and GIFs that go with them.

/** The last three are there on the sender's side only. */
export type Attachment = {
  id: string;
  name: string;
  /** In bytes. */
  size: number;
  /** A small picture, as a data address. */
  preview?: string;
  /** Plays a video that is on this computer, through `loadable`. */
  videoPreview?: string;
  uploading?: boolean;
};

export type Gif = {
  id: string;
  title: string;
  url: string;
  /** A smaller one, for the picker. */
  preview: string;
  width: number;
  height: number;
};

export type Reaction = {
  emoji: string;
  count: number;
  mine: boolean;
  /** JSON text of a list of names. */
  people: string;
};

export type Message = {
  /** Chosen by the sender's page: sent twice, it is still one message. */
  id: string;
  /** Grows from message to message of a place; there may be gaps. */
  seq: number;
  userId: string;
  author: string;
  /** In the chat's light markup; empty once deleted. */
  text: string;
  /** In milliseconds, as are all times here. */
  createdAt: number;
  editedAt: number | null;
  deleted: boolean;
  /** Written by whoever asks. */
  mine: boolean;
  /** The message that this one replies to: the root of its thread. */
  parentId: string | null;
  /** How many replies a root has. */
  replies: number;
  /** Of these, how many the asking member has yet to read. Only conversations count them. */
  unreadReplies?: number;
  files: Attachment[];
  gif: Gif | null;
  reactions: Reaction[];
};

/** Oldest first. */
export type MessagePage = { messages: Message[]; hasMore: boolean };

/** In characters of the text as it is sent. */
export const longestText = 40_000;
export const mostFiles = 100;

export type NewMessage = {
  id: string;
  text: string;
  parentId?: string | null | undefined;
  /** Ids of attachments that have been uploaded. */
  files?: readonly string[] | undefined;
  gif?: Gif | null | undefined;
  /** Ids of members. Only boards have mentions. */
  mentions?: readonly string[] | undefined;
};
