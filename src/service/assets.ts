// What the pages of the service are made of, beside their own markup.

import type { Markup } from './html.ts';

export type Asset = { name: string; type: string; content: string | Buffer };
export type Assets = {
  style: Asset;
  script: Asset;
  icons: Markup;
  /** The brand's mark, for the tab. */
  mark: Markup;
  /** Of the page behind a review link, whose fonts are files of their own. */
  guest: { style: Asset; script: Asset; fonts: Asset[]; icons: Markup };
  /** The folder of the PDF renderer, which that page loads with the first PDF. */
  renderer: string;
};
