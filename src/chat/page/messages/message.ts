// One message. Its element lives as long as the message is in view; each part is drawn again only when what it shows has
// changed, so that a reaction stops no video and an edit loads no picture anew.

import { isolated } from '../../../model/isolated.ts';
import { sameMembers } from '../../../model/shared.ts';
import { setChildren } from '../../../page/children.ts';
import { button } from '../../../page/dialog.ts';
import { make } from '../../../page/elements.ts';
import { drawAvatar } from '../../../people/page/avatar.ts';
import { decorateMentions } from '../../../people/page/mention-buttons.ts';
import { bindPersonCard, hidePersonCard } from '../../../people/page/person-card.ts';
import { openProfile } from '../../../people/page/profile.ts';
import { validGif } from '../../gifs.ts';
import type { Message } from '../../messages.ts';
import { sharedLinks } from '../../shared-links.ts';
import { deliver, type LocalMessage, takeBack } from '../composer/outgoing.ts';
import { decorateEmoji } from '../emoji/text.ts';
import { gifPicture } from '../gifs/picture.ts';
import { isOnline } from '../inbox.ts';
import { disposeLinkPreviews, mountLinkPreviews } from '../links/previews.ts';
import { context, members } from '../state.ts';
import { attachment, unloadVideos } from './attachments.ts';
import { formattedText } from './formatted-text.ts';
import { openThread } from './loaded.ts';
import { type ReactionRow, reactionRow } from './reaction-row.ts';

/** A message, or one that is still on its way. */
export type Shown = Message & Partial<Omit<LocalMessage, keyof Message>>;
/**
 * The list keeps one for each message id. It calls `draw` when it is handed another object for the
 * message, and `stop` when the message drops out of what it shows. `draw` reads `form`, so a form
 * that is set or removed takes effect with the next `draw`.
 */
export type MessageRow = {
  readonly element: HTMLElement;
  /** What it shows. */
  message: Shown;
  /** Stands in the place of the text while that is being changed. */
  form?: HTMLElement | undefined;
  draw(message: Shown): void;
  /** It has left the page for good. */
  stop(): void;
};

/**
 * Both are made once, as building a formatter costs far more than using it. Without a locale they
 * follow that of the browser.
 */
const clock = new Intl.DateTimeFormat(undefined, { hour: 'numeric', minute: '2-digit' });
const fullTime = new Intl.DateTimeFormat(undefined, { dateStyle: 'full', timeStyle: 'short' });

/**
 * The frame of the row is built once and kept in this closure; `draw` then fills or swaps its
 * parts. The row has been drawn once by the time it is returned.
 */
