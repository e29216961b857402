// Everything that the service shows in Home and in browsers.

import { Refusal } from '../../../service/refusal.ts';
import { Reply, redirect } from '../../../service/reply.ts';
import { type Handler, on, type Service, type Subject } from '../../../service/subject.ts';
import { type Bytes, get } from '../../route.ts';
import { anyone } from '../guards.ts';
import { accessPages } from './access-page.ts';
import { boardPages } from './board-pages.ts';
import { formPage } from './frame.ts';
import { html } from './html.ts';
import { peoplePages } from './people-page.ts';
import { profilePages } from './profile-page.ts';
import { signInPages } from './sign-in.ts';
import { usagePages } from './usage-page.ts';

const assetFiles = ({ assets: { style, script } }: Service): Handler =>
  on(get('/assets/:name')<{ answer: Bytes }>(), anyone, ({ path }) => {
    const asset = [style, script].find(({ name }) => name === path.name);
    if (!asset) throw new Refusal(404, 'There is nothing at this address.');
    const headers = { 'Content-Type': asset.type, 'Cache-Control': 'public, max-age=31536000, immutable' };
    return new Reply(200, headers, asset.content);
  });

export const pages: Subject = {
  name: 'pages',
  tables: [],
  handlers: (service) => [
    assetFiles(service),
    ...[signInPages, boardPages, accessPages, profilePages, peoplePages, usagePages].flatMap((part) => part(service)),
  ],
};

/** What a visitor sees of a refusal. Whoever isn't signed in is told so, and comes back here afterwards. */
export function refusalPage(service: Service, refusal: Refusal, address: string): Reply {
  if (refusal.status === 401) return redirect(`/?${new URLSearchParams({ next: address })}`);
  return formPage(
    service,
    { title: 'Not available', status: refusal.status },
    html`<h1>${refusal.message}</h1>
      <a class="button wide" href="/account">Your boards</a>`,
  );
}
