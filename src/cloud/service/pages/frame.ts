// What surrounds the content of the service's pages. Home styles them by the names of their elements, and adds its own
// controls to them; a browser gets the same style sheet from here.

import type { OutgoingHttpHeaders } from 'node:http';
import { html, type Markup } from '../../../service/html.ts';
import { Reply } from '../../../service/reply.ts';
import type { Service } from '../../../service/subject.ts';
import { initials } from '../../../text/initials.ts';
import { when } from '../../when.ts';
import { teamName } from '../accounts.ts';
import type { Role } from '../board-access.ts';
import type { Person } from '../members.ts';
import type { Account } from '../sessions.ts';

const policy = [
  "default-src 'none'",
  "script-src 'self'",
  "style-src 'self'",
  "font-src 'self' data:",
  "img-src 'self' data: blob:",
  "connect-src 'self'",
  "form-action 'self'",
  "base-uri 'none'",
  "frame-ancestors 'none'",
].join('; ');

type Page = {
  title: string;
  kind: 'home-page' | 'home-admin' | 'form-page' | 'form-page narrow';
  status?: number | undefined;
  headers?: OutgoingHttpHeaders | undefined;
};

function page({ assets }: Service, { title, kind, status = 200, headers }: Page, content: Markup): Reply {
  const { text } = html`<!doctype html>
<html lang="en">
  <head>
    <meta charset="utf-8" />
    <meta name="viewport" content="width=device-width" />
    <title>${title} · Quillfen</title>
    ${assets.mark}
    <link rel="stylesheet" href="/assets/${assets.style.name}" />
  </head>
  <body class="${kind}">
    ${assets.icons}
    ${content}
    <script src="/assets/${assets.script.name}"></script>
  </body>
</html>
`;
  return new Reply(
    status,
    {
      'Content-Type': 'text/html; charset=utf-8',
      'Content-Security-Policy': policy,
      // Forms still tell this site where they come from.
      'Referrer-Policy': 'same-origin',
      ...headers,
    },
    text,
  );
}

/** One of src/page/icons.svg. */
export const icon = (name: string, look = 'vq-icon'): Markup =>
  html`<svg class="${look}" aria-hidden="true"><use href="#icon-${name}" /></svg>`;

export const brand = html`<svg class="vq-brand-icon" aria-hidden="true"><use href="#brand" /></svg>`;

/** Home's window has no frame of its own. */
const closeHome = html`<a class="circle desktop-only" href="/desktop/quit" aria-label="Close" title="Close"
  >${icon('close')}</a
>`;

/** What can be copied, with the button for it. */
export const copyRow = (text: string, label: string): Markup =>
  html`<div class="field-row">
    <input readonly value="${text}" aria-label="${label}" />
    <button type="button" data-copies>Copy</button>
  </div>`;

/** A moment; the page's script puts it into the reader's own time zone. */
export const moment = (at: number, now: number, withTime = false): Markup =>
  html`<time datetime="${new Date(at).toISOString()}" ${withTime && html`data-time`}>${when(at, now, withTime)}</time>`;

export const avatar = (
  { id, name, hasPicture }: { id: string; name: string; hasPicture?: unknown },
  look = '',
): Markup =>
  html`<span class="avatar ${look}" aria-hidden="true"
    >${hasPicture ? html`<img src="/people/${id}/picture" alt="" />` : initials(name)}</span
  >`;

export const roleNames: Readonly<Record<Role, string>> = {
  owner: 'Owner',
  editor: 'Editor',
  assigned: 'Assigned',
  viewer: 'Viewer',
};

/** A row of a list of people, with what can be done at its end. */
export const personLine = (person: Person, reader: string, controls: Markup): Markup =>
  html`<div class="line">
    ${avatar(person, person.id === reader ? '' : 'other')}
    <span class="who"><strong dir="auto">${person.name}</strong><small>${person.email}</small></span>
    ${controls}
  </div>`;

