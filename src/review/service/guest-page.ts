// The page behind a review link. The first file stands in its markup, so that it loads beside the script.

import { teamName } from '../../cloud/service/accounts.ts';
import { brand, icon } from '../../cloud/service/pages/frame.ts';
import { isolated } from '../../model/isolated.ts';
import { html, Markup } from '../../service/html.ts';
import { Reply } from '../../service/reply.ts';
import type { Service } from '../../service/subject.ts';
import type { GuestFile, GuestReview } from '../links/guests.ts';
import { filesOf, type ReviewFile, type ReviewRow, readFolders } from './stored-reviews.ts';
import { newsForGuests } from './threads.ts';

/**
 * Everything is refused unless a line below allows it, mostly from the page's own origin. Inline
 * scripts and style attributes added to the markup would therefore not work; the JSON block in
 * reviewPage is data that never runs, so it is unaffected. The data: source lets images be given
 * as data addresses.
 */
const policy = [
  "default-src 'none'",
  // Pages of PDFs are drawn by a worker.
  "script-src 'self' 'wasm-unsafe-eval'",
  "worker-src 'self'",
  "style-src 'self'",
  "font-src 'self'",
  "img-src 'self' data: blob:",
  "media-src 'self'",
  "connect-src 'self'",
  "form-action 'none'",
  "base-uri 'none'",
  "frame-ancestors 'none'",
].join('; ');

/**
 * The head is still open where the body is put in. Each caller has to close it and bring its own
 * body element, which is how reviewPage gets its script into the head while endedPage goes without
 * one. Both share the same headers.
 */
const page = ({ assets: { guest, mark } }: Service, status: number, title: string, body: Markup): Reply =>
  new Reply(
    status,
    {
      'Content-Type': 'text/html; charset=utf-8',
      'Content-Security-Policy': policy,
      // The address is all that a guest needs: no other site may learn it.
      'Referrer-Policy': 'same-origin',
      'X-Robots-Tag': 'noindex',
    },
    html`<!doctype html>
<html lang="en">
  <head>
    <meta charset="utf-8" />
    <meta name="viewport" content="width=device-width, interactive-widget=resizes-content" />
    <meta name="color-scheme" content="light dark" />
    <title>${title}</title>
    ${mark}
    <link rel="stylesheet" href="/assets/${guest.style.name}" />
    ${body}
</html>
`.text,
  );

/**
 * Guests are told whether a still exists, not given its data, which keeps long data addresses out
 * of the page's state. A note that is null is left out altogether, so the field is either text or
 * absent.
 */
const shown = ({ name, type, mime, folder, note, still }: ReviewFile): GuestFile => ({
  ...{ name, type, mime, folder },
  ...(note !== null && { note }),
  hasStill: !!still,
});

/**
 * Builds the whole page for an open review: the fixed parts, the title and dates as markup, and
 * the same facts again as JSON for the script. The parts defined further down, such as stage, talk
 * and day, can be used here because this runs after the module has loaded.
 */
export function reviewPage(service: Service, review: ReviewRow, link: string): Reply {
  const { store, assets } = service;
  // The order of this list matters: firstPicture pairs its first entry with the address of file 0,
  // and the state lists the files in the same order.
  const files = filesOf(store, review.id);
  const sources = files.map(({ source_id }) => source_id);
  const state: GuestReview = {
    title: review.title,
    studio: teamName(store),
    created: review.created_at,
    expires: review.expires_at,
    folders: readFolders(review),
    files: files.map(shown),
    ...newsForGuests(store, review.id, sources, 0),
  };
  return page(
    service,
    200,
    `${isolated(review.title)} · ${isolated(state.studio)}`,
    html`<script type="module" src="/assets/${assets.guest.script.name}"></script>
  </head>
  <body class="review-page" data-view="files">
    ${assets.guest.icons}
    <header>
      ${brand}
      <h1 dir="auto">${review.title}</h1>
      <span class="muted"><b>${state.studio}</b> <i>·</i> <span>shared ${day(state.created)}</span></span>
      <span class="muted until">This link is open until ${day(state.expires)}</span>
    </header>
    ${stage} ${talk}
    <nav id="files" aria-label="Files"></nav>
    <div id="first" hidden>${firstPicture(files, link)}</div>
    <script id="review" type="application/json">${new Markup(JSON.stringify(state).replaceAll('<', '\\u003c'))}</script>
  </body>`,
  );
}

/** The page's script puts it into the reader's own time zone. */
const day = (at: number): Markup =>
  html`<time datetime="${new Date(at).toISOString()}">${new Date(at).toISOString().slice(0, 10)}</time>`;

/**
 * Has to stand above stage, which calls it while the module is still loading. The icon carries no
 * text, so the label serves both as the tooltip and as the name that screen readers speak.
 */
const iconButton = (id: string, name: string, label: string): Markup =>
  html`<button id="${id}" class="icon-button" type="button" title="${label}" aria-label="${label}">${icon(name)}</button>`;

