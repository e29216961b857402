// What the workspace uses, for its owner.

import { type Bytes, get, post } from '../../../bridge/route.ts';
import { isolated } from '../../../model/isolated.ts';
import { copiedAt } from '../../../service/copies.ts';
import { html } from '../../../service/html.ts';
import { redirect } from '../../../service/reply.ts';
import type { Store } from '../../../service/store.ts';
import { type Handler, on, type Service } from '../../../service/subject.ts';
import { counted } from '../../../text/counted.ts';
import { type BoardRoom, eraseBoard, roomOfBoards } from '../board-room.ts';
import { workspaceOwnerOnPage } from '../guards.ts';
import { underWay } from '../uploads.ts';
import { alerts } from '../usage.ts';
import { eraseDialog, requireYes } from './board-pages.ts';
import { asks, homePage, icon, moment } from './frame.ts';

/** Also those who have left: what they have written stays. */
const everybody = (store: Store): { id: string; name: string; left_at: number | null }[] =>
  store.all('SELECT id, name, left_at FROM accounts WHERE is_test = 0');

/** The largest boards, each with a row of its own. */
const shownBoards = 12;

/**
 * Units are decimal. Kilobytes round up, so that a single byte shows as 1 KB and not as nothing;
 * 1,500,000 bytes give 2 MB, and 2,340,000,000 give 2.3 GB.
 */
const room = (bytes: number): string =>
  bytes < 1e6
    ? `${Math.ceil(bytes / 1e3)} KB`
    : bytes < 1e9
      ? `${Math.round(bytes / 1e6)} MB`
      : `${(bytes / 1e9).toFixed(1)} GB`;

/**
 * The page works out its figures at each request and keeps none. Erasing therefore only has to
 * redirect back to it to show the new ones.
 */
export function usagePages(service: Service): Handler[] {
  return [
    on(get('/usage')<{ answer: Bytes }>(), workspaceOwnerOnPage, async ({ account }) => {
      const { files, store, now } = service;
      // `free` and `size` come from one reading of the disk, so the meter, its percentage and the
      // row of free room agree with each other. With 125 of 500 GB free, the meter stands at 375
      // GB and says 75 %.
      const [{ free, size }, open, used] = [files.disk, await alerts(service), await files.size()];
      const copied = await copiedAt(service);
      // An unfinished upload counts with its whole announced size, however few parts have arrived,
      // just as `demandShare` counts it. Somebody who holds 3 MB and has just begun to send 500 MB
      // is listed with 503 MB. Those who hold nothing are left out.
      const holders = everybody(store)
        .map(({ id, name, left_at }) => ({
          name: left_at ? `${isolated(name)} · Removed` : name,
          bytes: service.held(id) + underWay(store, id),
        }))
        .filter(({ bytes }) => bytes > 0)
        .sort((a, b) => b.bytes - a.bytes);
      const boards = await roomOfBoards(service, account.id);
      // Nothing is sorted here: the cut relies on `roomOfBoards` giving the largest first. Of 15
      // boards, 12 get rows of their own and the other 3 are added up in one; with 12 or fewer,
      // that last row is missing.
      const [large, others] = [boards.slice(0, shownBoards), boards.slice(shownBoards)];
      // A board without a name to show gets the same substitute in its row and in the question
      // before erasing. Only a board with `deleted_at` has the button, so one still in use can't
      // be erased from this list.
      const boardRow = ({ id, name, owner, deleted_at, bytes }: BoardRoom) => html`<dt>
          ${name ?? 'A private board'} <small>· ${owner}${deleted_at && ' · Recently deleted'}</small>
          ${
            deleted_at &&
            html`<button class="bare" ${asks('erase-board', name ?? 'A private board', `/usage/${id}/erase`)}>
              Delete for good…
            </button>`
          }
        </dt>
        <dd>${room(bytes)}</dd>`;
      // For rows that are just a label and a size: the totals, the smaller boards together, and
      // the members. Boards need `boardRow` for their owner and button.
      const row = (label: string, bytes: number) => html`<dt>${label}</dt><dd>${room(bytes)}</dd>`;
      // The sections for boards and members disappear when their lists are empty, while disk and
      // assistant always show. Each open alert gets a panel of its own above them, with the same
      // figure for free room.
      return homePage(
        service,
        account,
        { title: 'Usage & costs', place: 'usage' },
        html`<h1>Usage &amp; costs</h1>
          ${open.map(
            ({ message, began_at }) =>
              html`<section class="panel only-here">
                ${icon('alert')}
                <div>
                  <strong>${message}</strong>
                  <p>
                    ${room(free)} are free. Boards can’t be saved without room. Since
                    ${moment(began_at, service.now(), true)}.
                  </p>
                </div>
              </section>`,
          )}
          <section class="panel">
            <h2>Disk</h2>
            <meter max="${size}" value="${size - free}" aria-label="Used of the disk">
              ${Math.round((1 - free / size) * 100)} %
            </meter>
            <dl>
              ${row('Boards and media', used)} ${row('Free', free)}
              <dt>Last copy of the database</dt>
              <dd>${copied ? moment(copied, now(), true) : 'None yet'}</dd>
            </dl>
          </section>
          ${
            boards.length > 0 &&
            html`<section class="panel">
              <h2>Boards</h2>
              <p>
                A board that its owner deletes keeps its room until it is deleted for good. The boards of members whom
                you remove become yours.
              </p>
              <dl>
                ${large.map(boardRow)}
                ${
                  others.length > 0 &&
                  row(
                    counted(others.length, 'smaller board'),
                    others.reduce((sum, { bytes }) => sum + bytes, 0),
                  )
                }
              </dl>
              ${eraseDialog}
            </section>`
          }
          ${
            holders.length > 0 &&
            html`<section class="panel">
              <h2>Messages and files of members</h2>
              <p>What they have written and sent, published for review, or not finished sending.</p>
              <dl>${holders.map(({ name, bytes }) => row(name, bytes))}</dl>
            </section>`
          }
          <section class="panel">
            <h2>Assistant</h2>
            <p>What it costs stands <a href="/assistant">beside its model</a>.</p>
          </section>`,
      );
    }),

    on(post('/usage/:board/erase')<{ answer: Bytes }>(), workspaceOwnerOnPage, async (request) => {
      // Must be awaited before anything is erased: when it throws, the handler stops here and the
      // board stays.
      await requireYes(request);
      // Awaited as well, so that the page which the redirect loads is counted after the erasing
      // and not during it.
      await eraseBoard(service, request.path.board);
      return redirect('/usage');
    }),
  ];
}
