// Home's list of boards, and creating, deleting and restoring them there.

import { type Bytes, get, post } from '../../../bridge/route.ts';
import { html, type Markup } from '../../../service/html.ts';
import { Refusal } from '../../../service/refusal.ts';
import { type Reply, redirect } from '../../../service/reply.ts';
import { readForm } from '../../../service/request.ts';
import { type Handler, on, type Service } from '../../../service/subject.ts';
import { counted } from '../../../text/counted.ts';
import { homeOrder, homeOrders, readHomeLook } from '../../home-list.ts';
import type { BoardView } from '../../routes.ts';
import { teamName } from '../accounts.ts';
import { eraseBoard } from '../board-room.ts';
import {
  type BoardEntry,
  boardsOf,
  createBoard,
  deleteBoard,
  deletedBoardsOf,
  readBoardName,
  restoreBoard,
} from '../boards.ts';
import { boardOwnerOnPage, decider, reader, viewerOnPage, visitor } from '../guards.ts';
import type { Account } from '../sessions.ts';
import { asks, formPage, homePage, icon, moment, question, roleNames } from './frame.ts';

/** The pages' script asks first, and only then says yes. */
export async function requireYes(request: Parameters<typeof readForm>[0]): Promise<void> {
  // Callers must await this before they change anything, because the refusal is all that stops
  // them. The value comes from the hidden field that question() puts into its dialog, so a bare
  // post without it ends in a 400.
  const { confirmed } = await readForm(request);
  if (confirmed !== 'yes') throw new Refusal(400, 'The board stays, because nobody has confirmed this.');
}

/**
 * The space before "for good" matters: question() puts that text straight after the closing
 * quotation mark. For a board called Lamps the heading becomes: Delete “Lamps” for good?
 */
export const eraseDialog = question(
  { id: 'erase-board', verb: 'Delete', after: ' for good' },
  'Its pictures, films and messages leave the disk. Nobody can bring them back.',
  'Delete for good',
);

/**
 * Splitting gives at least one part even for an empty name, so the assertion holds. "Ada van Dorn"
 * becomes "Ada".
 */
const firstName = (name: string): string => name.split(' ')[0]!;

/**
 * The functions inside share the store and the clock of one service. Who may call a route is
 * decided by the guard in the middle of each on(), and the handler relies on what that guard hands
 * over, such as an account or a board.
 */
