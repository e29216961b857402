// Confirming in the browser that the application which asks is one's own: both show the same code.

import { createHmac } from 'node:crypto';
import { isSecret } from '../../../service/cipher.ts';
import { html } from '../../../service/html.ts';
import type { Reply } from '../../../service/reply.ts';
import type { Service } from '../../../service/subject.ts';
import { findPairing } from '../pairing.ts';
import { formPage } from './frame.ts';

/**
 * Proves to the next request that this browser has just shown who it is: not every browser keeps our cookie. A new
 * password ends it.
 */
function ticket({ store, key }: Service, pairing: string, account: string): string {
  // Object() turns a missing row into an empty object, so an unknown account doesn't throw here.
  const { password } = Object(store.get('SELECT password FROM accounts WHERE id = ?', account)) as {
    password?: string;
  };
  // Nothing is stored: the ticket is computed again whenever it is checked. As the pairing and the
  // account are both in the signed text, a ticket for one pairing doesn't fit another.
  const proof = createHmac('sha256', key).update(`ticket ${pairing} ${account} ${password}`);
  return `${account}.${proof.digest('base64url')}`;
}

/** Whose ticket it is, if it is a good one. */
export function accountOn(service: Service, shown: string, pairing: string): string | undefined {
  // The part before the first dot is only a claim. It says which account to compute the ticket
  // for, and counts once the whole text has matched.
  const [account = ''] = shown.split('.');
  // Mind the order: ticket() takes the pairing before the account, and the compiler can't notice a
  // swap of two strings.
  return isSecret(shown, ticket(service, pairing, account)) ? account : undefined;
}

export function confirmPage(service: Service, pairing: string, account: string, headers = {}): Reply {
  // An unknown pairing and one without a code end alike, on the page that says to start again.
  const { code } = findPairing(service, pairing) ?? {};
  if (!code) return endedPage(service);
  // The account must exist, because the assertion leaves no room for a missing row. Callers pass
  // an id that they have already established.
  const { name } = service.store.get<{ name: string }>('SELECT name FROM accounts WHERE id = ?', account)!;
  return formPage(
    service,
    { title: 'Confirm the code', headers },
    html`<h1>Is this the code in Quillfen?</h1>
      <p>Confirm only if both are the same.</p>
      <form method="post" action="/auth/signin">
        <input type="hidden" name="desktop" value="${pairing}" />
        <input type="hidden" name="ticket" value="${ticket(service, pairing, account)}" />
        <p class="code">${code}</p>
        <div class="two">
          <button class="primary" name="answer" value="yes" autofocus>Yes, sign me in</button>
          <button name="answer" value="no">No</button>
        </div>
      </form>
      <p class="after">
        Signed in here as ${name}. <a href="/auth/signin?desktop=${pairing}&amp;another=1">Use another account</a>
      </p>`,
  );
}

/**
 * The status 410 says that the address did mean something and no longer does.
 */
export const endedPage = (service: Service): Reply =>
  formPage(
    service,
    { title: 'Sign in', status: 410 },
    html`<h1>This sign-in has ended.</h1>
      <p>Start it again in Quillfen.</p>`,
  );

/**
 * Yes and no are both proper answers, so either page goes out with status 200.
 */
export function settledPage(service: Service, isConfirmed: boolean): Reply {
  const content = isConfirmed
    ? html`<h1>You are signed in.</h1>
        <p>Quillfen goes on by itself. You can close this page.</p>
        <a class="button wide" href="quillfen://signin-complete">Open Quillfen</a>`
    : html`<h1>Nobody was signed in.</h1>
        <p>If you asked for it yourself, start again in Quillfen.</p>`;
  return formPage(service, { title: isConfirmed ? 'Signed in' : 'Not signed in' }, content);
}
