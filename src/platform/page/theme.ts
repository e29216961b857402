// The style text that a page has from its first paint on.

import type { PageTheme } from './setup.ts';

/** Scripts run before the root element exists, so its marks wait for it. */
export function paintTheme(): (css: string, marks: PageTheme['marks']) => void {
  const sheet = new CSSStyleSheet();
  document.adoptedStyleSheets = [...document.adoptedStyleSheets, sheet];
  return (css, marks) => {
    sheet.replaceSync(css);
    const mark = () => Object.assign(document.documentElement.dataset, marks);
    if (document.documentElement) mark();
    else {
      const watch = new MutationObserver(() => {
        watch.disconnect();
        mark();
      });
      watch.observe(document, { childList: true });
    }
  };
}