export function boardPages(service: Service): Handler[] {
  const { store, now } = service;

  function tile(board: BoardEntry, account: Account): Markup {
    const { id, name, visibility, role, edited_at, edited_by, editor } = board;
    const isPrivate = visibility === 'private';
    // The role is left out only for one's own private board. That one reads "Private", someone
    // else's reads "Private · Editor", and a team board of one's own reads "Team · Owner".
    const access = isPrivate && role === 'owner' ? 'Private' : `${isPrivate ? 'Private' : 'Team'} · ${roleNames[role]}`;
    // The data attributes carry the raw values beside the readable text: the times as stored, and
    // "mine" or "others", the same two words that the owner filter in the toolbar has as its
    // values. The actions hold no menu yet. It comes from the template below, where BOARD stands
    // in the addresses for this tile's id and the name to ask about is still empty.
    return html`<article
      class="board-tile"
      data-board="${id}"
      data-name="${name}"
      data-edited="${edited_at}"
      data-visited="${board.visited_at}"
      data-owned="${role === 'owner' ? 'mine' : 'others'}"
    >
      <a class="board-tile-open" href="/boards/${id}">
        ${icon(isPrivate ? 'lock' : 'people', 'vq-icon home-card-icon')}
        <span class="board-card-title one-line" dir="auto">${name}</span>
        <span class="board-meta one-line">${access}</span>
        <span class="board-edited one-line"
          >Edited ${moment(edited_at, now(), true)} ${edited_by !== account.id && html`by ${firstName(editor)}`}</span
        >
      </a>
      <details class="board-actions">
        <summary class="circle" aria-label="Actions for ${name}">${icon('more')}</summary>
      </details>
    </article>`;
  }

  /** Each tile takes a copy when its menu is opened: hundreds of them would hold up the page. */
  const menu = html`<template id="board-menu">
      <div class="vq-menu-surface home-menu">
        <a class="vq-menu-row" href="/boards/BOARD">${icon('external')}Open in Quillfen</a>
        <a class="vq-menu-row for-owner" href="/boards/BOARD/access">${icon('people')}Members and access</a>
        <hr class="for-owner" />
        <button class="vq-menu-row danger for-owner" ${asks('home-delete-board-dialog', '', '/boards/BOARD/delete')}>
          ${icon('trash')}Delete board…
        </button>
      </div>
    </template>`;

  // The id must stay the one that the menu's delete button names in asks(), or that button has no
  // dialog to open. One dialog serves all tiles, since the button brings the name and the address
  // along.
  const deleteDialog = question(
    { id: 'home-delete-board-dialog', verb: 'Delete' },
    'It moves to Recently deleted. Until you restore it, nobody can open it.',
    'Delete board',
  );

  // The toolbar shows the state that the reply was made with: the search text, the order and the
  // layout. The owner filter is not part of that and starts at "Any owner". String() is needed for
  // aria-pressed, which wants the word "false" for the layout not in use, whereas a bare false is
  // used in these templates to leave something out.
  const toolbar = (q: string, look: ReturnType<typeof readHomeLook>): Markup =>
    html`<div class="home-toolbar" id="home-toolbar" role="search">
      <div class="home-search" id="home-search">
        ${icon('search')}
        <input type="search" value="${q}" placeholder="Search boards" aria-label="Search boards" />
      </div>
      <select id="home-owner" aria-label="Owner">
        <option value="">Any owner</option>
        <option value="mine">Owned by me</option>
        <option value="others">Owned by others</option>
      </select>
      <select id="home-order" aria-label="Order">
        ${Object.entries(homeOrders).map(
          ([value, label]) =>
            html`<option value="${value}" ${value === look.order && html`selected`}>${label}</option>`,
        )}
      </select>
      <div class="home-layout-switch" id="home-layout-switch" role="group" aria-label="Layout">
        <button class="icon-button" type="button" value="tiles" aria-pressed="${String(!look.isList)}" title="Tiles"
          aria-label="Tiles">${icon('grid')}</button>
        <button class="icon-button" type="button" value="list" aria-pressed="${String(look.isList)}" title="List"
          aria-label="List">${icon('rows')}</button>
      </div>
    </div>`;

  // The view goes to boardsOf() as it came, but the page knows two faces only: "team", and "My
  // boards" for all else, including "invited" and no view at all.
  function boardList(account: Account, view: BoardView | undefined, q: string, cookies: string | undefined): Reply {
    const look = readHomeLook(cookies);
    const byOrder = homeOrder(look.order);
    // The comparison gets the two times under names without "_at", so each board is copied with
    // both added. The copies serve the comparison alone; the sorted list keeps the entries
    // themselves.
    const order = (board: BoardEntry) => ({ ...board, edited: board.edited_at, visited: board.visited_at });
    const boards = boardsOf(store, account.id, view, q).sort((a, b) => byOrder(order(a), order(b)));
    const isTeam = view === 'team';
    const title = isTeam ? 'Team boards' : 'My boards';
    const team = teamName(store);
    // An empty list means two things. With a search text the toolbar stays, so that the search can
    // be changed, and the line "No board has such a name." loses its hidden attribute. Without one
    // there is nothing to search, and the invitation to start takes the place of both toolbar and
    // list.
    const content =
      boards.length || q
        ? html`${toolbar(q, look)}
            <div class="home-board-content" id="home-board-content">
              <div class="home-contents">
                ${
                  !isTeam &&
                  html`<div class="home-section">
                    <h2>${team}</h2>
                    <span class="hint" id="home-count"
                      >${counted(boards.length, 'board')}</span
                    >
                  </div>`
                }
                <div class="ungrouped-boards board-cards ${look.isList && 'list'}">
                  ${boards.map((board) => tile(board, account))}
                </div>
                <p class="home-nothing" role="status" ${boards.length > 0 && html`hidden`}>No board has such a name.</p>
              </div>
            </div>`
        : html`<div class="home-board-content" id="home-board-content">
            <section class="home-empty">
              <h2>${isTeam ? 'Nothing is shared yet.' : 'Start the first board.'}</h2>
              <p>${isTeam ? 'Boards that are open to the team show here.' : 'It is yours alone until you share it.'}</p>
              ${!isTeam && !account.isTest && html`<a class="button primary" href="/boards/new">New board</a>`}
            </section>
          </div>`;
    // The button for a new board stands beside the title only when there are boards, because the
    // empty "My boards" has its own further down. Test users get neither. The menu template and
    // the delete dialog are added once, after the content, for all tiles together.
    return homePage(
      service,
      account,
      { title, place: isTeam ? 'team' : 'mine' },
      html`<div class="home-title">
          <h1>${title}</h1>
          ${
            boards.length > 0 &&
            !account.isTest &&
            html`<a class="button primary" href="/boards/new">${icon('plus')}New board</a>`
          }
        </div>
        ${content}
        <p class="home-note" role="status">
          Team boards are open to everyone at ${team}.${boards.length > 0 && ' Private boards are open to their members alone.'}
        </p>
        ${menu} ${deleteDialog}`,
    );
  }

  // Serves three cases: nobody signed in, a test user, and somebody who may create a board. The
  // first two get an explanation without a form. The account may be missing because the route that
  // shows the form lets visitors in.
  function newBoardPage(account: Account | undefined, name = '', refusal?: Refusal): Reply {
    if (!account || account.isTest)
      return formPage(
        service,
        { title: 'Create board' },
        html`<h1>Create board</h1>
          <p>${account ? 'Test users can’t create boards.' : 'Please sign in again to create a board.'}</p>`,
      );
    // After a refusal the form comes back with the name as it was typed, the reason under it and
    // the status of the refusal. On a first visit the status is undefined, which page() turns into
    // 200.
    return formPage(
      service,
      { title: 'Create board', status: refusal?.status },
      html`<h1>Create board</h1>
        <form method="post" action="/boards/new">
          <label
            ><span>Board name</span
            ><input name="name" value="${name}" placeholder="Name your board" maxlength="150" required autofocus
              data-wrong="Name your board."
          /></label>
          ${refusal ? html`<p class="field-error" role="alert">${refusal.message}</p>` : html`<p class="hint">Private until you share it.</p>`}
          <footer><button class="primary">Create board</button></footer>
        </form>`,
    );
  }

  // /boards/new and /boards/deleted stand ahead of /boards/:board, which has the same shape.
  return [
    on(get('/account')<{ query: { view?: BoardView; q?: string }; answer: Bytes }>(), reader, (request) => {
      const { account, query, message } = request;
      // The type promises a BoardView, but the text comes from the address bar. Anything else,
      // such as "?view=old", counts as no view and shows "My boards" instead of an error.
      const view = query.view === 'team' || query.view === 'invited' || query.view === 'mine' ? query.view : undefined;
      return boardList(account, view, query.q ?? '', message.headers.cookie);
    }),

    on(get('/boards/new')<{ answer: Bytes }>(), visitor, ({ account }) => newBoardPage(account)),

    on(post('/boards/new')<{ answer: Bytes }>(), reader, async (request) => {
      // A form without the field counts as an empty name, so readBoardName() judges both in the
      // same way.
      const { name = '' } = await readForm(request);
      try {
        if (request.account.isTest) return newBoardPage(request.account);
        // The name is read before createBoard() runs, so a refused name leaves no board behind.
        // New boards start as private, as the hint under the field says.
        return redirect(`/boards/${createBoard(service, request.account.id, readBoardName(name), 'private')}`);
      } catch (error) {
        // Only a refusal has a message meant for the form. Any other error goes on to the caller,
        // or it would look like a mistake in the name.
        if (!(error instanceof Refusal)) throw error;
        return newBoardPage(request.account, name, error);
      }
    }),

    on(get('/boards/deleted')<{ answer: Bytes }>(), reader, ({ account }) => {
      const boards = deletedBoardsOf(store, account.id);
      // Both buttons sit in the form that restores. The one for erasing doesn't submit it, because
      // asks() gives it type="button"; it opens the dialog, which posts to the erase address. The
      // plain button is the one that sends the form.
      const row = ({ id, name, deleted_at, deleter }: (typeof boards)[number]) =>
        html`<article class="board-tile">
          <div class="board-tile-open">
            ${icon('trash', 'vq-icon home-card-icon')}
            <span class="board-card-title one-line" dir="auto">${name}</span>
            <span class="board-meta one-line">Deleted ${moment(deleted_at, now())} by ${firstName(deleter)}</span>
            <form method="post" action="/boards/${id}/restore">
              <button class="bare" ${asks('erase-board', name, `/boards/${id}/erase`)}>Delete for good…</button>
              <button>Restore</button>
            </form>
          </div>
        </article>`;
      // The one dialog at the end serves every row. It must be on this page, since the rows'
      // buttons refer to it by its id.
      return homePage(
        service,
        account,
        { title: 'Recently deleted', place: 'deleted' },
        html`<div class="home-title"><h1>Recently deleted</h1></div>
          <div class="home-board-content" id="home-board-content">
            ${
              boards.length
                ? html`<div class="ungrouped-boards board-cards list">${boards.map(row)}</div>`
                : html`<section class="home-empty"><h2>Nothing here.</h2><p>Deleted boards wait here until you restore them.</p></section>`
            }
          </div>
          <p class="home-note">A restored board comes back whole, with its members and comments.</p>
          ${eraseDialog}`,
      );
    }),

    on(get('/boards/:board')<{ answer: Bytes }>(), viewerOnPage, ({ board }) =>
      formPage(
        service,
        { title: board.name },
        html`<h1>${board.name}</h1>
          <p>This board opens in Quillfen: start it and choose the board under Your boards.</p>
          <a class="button wide" href="quillfen://signin-complete">Open in Quillfen</a>`,
      ),
    ),

    on(post('/boards/:board/delete')<{ answer: Bytes }>(), boardOwnerOnPage, async (request) => {
      // Nothing is deleted until the yes has been read. The answer then leads to the list of
      // deleted boards, where this one can be restored.
      await requireYes(request);
      deleteBoard(service, request.board.id, request.account.id);
      return redirect('/boards/deleted');
    }),

    on(post('/boards/:board/erase')<{ answer: Bytes }>(), decider, async (request) => {
      await requireYes(request);
      // The redirect waits for the erasing, so a failure there reaches the visitor instead of a
      // list that looks settled.
      await eraseBoard(service, request.path.board, request.account.id);
      return redirect('/boards/deleted');
    }),

    on(post('/boards/:board/restore')<{ answer: Bytes }>(), reader, ({ account, path }) => {
      // A falsy result covers a board that doesn't exist, one that isn't deleted and one that this
      // account may not restore. All get the same 404, as Ilse does when she tries to restore
      // Mara's board.
      if (!restoreBoard(service, path.board, account.id))
        throw new Refusal(404, 'This board is not among your deleted ones.');
      return redirect('/boards/deleted');
    }),
  ];
}