/**
 * Built once when the module loads and shared by all reviews, so nothing of a single review may go
 * in here. The name and place of the file start empty and the times at 0:00. The position has step
 * "any", so that it can take times that fall between round steps.
 */
const stage = html`<main id="stage">
      <div class="stage-head">
        <button id="leave" class="icon-button" type="button" title="Back" aria-label="Back">${icon('chevron')}</button>
        <strong id="file-name" class="one-line" dir="auto"></strong>
        <span id="file-place" class="figure"></span>
      </div>
      <div id="picture">
        <div id="medium"></div>
        <div id="pens" role="group" aria-label="Drawing" hidden>
          <span id="pen-colors"></span>
          <input id="pen-width" type="range" min="2" max="16" value="5" aria-label="Width of the line" />
          ${iconButton('pen-undo', 'undo', 'Take back the last line')}
          <button id="pen-done" type="button">Done</button>
        </div>
      </div>
      <section id="playback" aria-label="Playback">
        <div class="timeline">
          <div id="marks"></div>
          <div class="track"><i id="played"></i><b id="knob"></b></div>
          <input id="position" type="range" min="0" max="1" step="any" value="0" aria-label="Position in the video" />
        </div>
        <div class="buttons">
          ${iconButton('play', 'play', 'Play')}
          ${iconButton('back', 'left', 'Previous frame')} ${iconButton('forth', 'right', 'Next frame')}
          <span class="clock"><b id="now">0:00</b> / <span id="length">0:00</span></span>
          ${iconButton('mute', 'sound', 'Sound off')}
          <input id="volume" type="range" min="0" max="1" step="0.05" value="1" aria-label="Volume" />
          ${iconButton('fullscreen', 'fit', 'Full screen')}
        </div>
      </section>
    </main>`;

/**
 * Shared by all reviews like stage. The form's novalidate turns off the browser's own validation
 * messages, while maxlength still limits typing. The feed's tabindex of -1 lets a script focus it
 * without making it a stop for the Tab key.
 */
const talk = html`<aside id="talk" aria-label="Comments">
      <h2>Comments <span id="count" class="figure"></span></h2>
      <p id="nothing" hidden>A thought, a small fix, a fresh idea. Leave the first comment below.</p>
      <div id="feed" role="list" aria-label="Comments" tabindex="-1"></div>
      <button id="begin" type="button">Leave a comment…</button>
      <form id="write" novalidate>
        <div class="top">
          <button id="place" class="at" type="button" title="Comment at the moment that shows now">0:00</button>
          <button id="stretch" class="icon-button small" type="button" title="Comment on a stretch from here on" aria-label="Comment on a stretch from here on" aria-pressed="false">
            <svg class="vq-icon" viewBox="0 0 24 24" aria-hidden="true"><path d="M4 5.5v13M20 5.5v13M7.5 12h9M9.7 9.3 7 12l2.7 2.7M14.3 9.3 17 12l-2.7 2.7" /></svg>
          </button>
          <span id="about" class="muted one-line"></span>
          <button id="draw" type="button" aria-pressed="false">${icon('pen')}Draw</button>
        </div>
        <textarea id="text" maxlength="4000" placeholder="Leave a comment…" aria-label="Comment" dir="auto"></textarea>
        <div class="sign">
          <input id="name" maxlength="80" placeholder="Your name" aria-label="Your name" autocomplete="name" dir="auto" />
          <button id="post" class="primary">Post</button>
        </div>
        <p id="failure" class="field-error" role="alert" hidden></p>
        <p id="reads" class="hint">Everyone with this link can read what you write.</p>
      </form>
    </aside>`;

/** It loads at once, though it shows only when the page has made room for it. */
function firstPicture([first]: readonly ReviewFile[], link: string): Markup | false {
  // The 0 is the place of the file in the review, matching the first entry taken from the list. A
  // PDF, a note or an empty list yields false instead of markup.
  const address = `/review/${link}/media/0`;
  if (first?.type === 'image') return html`<img src="${address}" alt="" fetchpriority="high" />`;
  // A video without a still gets no poster attribute, rather than one whose address leads to no
  // picture.
  const poster = first?.still && html`poster="/review/${link}/stills/0"`;
  return first?.type === 'video' && html`<video src="${address}" ${poster} preload="auto" playsinline></video>`;
}

/**
 * Answers with 410, gone, as the guest guard does for a review that is no longer open. The review
 * must still be stored, since its title is shown. The head is closed at once, so no script is
 * loaded, and the page leaves out files and comments.
 */
export function endedPage(service: Service, { title }: ReviewRow): Reply {
  const studio = teamName(service.store);
  return page(
    service,
    410,
    'This review has ended',
    html`</head>
  <body class="ended">
    ${service.assets.guest.icons}
    ${brand}
    <h1>This review has ended.</h1>
    <p>“${title}” is no longer open.</p>
    <p>${studio} has your comments, and can send you a new link.</p>
  </body>`,
  );
}
