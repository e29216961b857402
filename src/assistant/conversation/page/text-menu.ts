// The menu that a right press opens. Above the board, the browser's own isn't there, and nowhere does it fit this page.

import { byId, make } from '../../../page/elements.ts';
import { openMenu } from '../../../page/menu.ts';
import { ask } from './ask.ts';
import { prompt } from './composer/drafts.ts';
import { attach } from './composer/files.ts';
import { told } from './notices.ts';

type Field = HTMLInputElement | HTMLTextAreaElement;

/** Also where the browser keeps what is written as one step to undo. */
export async function paste(field: Field = prompt()): Promise<void> {
  const { image, text = '' } = await ask('clipboard', { action: 'read' });
  field.focus();
  if (!image) document.execCommand('insertText', false, text);
  else if (field === prompt()) attach(image);
}

/** What is selected, as it looks. Characters that drawings stand for are never seen. */
function selectedHtml(selection: Selection): string {
  const copy = make('div');
  for (let at = 0; at < selection.rangeCount; at++) copy.append(selection.getRangeAt(at).cloneContents());
  for (const unseen of copy.querySelectorAll('.sign, svg, button')) unseen.remove();
  return copy.innerHTML;
}

export function installTextMenu(): void {
  addEventListener('contextmenu', (event) => {
    event.preventDefault();
    const target = event.target as Element;
    if (target.closest('[role=menu]')) return;
    const field = target.closest<Field>('textarea, input:not([type=checkbox], [type=radio], [type=file])') ?? undefined;
    const selection = getSelection()!;
    const text = field?.type === 'password' ? '' : selection.toString();
    const html = field ? '' : selectedHtml(selection);
    const isFixed = !field || field.disabled || field.readOnly;
    const copy = async (): Promise<void> =>
      void (await ask('clipboard', { action: 'write', text, ...(html && { html }) }));
    const cut = async (): Promise<void> => {
      await copy();
      field!.focus();
      document.execCommand('delete');
    };
    const selectAll = (): void => (field ? field.select() : selection.selectAllChildren(byId('messages')));
    openMenu(
      'Text',
      [
        [
          { label: 'Cut', icon: 'cut', run: told(cut), isDisabled: isFixed || !text },
          { label: 'Copy', icon: 'copy', run: told(copy), isDisabled: !text },
          { label: 'Paste', icon: 'clipboard', run: told(() => paste(field)), isDisabled: isFixed },
        ],
        [{ label: 'Select All', icon: 'select', run: selectAll }],
      ],
      { x: event.clientX, y: event.clientY },
    );
  });
}
