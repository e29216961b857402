// Emoji that the workspace has added: small pictures, written as ":custom_thumbs-up:" in messages.

export const isEmojiName = (name: unknown): name is string =>
  typeof name === 'string' && /^[a-z0-9_-]{1,40}$/.test(name);

/** Of the picture's sides, in pixels. */
export const largestSide = 512;
/** Of the file that is chosen, in bytes. */
export const largestFile = 128 * 1024;
/** As the page draws it anew, it takes more room than a file that was packed well. */
export const largestPicture = 1024 * 1024 + largestFile;

/** As a regular expression. */
export const customCode = ':custom_[a-z0-9_-]{1,40}:';

export const customEmoji = (name: string): string => `:custom_${name}:`;

/** The name in such a text, if it is nothing else. */
export const customName = (emoji: string): string | undefined => /^:custom_([a-z0-9_-]{1,40}):$/.exec(emoji)?.[1];

/** A text cut where such emoji stand: every second part is the name of one. */
export const cutAtCustom = (text: string): string[] => text.split(/:custom_([a-z0-9_-]{1,40}):/);