export function messageRow(first: Shown): MessageRow {
  const face = make('button', { type: 'button', title: 'View profile' });
  const author = make('b', { className: 'one-line', dir: 'auto' });
  const time = make('time', { className: 'figure' });
  const head = make('header', {}, author, time);
  const text = make('div', { className: 'bc-text', dir: 'auto' });
  const body = make('div', { className: 'bc-body' });
  const element = make('article', { className: 'bc-message' }, face, body);
  element.dataset['message'] = first.id;

  // Kept from the moment of building, since `context` changes when another conversation opens.
  // Without a conversation, neither the card nor the click is bound.
  const place = context;
  if (place) {
    for (const anchor of [face, author]) bindPersonCard(anchor, { id: first.userId, name: first.author }, place);
    face.addEventListener('click', () => {
      // When the profile closes, the focus comes back to where it was: on the picture it would bring the card.
      face.closest<HTMLElement>('.bc-list')?.focus({ preventScroll: true });
      hidePersonCard();
      openProfile(first.userId, place);
    });
  }

  // Belongs to this row alone, so a new row draws every part at least once.
  const changed = changes();
  let links: HTMLElement | undefined;
  let gif: HTMLElement | undefined;
  let files: HTMLElement[] = [];
  let reactions: ReactionRow | undefined;
  let foot: HTMLElement | undefined;

  const row: MessageRow = {
    element,
    message: first,
    draw(message) {
      row.message = message;
      const { deleted, userId } = message;
      const member = members.find(({ id }) => id === userId);
      const name = message.author || 'Teammate';
      // Runs at each draw, outside `changed`: the picture and the presence don't come from the
      // message, so comparing its fields would miss them.
      drawAvatar(face, { name: message.author, avatar: member?.avatar ?? '' }, isOnline(userId));
      if (changed('head', name, message.createdAt, message.editedAt, message.inFlight)) {
        author.textContent = name;
        face.ariaLabel = `View ${isolated(name)} profile`;
        const date = new Date(message.createdAt);
        time.textContent = clock.format(date);
        time.title = fullTime.format(date);
        // The hint is a span, while author and time are other elements. Without this, "edited"
        // would be added beside an old "Sending…".
        head.querySelector('span')?.remove();
        if (message.inFlight) head.append(make('span', { className: 'hint bc-going' }, 'Sending…'));
        else if (message.editedAt) head.append(make('span', { className: 'hint' }, 'edited'));
      }
      if (changed('text', message.text, deleted, message.text.includes('@') && members)) {
        text.classList.toggle('gone', deleted);
        text.replaceChildren(deleted ? 'Message deleted' : formattedText(message.text));
        if (!deleted) {
          decorateEmoji(text);
          decorateMentions(text, members, (id) => place && openProfile(id, place));
        }
      }
      // What plays behind a link goes on while the words around it change.
      if (changed('linked', message.text) && changed('links', ...sharedLinks(message.text))) {
        // Reached when the text has changed and its links have, too. If a word beside a link is
        // edited, the first check passes and the second doesn't, so the previews stay. Old ones
        // are disposed of before their element is replaced.
        if (links) disposeLinkPreviews(links);
        links = make('div', { className: 'bc-links' });
        mountLinkPreviews(links, message.text);
      }
      if (changed('gif', message.gif?.url)) gif = validGif(message.gif) ? gifPicture(message.gif) : undefined;
      // Compared by id, in order. One file more or less builds all attachments of the message
      // again, so the videos of the old ones are unloaded first.
      if (changed('files', ...message.files.map(({ id }) => id))) {
        for (const old of files) unloadVideos(old);
        files = message.files.map(attachment);
      }
      // Compared as text, because a changed message may bring a new array with the same reactions
      // in it.
      if (changed('reactions', JSON.stringify(message.reactions))) {
        // The row is used again while there are reactions. When the last one goes it is dropped,
        // and a later reaction builds another.
        reactions = message.reactions.length ? (reactions ?? reactionRow(message.id)) : undefined;
        reactions?.draw(message.reactions);
      }
      if (changed('foot', message.localOnly, message.failed, message.replies, message.unreadReplies, message.parentId))
        foot = footOf(row);
      element.classList.toggle('sending', !!message.localOnly && !message.failed);
      // The order here is the order in the page. A form takes the place of the text, which is
      // still kept up to date behind it; a text or a box of links without content is left out.
      setChildren(body, [
        head,
        ...(row.form ? [row.form] : text.childNodes.length ? [text] : []),
        ...(links?.childNodes.length ? [links] : []),
        ...(gif ? [gif] : []),
        ...files,
        ...(reactions ? [reactions.element] : []),
        ...(foot ? [foot] : []),
      ]);
    },
    // Works on the whole element, and so reaches the videos and previews that stand in it at that
    // moment.
    stop() {
      unloadVideos(element);
      disposeLinkPreviews(element);
    },
  };
  row.draw(first);
  return row;
}

/** Tells of each part whether it was drawn from other values the last time. */
function changes(): (part: string, ...values: readonly unknown[]) => boolean {
  // A part that isn't in here yet counts as changed, even without values: `changed('files')`
  // answers true first and false the second time. The values are stored as the answer is given, so
  // whoever gets true has to draw, or the change is lost.
  const drawn = new Map<string, readonly unknown[]>();
  return (part, ...values) => {
    const before = drawn.get(part);
    if (before && sameMembers(before, values)) return false;
    drawn.set(part, values);
    return true;
  };
}

/**
 * A local message has no foot while it is on its way, and a button to retry once it has failed.
 * Any other has a link to its thread if it has replies and is no reply itself: with 3 replies, 2
 * of them unread, "3 replies →" and "2 new".
 */
function footOf(row: MessageRow): HTMLElement | undefined {
  const { localOnly, failed, reason = '', isRefused, parentId, replies, unreadReplies } = row.message;
  if (localOnly) {
    if (!failed) return undefined;
    // The message is taken from the row at the press, so it is the one shown then and not the one
    // the foot was drawn from.
    const offer = (text: string, title: string, press: (message: Shown) => unknown): HTMLElement =>
      button(text, () => press(row.message), { className: 'small', title });
    const foot = make('div', { className: 'bc-unsent' }, offer('Not sent - Retry', reason, deliver));
    // Offered after a refusal only. When the connection broke, the service may have the message
    // already, and writing it again would send it twice.
    if (isRefused) foot.append(offer('Take back', 'Put it back into the field below', takeBack));
    return foot;
  }
  if (parentId || !replies) return undefined;
  const label = replies === 1 ? '1 reply →' : `${replies} replies →`;
  const link = button(label, () => openThread(row.message), { className: 'bc-replies' });
  if (unreadReplies) link.append(make('b', {}, `${unreadReplies} new`));
  return link;
}
