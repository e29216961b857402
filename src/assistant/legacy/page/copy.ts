// Copies replies, or what is selected of them, without the panel's own buttons.

import type { RichText } from '../../../media/incoming.ts';
import { make } from '../../../page/elements.ts';
import { call } from '../../../page/results.ts';

const controls = 'button, input, textarea, select, script, style';
/**
 * Elements that end a line on the screen but leave no trace in `textContent`.
 */
const lines = 'p, div, li, h1, h2, h3, h4, h5, h6, br';

/**
 * Takes the nodes over and changes them, so callers must hand in a clone. The HTML is read before
 * the line breaks go in, which are meant for the plain text alone.
 */
function cleanCopy(content: Node): RichText {
  const container = make('div');
  container.append(content);
  for (const control of container.querySelectorAll(controls)) control.remove();
  const html = container.innerHTML;
  for (const line of container.querySelectorAll(lines)) line.after('\n');
  const text = (container.textContent ?? '').trim();
  const links = [...container.querySelectorAll('a')]
    .filter(({ href }) => /^(?:https?|mailto):/.test(href) && !text.includes(href))
    .map((link) => `${link.textContent}: ${link.href}`);
  return { text: [text, ...(links.length ? ['', ...links] : [])].join('\n'), html };
}

/**
 * The entry is cloned at the click, so what was added to it later is copied, too.
 */
export function copyButton(entry: HTMLElement): void {
  const button = make(
    'button',
    { type: 'button', className: 'assistant-copy bare small', ariaLabel: 'Copy reply' },
    'Copy',
  );
  button.addEventListener('click', async () => {
    const isCopied = await call(board.copyRich(cleanCopy(entry.cloneNode(true)))).catch(() => false);
    button.textContent = isCopied ? 'Copied' : 'Copy failed';
  });
  entry.append(button);
}

export function installAssistantCopy(panel: HTMLElement): void {
  const selected = (target: EventTarget | null): RichText | undefined => {
    const selection = getSelection();
    const isField = target instanceof Element && target.matches('input, textarea');
    if (isField || !selection || selection.isCollapsed) return undefined;
    // Both ends must lie in the panel; a selection that reaches out of it is left to the browser.
    if (!panel.contains(selection.anchorNode) || !panel.contains(selection.focusNode)) return undefined;
    return cleanCopy(selection.getRangeAt(0).cloneContents());
  };
  const take = (event: Event): void => {
    event.preventDefault();
    event.stopPropagation();
  };
  panel.addEventListener('copy', (event) => {
    const copy = selected(event.target);
    if (!copy || !event.clipboardData) return;
    event.clipboardData.setData('text/plain', copy.text);
    event.clipboardData.setData('text/html', copy.html);
    take(event);
  });
  // Ctrl+C or Cmd+C is taken here, and cancelling the key keeps the browser from copying by
  // itself. In a text field `selected` answers undefined, so the usual copying goes on.
  panel.addEventListener('keydown', (event) => {
    const isCopy = (event.ctrlKey || event.metaKey) && event.key.toLowerCase() === 'c';
    const copy = isCopy && selected(event.target);
    if (!copy) return;
    take(event);
    void board.copyRich(copy);
  });
}
