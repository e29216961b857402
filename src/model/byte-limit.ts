/** A limit as a sentence says it, such as "2 GB" or "80 MB". */
export const byteLimit = (bytes: number): string =>
  bytes >= 2 ** 30 ? `${bytes / 2 ** 30} GB` : `${bytes / 2 ** 20} MB`;
