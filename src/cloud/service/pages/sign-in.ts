// Signing in, signing up, and confirming that the application which asks is one's own.

import { type Bytes, get, post } from '../../../bridge/route.ts';
import { html } from '../../../service/html.ts';
import { Refusal } from '../../../service/refusal.ts';
import { type Reply, redirect } from '../../../service/reply.ts';
import { readForm } from '../../../service/request.ts';
import { type Handler, on, type Service } from '../../../service/subject.ts';
import { accountRoutes } from '../../routes.ts';
import { teamName } from '../accounts.ts';
import { anyone, cookieToken, isSure, reader, sessionCookie, visitor } from '../guards.ts';
import { hasOwner, invitationOf, signUp } from '../invitations.ts';
import { findPairing, settlePairing } from '../pairing.ts';
import { Attempts } from '../passwords.ts';
import { closeSession } from '../sessions.ts';
import { accountOn, confirmPage, endedPage, settledPage } from './confirm-code.ts';
import { brand, formPage } from './frame.ts';
import { cookie, senderFor, signedIn, signIn } from './password-sign-in.ts';
import { type Fields, hasAccount, ownerName, signInPage, type Wish } from './sign-in-form.ts';

/** In bytes. */
const longestForm = 16 * 1024;

/**
 * The GET of the sign-in page only decides what to show; the POST at the same address opens
 * sessions and settles pairings. An application's sign-in ends with a second POST, which carries
 * the ticket of the confirm page.
 */
export function signInPages(service: Service): Handler[] {
  // Shared by all requests. Made inside the POST handler, it would start empty each time, and the
  // wait that begins with the fifth noted attempt would never come.
  const attempts = new Attempts();

  return [
    on(get('/')<{ query: { next?: string }; answer: Bytes }>(), visitor, ({ account, query }) => {
      // Home signs the user out when it arrives here.
      if (account) return redirect('/account');
      if (!hasOwner(service)) return redirect('/auth/signin');
      // The whole query goes on to the link, so `/?next=/usage` still leads to the usage page
      // after signing in.
      return formPage(
        service,
        { title: 'Signed out' },
        html`<h1>You are signed out.</h1>
          <p>Your local boards stay on this computer.</p>
          <a class="button primary wide" href="/auth/signin?${new URLSearchParams(query).toString()}">Sign in</a>`,
      );
    }),

    on(get('/auth/signin')<{ query: Wish; answer: Bytes }>(), visitor, (request) => {
      const { account, query } = request;
      // Comes first, so that the branches below can take a given `desktop` for a pairing that
      // still runs. One older than 30 minutes ends here.
      if (query.desktop && !findPairing(service, query.desktop)) return endedPage(service);
      // A link is often clicked once more, to get back to where it led.
      if (account && query.invited && !query.desktop && !invitationOf(service, query.invited))
        return redirect('/welcome');
      if (!account || query.another || query.invited) return signInPage(service, query);
      // A token is more than such a cookie is good for.
      if (query.desktop && !isSure(request, service)) return signInPage(service, query, { email: account.email });
      return query.desktop ? confirmPage(service, query.desktop, account.id) : redirect(nextPage(service, query));
    }),

    on(post('/auth/signin')<{ answer: Bytes }>(), visitor, async (request) => {
      // Stands before the try: if reading fails, there are no fields yet with which the form could
      // be shown again.
      const fields: Fields = await readForm(request, longestForm);
      const { desktop, ticket: shown, answer } = fields;
      // Two forms arrive here. One with a ticket answers the confirm page, and its account comes
      // from the ticket. Whatever isn't `yes` refuses the pairing.
      if (desktop && shown) {
        const account = accountOn(service, shown, desktop);
        if (!account || !findPairing(service, desktop)) return endedPage(service);
        settlePairing(service, desktop, answer === 'yes' ? account : null);
        return settledPage(service, answer === 'yes');
      }
      try {
        // Has to be worked out before `signUp`, which can change both answers. It stays false for
        // the first owner and for somebody who already has an account.
        const isJoining = !!fields.create && hasOwner(service) && !hasAccount(service, fields);
        const account = fields.create
          ? await signUp(service, fields, senderFor(service, request))
          : await signIn(service, attempts, request, fields);
        const headers = signedIn(service, account, request.message);
        // A right password alone doesn't settle the pairing: the code must still be confirmed.
        // This page needs the headers as much as the redirect does.
        if (desktop) return confirmPage(service, desktop, account, headers);
        // A newcomer without `next` gets to `/welcome`, one with `next=/usage` to `/usage`, and
        // the first owner without `next` to `/account`.
        return redirect(isJoining && !fields.next ? '/welcome' : nextPage(service, fields), headers);
      } catch (error) {
        if (!(error instanceof Refusal)) throw error;
        // The fields serve twice: as the wish, so that `next` and `desktop` outlast a failed try,
        // and as what the form is filled with.
        return signInPage(service, fields, fields, error);
      }
    }),

    on(get('/welcome')<{ answer: Bytes }>(), reader, () => welcomePage(service)),

    on(accountRoutes.invitation, anyone, ({ query }) => ({ isOpen: !!invitationOf(service, query.code) })),

    on(post('/auth/logout')<{ answer: Bytes }>(), visitor, (request) => {
      const token = cookieToken(request);
      // Deletes the session's row, so the token ends here even if a copy of the cookie stays
      // somewhere.
      if (token) closeSession(service, token);
      return redirect('/', { 'Set-Cookie': cookie(sessionCookie, '', 0) });
    }),
  ];
}

/** Only to this site, whatever an address says. */
function nextPage({ origin: ours }: Service, { next = '/account' }: Wish): string {
  // Resolved against our origin, `usage?x=1#top` becomes `/usage?x=1`, without its fragment.
  // Origins are compared because an address with two leading slashes looks like a path and yet
  // names a host.
  const { origin, pathname, search } = new URL(URL.canParse(next, ours) ? next : '/account', ours);
  // Two slashes at the beginning would name another host.
  return origin === ours ? pathname.replace(/^\/+/, '/') + search : '/account';
}

/** For whoever has signed up in a browser alone: the boards are elsewhere. */
function welcomePage(service: Service): Reply {
  return formPage(
    service,
    { title: 'Welcome' },
    html`<h1>Welcome to ${teamName(service.store)}.</h1>
      <p class="after-joining">The boards open in Quillfen. Copy this address, start Quillfen, click ${brand} at its top left, and paste it there.</p>
      <div class="address">
        <input readonly value="${service.origin}" aria-label="Address of your team" />
        <button class="primary wide" data-copies>Copy it</button>
      </div>
      <p class="after">No Quillfen on this computer yet? Ask ${ownerName(service)} for it.</p>`,
  );
}
