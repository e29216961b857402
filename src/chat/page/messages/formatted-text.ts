// A message's text as elements. A link never leads the page anywhere: it opens in the system's browser, or, when it names
// an object of a team board, on the board.

import { isOnlyHere } from '../../../cloud/team-link.ts';
import { make } from '../../../page/elements.ts';
import { call } from '../../../page/results.ts';
import { formatted, type Piece } from '../../text-format.ts';
import { place, runInChat } from '../state.ts';

const tags = { bold: 'strong', italic: 'em', strike: 's', underline: 'u' } as const;

export function formattedText(text: unknown): DocumentFragment {
  const fragment = document.createDocumentFragment();
  fragment.append(...formatted(text).map(drawn));
  return fragment;
}

function drawn(piece: Piece): Node {
  if (piece.type === 'text') return document.createTextNode(piece.text);
  if (piece.type === 'break') return make('br');
  if (piece.type === 'link') return link(piece.address);
  if ('content' in piece) return make(tags[piece.type], {}, ...piece.content.map(drawn));
  const code = make('code', {}, piece.text);
  return piece.type === 'block' ? make('pre', {}, code) : code;
}

function link(address: string): HTMLElement {
  const element = make('a', { href: address, rel: 'noreferrer', draggable: false }, address);
  // A middle click would open a window of its own.
  for (const type of ['click', 'auxclick'])
    element.addEventListener(type, (event) => {
      event.preventDefault();
      if ((event as MouseEvent).button !== 2) void open(address);
    });
  return element;
}

const open = runInChat(async (address: string) => {
  const object = place === 'board' && (await boardObject(address));
  if (object) dispatchEvent(new CustomEvent('chat-board-object', { detail: object }));
  else await call(board.openLink(address));
});

/** What a link names on a team board of our own service: such links come from "Copy object link". */
async function boardObject(address: string): Promise<{ boardId: string; id: string; kind: string } | undefined> {
  const { origin, pathname, searchParams } = new URL(address);
  const id = searchParams.get('object');
  const [, folder, boardId] = pathname.split('/');
  if (!id || !boardId || folder !== 'boards') return undefined;
  const own = await board.boardLink();
  // Some were copied before the team had an address.
  if (!own.ok || (new URL(own.value).origin !== origin && !isOnlyHere(origin))) return undefined;
  return { boardId, id, kind: searchParams.get('kind') ?? 'item' };
}