/** A question before something is taken away. The page's script opens it, with the name of what is meant. */
export const question = (
  { id, verb, after = '' }: { id: string; verb: string; after?: string },
  text: string,
  button: string,
): Markup =>
  html`<dialog id="${id}" class="${id}" aria-labelledby="${id}-title">
    <form method="post">
      <h2 id="${id}-title">${verb} “<span dir="auto"></span>”${after}?</h2>
      <p>${text}</p>
      <input type="hidden" name="confirmed" value="yes" />
      <footer>
        <button type="button" value="cancel">Cancel</button>
        <button class="danger">${button}</button>
      </footer>
    </form>
  </dialog>`;

/** What makes a button open a question: the name that it asks about, and where a yes goes. */
export const asks = (id: string, name: string, action: string): Markup =>
  html`type="button" data-asks="${id}" data-name="${name}" data-action="${action}"`;

/** A page that holds one form. */
export const formPage = (
  service: Service,
  { wide = false, ...rest }: Omit<Page, 'kind'> & { wide?: boolean },
  content: Markup,
): Reply =>
  page(
    service,
    { ...rest, kind: wide ? 'form-page' : 'form-page narrow' },
    html`<header data-moves-window>${brand} Quillfen ${closeHome}</header>
      <main>${content}</main>`,
  );

export type Place = 'mine' | 'team' | 'deleted' | 'usage';

/** Home: the account at the top, the places at the left. */
export function homePage(
  service: Service,
  account: Account,
  { title, place }: { title: string; place: Place },
  content: Markup,
): Reply {
  const isOwner = account.role === 'owner';
  const link = (to: Place, address: string, picture: string, label: string) =>
    html`<a href="${address}" ${place === to && html`aria-current="page"`} title="${label}"
      >${icon(picture)}<span>${label}</span></a
    >`;
  const { n: hasPicture } = service.store.get<{ n: number }>(
    "SELECT avatar <> '' AS n FROM accounts WHERE id = ?",
    account.id,
  )!;
  return page(
    service,
    { title, kind: place === 'usage' ? 'home-admin' : 'home-page' },
    html`<header data-moves-window>
        <a href="/account" aria-label="Your boards">${brand}</a>
        <details class="home-account" id="home-account">
          <summary aria-label="Account of ${account.name}">${avatar({ ...account, hasPicture })}</summary>
          <div class="vq-menu-surface home-menu">
            <p class="menu-head"><strong dir="auto">${account.name}</strong><span>${account.email}</span></p>
            <hr />
            <a class="vq-menu-row" href="/profile">${icon('user')}Your profile</a>
            ${
              isOwner &&
              html`<a class="vq-menu-row" href="/people">${icon('userPlus')}Members and invitations</a>
                <a class="vq-menu-row" href="/assistant">${icon('wizard')}Assistant</a>`
            }
            <a class="vq-menu-row desktop-only" href="/desktop/report">${icon('bug')}Submit bug/feature</a>
            <hr />
            <form method="post" action="/auth/logout">
              <button class="vq-menu-row">${icon('leave')}Sign out</button>
            </form>
          </div>
        </details>
        ${closeHome}
      </header>
      <nav class="home-sidebar" id="home-sidebar" aria-label="Home">
        <h2 class="eyebrow one-line">${teamName(service.store)}</h2>
        ${link('mine', '/account', 'grid', 'My boards')} ${link('team', '/account?view=team', 'people', 'Team boards')}
        ${link('deleted', '/boards/deleted', 'trash', 'Recently deleted')}
        ${isOwner && link('usage', '/usage', 'usage', 'Usage & costs')}
        <h2 class="eyebrow desktop-only one-line">On this device</h2>
        <a class="local-link desktop-only" href="/desktop/local" title="New local board"
          >${icon('plus')}<span>New local board</span></a
        >
      </nav>
      <main>${content}</main>`,
  );
}
