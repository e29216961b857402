// What is read of a PDF before anybody decides about it.

export type PdfContent = {
  pages: number;
  /** Page by page, each below its number. */
  text: string;
  textTruncated: boolean;
  /** False for scans and the like. */
  textReadable: boolean;
  /** Public addresses, each once, with the page that has it first. */
  links: { url: string; page: number; kind: 'annotation' | 'text' }[];
};
