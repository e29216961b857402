// The two tabs of the chat: conversations between people, and the chat of the board.

import { hearAll } from '../../../page/announcement.ts';
import { signButton } from '../../../page/dialog.ts';
import { make } from '../../../page/elements.ts';
import { navigationTabs, type Tab, unreadFor } from '../../naming.ts';
import { conversations, inboxChanged } from '../inbox.ts';
import { canvasBoard, context, conversationWanted, refreshWanted, setContext, stateChanged } from '../state.ts';
import { isListOpen, navigate, navigationChanged, tab as selectedTab, setOffered } from './navigation.ts';
import { newMessage } from './new-message.ts';

/**
 * The buttons are made once, and `draw` updates them in place, so a redraw doesn't take the focus
 * from them.
 */
export function tabs(): HTMLElement {
  const toggle = () => navigate({ isListOpen: !isListOpen });
  const list = signButton('panel', 'Toggle conversations sidebar', toggle, { className: 'bc-list-toggle' });
  const buttons = navigationTabs().map(({ id, label }) => {
    const badge = make('span', { className: 'bc-badge', hidden: true });
    const button = make('button', { type: 'button', role: 'tab' }, label, badge);
    button.addEventListener('click', () => choose(id, button));
    return { id, badge, button };
  });
  const element = make('div', { role: 'tablist', ariaLabel: 'Conversations' }, list);
  element.append(...buttons.map(({ button }) => button));

  const draw = (): void => {
    const selected = selectedTab();
    list.hidden = selected !== 'direct';
    list.ariaExpanded = list.ariaPressed = String(isListOpen);
    list.classList.toggle('unread', unreadFor(conversations, 'direct', context?.id) > 0);
    for (const { id, badge, button } of buttons) {
      button.ariaSelected = String(id === selected);
      // Without a board on the canvas there is nothing this tab could show.
      button.disabled = id === 'board' && !canvasBoard;
      const unread = unreadFor(conversations, id, context?.id);
      badge.hidden = !unread;
      // 99 is written out and 100 becomes "99+", which keeps the badge narrow. The label below
      // keeps the exact number.
      badge.textContent = unread > 99 ? '99+' : String(unread);
      badge.ariaLabel = `${unread} unread messages`;
    }
  };
  hearAll([navigationChanged, inboxChanged, stateChanged], draw);
  draw();
  return element;
}

/**
 * The board's tab asks for the board's chat unless that is already the context; then only the tab
 * changes and the list closes.
 */
function choose(id: Tab, button: HTMLElement): void {
  if (id === 'board') {
    if (canvasBoard && context?.id !== canvasBoard.id) conversationWanted.tell(canvasBoard);
    // Somebody was to be written to, and then wasn't.
    else navigate({ tab: 'board', isListOpen: false });
    return;
  }
  // With a conversation between people already in place, the tab works as a second toggle for the
  // list.
  if (context?.kind) {
    navigate({ isListOpen: !isListOpen });
    return;
  }
  // Coming from the board, the first conversation is taken and marked as offered, until the user
  // opens it from the list. The refresh is asked for last, so that whoever hears it finds the new
  // context.
  const [first] = conversations;
  if (first) {
    setContext(first);
    setOffered(true);
    button.focus({ preventScroll: true });
    refreshWanted.tell();
  } else {
    // With no conversation at all, the empty list opens together with the form for a new message.
    navigate({ tab: 'direct', isListOpen: true });
    newMessage();
  }
}
