// Reads the text and the links of a PDF, in a page of its own that nobody sees: a stranger may have made the file.

import type { PDFPageProxy } from 'pdfjs-dist';
import { openPdf } from '../../../media/page/pdf-renderer.ts';
import type { PdfContent } from '../../pdf-content.ts';

const most = { pages: 1000, links: 500, text: 200_000, address: 8000 };

async function inspectProjectPdf(file: string): Promise<PdfContent> {
  const pdf = await openPdf(file, '/board/vendor/', true);
  if (pdf.numPages > most.pages) throw new Error('PDF has more than 1000 pages; full link discovery could not finish.');
  const links = new Map<string, PdfContent['links'][number]>();
  let text = '';
  let textTruncated = false;
  for (let number = 1; number <= pdf.numPages; number++) {
    const page = await pdf.getPage(number).catch(damaged);
    const words = await textOf(page).catch(damaged);
    // Takes the kind first, so that the rest can be handed to forEach for either source.
    const note = (kind: 'annotation' | 'text') => (address: string) => {
      const url = publicAddress(address);
      if (!url || links.has(url)) return;
      // A known address has returned before this, so only a 501st different one fails the reading.
      if (links.size === most.links) throw new Error('PDF contains more than 500 links; split the document discovery.');
      links.set(url, { url, page: number, kind });
    };
    const annotations: { url?: string }[] = await page.getAnnotations({ intent: 'display' }).catch(damaged);
    // Annotations go before the words: a link found in both on one page is kept as an annotation.
    // Across pages the first finding stands.
    annotations.flatMap(({ url }) => url ?? []).forEach(note('annotation'));
    (words.match(/https:\/\/[^\s<>"']+/gi) ?? []).forEach(note('text'));
    const whole = `${text}\n[Page ${number}]\n${words}`;
    textTruncated ||= whole.length > most.text;
    // Pages after the cut add no more text, but their words are still searched for links.
    text = whole.slice(0, most.text);
    // Lets the renderer drop what it holds for this page before the next is read.
    page.cleanup();
  }
  const textReadable = text.trim().length > pdf.numPages * 10;
  return { pages: pdf.numPages, text, textTruncated, textReadable, links: [...links.values()] };
}

/** The renderer's own failures are no sentences. */
function damaged(cause: unknown): never {
  throw new Error('Its file is damaged.', { cause });
}

async function textOf(page: PDFPageProxy): Promise<string> {
  const { items } = await page.getTextContent();
  // Marked content has no str and adds nothing. Other items end with a line break or a space, so
  // that neighbouring words, and addresses among them, don't run together.
  return items.map((item) => ('str' in item ? item.str + (item.hasEOL ? '\n' : ' ') : '')).join('');
}

/** In one form; nothing for what isn't one. */
function publicAddress(given: string): string | undefined {
  // The pattern for words also takes the punctuation that follows an address; a closing bracket
  // and full stop go here.
  const address = given.replace(/[),.;]+$/, '');
  const url = address.length <= most.address && URL.canParse(address) ? new URL(address) : undefined;
  // The parsed form is what duplicates are found by, so two spellings that parse alike count once.
  return url?.protocol === 'https:' && !url.username && !url.password ? url.href : undefined;
}

// A module's functions aren't global by themselves; on window it can be called from outside the
// module.
Object.assign(window, { inspectProjectPdf });
