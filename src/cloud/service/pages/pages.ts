// Everything that the service shows in Home and in browsers.

import { join } from 'node:path';
import { type Bytes, get } from '../../../bridge/route.ts';
import { html } from '../../../service/html.ts';
import { Refusal } from '../../../service/refusal.ts';
import { file, Reply, redirect } from '../../../service/reply.ts';
import { type Handler, on, type Service, type Subject } from '../../../service/subject.ts';
import { anyone } from '../guards.ts';
import { accessPages } from './access-page.ts';
import { boardPages } from './board-pages.ts';
import { formPage } from './frame.ts';
import { peoplePages } from './people-page.ts';
import { profilePages } from './profile-page.ts';
import { signInPages } from './sign-in.ts';
import { usagePages } from './usage-page.ts';

/**
 * Makes the refusal but doesn't throw it; the callers do.
 */
const nothing = (): Refusal => new Refusal(404, 'There is nothing at this address.');

const assetFiles = ({ assets: { style, script, guest, renderer } }: Service): Handler[] => {
  // Requests are answered from this map, so a name in the address is only looked up and never
  // becomes a path on the disk.
  const assets = new Map(
    [style, script, guest.style, guest.script, ...guest.fonts].map((asset) => [asset.name, asset]),
  );
  return [
    on(get('/assets/:name')<{ answer: Bytes }>(), anyone, ({ path }) => {
      const asset = assets.get(path.name);
      if (!asset) throw nothing();
      // A browser may keep these for a year without asking again. For style sheets and scripts
      // that works because new content comes under a new name.
      const headers = { 'Content-Type': asset.type, 'Cache-Control': 'public, max-age=31536000, immutable' };
      return new Reply(200, headers, asset.content);
    }),
    on(get('/assets/renderer/:folder/:name')<{ answer: Bytes }>(), anyone, ({ path: { folder, name } }) => {
      // Here the address does become a path. Each part has to start with a letter, a digit or an
      // underscore and can't contain a slash, so "viewer.mjs" passes while ".." and ".hidden" end
      // in a 404.
      if (![folder, name].every((part) => /^\w[\w.-]*$/.test(part))) throw nothing();
      const type = /\.m?js$/.test(name) ? 'text/javascript' : 'application/octet-stream';
      // These files keep the names they have in their folder, so browsers may hold them for a day
      // only.
      return file(join(renderer, folder, name), type, undefined, { 'Cache-Control': 'public, max-age=86400' });
    }),
  ];
};

export const pages: Subject = {
  name: 'pages',
  tables: [],
  // Each part is a function that takes the service and returns its handlers, so a new group of
  // pages has to be added to this list to be reachable.
  handlers: (service) => [
    ...assetFiles(service),
    ...[signInPages, boardPages, accessPages, profilePages, peoplePages, usagePages].flatMap((part) => part(service)),
  ],
};

/** What a visitor sees of a refusal. Whoever isn't signed in is told so, and comes back here afterwards. */
export function refusalPage(service: Service, refusal: Refusal, address: string): Reply {
  // The encoding keeps an address with its own query in one piece: "/account?view=team" becomes
  // "next=%2Faccount%3Fview%3Dteam".
  if (refusal.status === 401) return redirect(`/?${new URLSearchParams({ next: address })}`);
  return formPage(
    service,
    { title: 'Not available', status: refusal.status },
    html`<h1>${refusal.message}</h1>
      ${
        refusal.status === 421
          ? html`<p>
              Ask whoever sent you the link for a new one. The service has to be started with the address that others use.
            </p>`
          : html`<a class="button wide" href="/account">Your boards</a>`
      }`,
  );
}
