// The conversations between people, over the messages.

import { hearAll } from '../../../page/announcement.ts';
import { setChildren } from '../../../page/children.ts';
import { make } from '../../../page/elements.ts';
import { call } from '../../../page/results.ts';
import { drawAvatar } from '../../../people/page/avatar.ts';
import { folded } from '../../../text/folded.ts';
import type { Conversation } from '../../conversations.ts';
import { conversationName } from '../../naming.ts';
import { outgoingChanged, unsentPlaces } from '../composer/outgoing.ts';
import { conversations, heardInbox, inboxChanged, inboxMember, isOnline } from '../inbox.ts';
import { context, conversationWanted, otherMember, setContext, stateChanged } from '../state.ts';
import { isListOpen, navigate, navigationChanged, query, setOffered, tab } from './navigation.ts';
import { newMessage } from './new-message.ts';
import { inlineConversationRename } from './rename.ts';

/**
 * The list lies over the messages and is shown only while it is open on the tab for people. Typing
 * in the search goes through `navigate`, and `draw` reads `query` back, so the field and the rows
 * follow one shared state.
 */
export function sidebar(): HTMLElement {
  const search = make('input', {
    ...{ type: 'search', placeholder: 'Find a conversation', ariaLabel: 'Find a conversation' },
    oninput: () => navigate({ query: search.value }),
  });
  const rows = make('div', { className: 'bc-conversations' });
  const fresh = make('button', { type: 'button', onclick: newMessage }, '+ New message');
  const element = make('nav', { className: 'bc-side', ariaLabel: 'Conversations' }, search, rows, fresh);
  const veil = make('div', { className: 'bc-veil', onclick: () => navigate({ isListOpen: false }) });
  const side = make('div', { className: 'bc-over', hidden: true }, veil, element);
  // Escape during composition belongs to the input method. The field for renaming stops its own
  // key events, so Escape there ends the renaming and leaves the list open. The focus moves to the
  // toggle because the list it was in gets hidden.
  element.addEventListener('keydown', (event) => {
    if (event.key !== 'Escape' || event.isComposing) return;
    event.preventDefault();
    navigate({ isListOpen: false });
    document.querySelector<HTMLElement>('.bc-list-toggle')?.focus();
  });

  // Rows are kept by id and used again, so a redraw keeps their elements, and with them a renaming
  // that is under way. A row that the search leaves out stays here for when it matches again.
  const known = new Map<string, ConversationRow>();
  const draw = (): void => {
    const isShown = isListOpen && tab() === 'direct';
    // Looked up at each draw, since there is no parent until the caller has put the element
    // somewhere. `inert` is set before the early return below, so that closing the list gives the
    // feed back.
    const feed = side.parentElement?.querySelector<HTMLElement>('.bc-feed');
    if (feed) feed.inert = isShown;
    // Has to be read before `hidden` is overwritten. Only the draw that opens the list moves the
    // focus; later ones, such as for a new message, leave it where it is.
    const opens = isShown && side.hidden;
    side.hidden = !isShown;
    if (!isShown) return;
    // Written only if it differs, because setting the value of a field can move the caret while
    // somebody types.
    if (search.value !== query) search.value = query;
    // Trimmed for the comparison alone: "ann " is looked for as "ann", while the field keeps its
    // space and the next word can follow.
    const wanted = conversations.filter((each) =>
      folded(conversationName(each, inboxMember)).includes(folded(query.trim())),
    );
    for (const each of wanted) {
      const row = known.get(each.id) ?? conversationRow();
      known.set(each.id, row);
      row.draw(each);
    }
    setChildren(
      rows,
      wanted.map(({ id }) => known.get(id)!.element),
    );
    if (opens) search.focus({ preventScroll: true });
  };
  hearAll([navigationChanged, inboxChanged, stateChanged, outgoingChanged], draw);
  return side;
}

type ConversationRow = { readonly element: HTMLElement; draw(conversation: Conversation): void };

/**
 * `shown` has no value until the first `draw`, so a new row has to be drawn before it can be used;
 * `sidebar` does that at once.
 */
function conversationRow(): ConversationRow {
  let shown: Conversation;
  let isRenaming = false;
  const face = make('span');
  const name = make('span', { className: 'bc-name one-line', dir: 'auto' });
  const news = make('i', { className: 'bc-news', role: 'img', ariaLabel: 'Unread' });
  const unsent = make('small', { className: 'bc-not-sent' }, 'Not sent');
  const element = make('div', { className: 'bc-conversation', tabIndex: 0, role: 'button' }, face, name, unsent, news);

  const isCurrent = (): boolean => context?.id === shown.id;
  // Another conversation is only asked for, by an announcement. For the current one it is enough
  // to withdraw the offer and close the list.
  const open = (): void => {
    if (isRenaming) return;
    if (!isCurrent()) conversationWanted.tell(shown);
    else {
      setOffered(false);
      navigate({ isListOpen: false });
    }
  };
  // While the flag is set, `open` does nothing and `draw` leaves the name alone, as the field
  // stands in its place. A failed save keeps the flag set, because the field stays too.
  const rename = (): void => {
    isRenaming = true;
    inlineConversationRename(
      name,
      conversationName(shown, inboxMember),
      async (wanted) => {
        // The id is held across the wait, while `conversations` and `context` are read after it:
        // news may have come, or another conversation may have been opened. If the call fails,
        // none of them is changed and the field shows the error.
        const { id } = shown;
        const saved = await call(board.direct('rename', { conversationId: id, name: wanted }));
        const named = conversations.map((each) => (each.id === id ? { ...each, name: saved.name } : each));
        heardInbox({ me: inboxMember, conversations: named });
        if (context?.id === id) setContext({ ...context, name: saved.name });
        return saved.name;
      },
      (hasFocus) => {
        isRenaming = false;
        // After Enter or Escape the row takes the focus back. After a blur it doesn't, since the
        // user has gone elsewhere.
        if (hasFocus) element.focus();
      },
    );
  };
  // The first click on a group's name opens the group, and a click on it once it is current
  // renames it.
  element.addEventListener('click', ({ target }) => {
    if (shown.kind === 'group' && isCurrent() && target === name) rename();
    else open();
  });
  // A `div` has no key handling of its own, whatever its role. Keys that aren't used here return
  // before `preventDefault` and keep their effect; for the space bar it prevents scrolling.
  element.addEventListener('keydown', (event) => {
    if (event.target !== element) return;
    if (event.key === 'F2' && shown.kind === 'group') rename();
    else if (event.key === 'Enter' || event.key === ' ') open();
    else return;
    event.preventDefault();
  });

  return {
    element,
    draw(conversation) {
      shown = conversation;
      const { kind, unread } = conversation;
      const title = conversationName(conversation, inboxMember);
      const other = otherMember(conversation, inboxMember ?? undefined);
      drawAvatar(face, { name: title, avatar: other?.avatar ?? '' }, kind === 'direct' && isOnline(other?.id));
      if (!isRenaming && name.textContent !== title) name.textContent = title;
      name.title = kind === 'group' && isCurrent() ? 'Click the selected group name to rename' : title;
      element.classList.toggle('active', isCurrent());
      element.ariaCurrent = isCurrent() ? 'true' : null;
      unsent.hidden = !unsentPlaces().has(conversation.id);
      // The conversation being read shows no mark, even with 3 unread. The class follows the mark,
      // so the two can't disagree.
      news.hidden = !unread || isCurrent();
      element.classList.toggle('unread', !news.hidden);
    },
  };
}
