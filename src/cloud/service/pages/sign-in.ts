// Signing in, signing up, and confirming that the application which asks is one's own.

import { createHmac, randomUUID, timingSafeEqual } from 'node:crypto';
import { type Bytes, get, post } from '../../../bridge/route.ts';
import { isolated } from '../../../model/isolated.ts';
import { html, type Markup } from '../../../service/html.ts';
import { Refusal } from '../../../service/refusal.ts';
import { type Reply, redirect } from '../../../service/reply.ts';
import { type Incoming, readForm, senderOf } from '../../../service/request.ts';
import { type Handler, on, type Service } from '../../../service/subject.ts';
import { accountRoutes } from '../../routes.ts';
import { teamName } from '../accounts.ts';
import { anyone, cookieToken, cookieValue, isSure, reader, sessionCookie, visitor } from '../guards.ts';
import { hasOwner, invitationOf, signUp } from '../invitations.ts';
import { findPairing, settlePairing } from '../pairing.ts';
import { Attempts, isPassword, type Sender } from '../passwords.ts';
import { closeSession, openSession } from '../sessions.ts';
import { brand, formPage } from './frame.ts';

/** What the form sends along from page to page. */
type Wish = { desktop?: string; invited?: string; next?: string; create?: string; another?: string };
type Fields = Wish & Partial<Record<'name' | 'email' | 'password' | 'workspace' | 'ticket' | 'answer', string>>;

const week = 7 * 24 * 60 * 60;
const year = 365 * 24 * 60 * 60;
/** By which a browser is known that has signed in before. It opens nothing. */
const knownCookie = '__Host-pn_known';
/** In bytes, and in signs. */
const longestForm = 16 * 1024;
const longestEmail = 254;

const cookie = (name: string, value: string, age: number): string =>
  `${name}=${value}; Path=/; Secure; HttpOnly; SameSite=Lax; Max-Age=${age}`;

export function signInPages(service: Service): Handler[] {
  const { store, now } = service;
  const attempts = new Attempts();

  /** Only to this site, whatever an address says. */
  function nextPage({ next = '/account' }: Wish): string {
    const { origin, pathname, search } = new URL(
      URL.canParse(next, service.origin) ? next : '/account',
      service.origin,
    );
    // Two slashes at the beginning would name another host.
    return origin === service.origin ? pathname.replace(/^\/+/, '/') + search : '/account';
  }

  const markOf = (account: string, browser: string): string =>
    createHmac('sha256', service.key).update(`known ${browser} ${account}`).digest('base64url');

  function signedIn(account: string, { headers }: Incoming['message']): { 'Set-Cookie': string[] } {
    const browser = randomUUID();
    const reach = headers.origin?.startsWith('https:') ? 'rights' : 'pages';
    return {
      'Set-Cookie': [
        cookie(sessionCookie, openSession(service, account, { reach }), week),
        cookie(knownCookie, `${browser}.${markOf(account, browser)}`, year),
      ],
    };
  }

  /** Nobody who knows an address keeps its owner out: each sender waits for himself, and so does a browser that is known. */
  function senderFor(request: Pick<Incoming, 'message'>, account = ''): Sender {
    const [browser = '', mark] = cookieValue(request, knownCookie)?.split('.') ?? [];
    const isKnown = mark === markOf(account, browser);
    return { name: isKnown ? browser : senderOf(request.message, service, 'site'), isKnown };
  }

  const memberOf = (email: string) =>
    store.get<{ name: string }>('SELECT name FROM accounts WHERE email = ?', email.trim());
  const hasAccount = ({ email = '' }: Fields): boolean => !!memberOf(email);

  async function signIn(request: Pick<Incoming, 'message'>, { email = '', password = '' }: Fields): Promise<string> {
    if (email.trim().length > longestEmail) throw new Refusal(400, 'Enter an email address.', { about: 'email' });
    const found = store.get<{ id: string; password: string | null }>(
      'SELECT id, password FROM accounts WHERE email = ? AND left_at IS NULL AND is_test = 0',
      email.trim(),
    );
    const sender = senderFor(request, found?.id);
    const key = `${sender.name} ${email.trim().toLowerCase()}`;
    attempts.check(key, now());
    attempts.note(key, now());
    // One member may have any number of browsers that are known, and others wait behind them.
    const waiting = sender.isKnown && found ? { ...sender, name: found.id } : sender;
    if (!(await isPassword(password, found?.password, waiting)) || !found)
      throw new Refusal(403, 'This email address and password don’t belong together.');
    attempts.clear(key);
    return found.id;
  }

  /**
   * Proves to the next request that this browser has just shown who it is: not every browser keeps our cookie. A new
   * password ends it.
   */
  function ticket(pairing: string, account: string): string {
    const { password } = Object(store.get('SELECT password FROM accounts WHERE id = ?', account)) as {
      password?: string;
    };
    const proof = createHmac('sha256', service.key).update(`ticket ${pairing} ${account} ${password}`);
    return `${account}.${proof.digest('base64url')}`;
  }

  function accountOn(shown: string, pairing: string): string | undefined {
    const [account = ''] = shown.split('.');
    const wanted = Buffer.from(ticket(pairing, account));
    const given = Buffer.from(shown);
    return wanted.length === given.length && timingSafeEqual(wanted, given) ? account : undefined;
  }

  function confirmPage(pairing: string, account: string, headers = {}): Reply {
    const { code } = findPairing(service, pairing) ?? {};
    if (!code) return endedPage();
    const { name } = store.get<{ name: string }>('SELECT name FROM accounts WHERE id = ?', account)!;
    return formPage(
      service,
      { title: 'Confirm the code', headers },
      html`<h1>Is this the code in Quillfen?</h1>
        <p>Confirm only if both are the same.</p>
        <form method="post" action="/auth/signin">
          <input type="hidden" name="desktop" value="${pairing}" />
          <input type="hidden" name="ticket" value="${ticket(pairing, account)}" />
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

  const endedPage = (): Reply =>
    formPage(
      service,
      { title: 'Sign in', status: 410 },
      html`<h1>This sign-in has ended.</h1>
        <p>Start it again in Quillfen.</p>`,
    );

  function settledPage(isConfirmed: boolean): Reply {
    const content = isConfirmed
      ? html`<h1>You are signed in.</h1>
          <p>Quillfen goes on by itself. You can close this page.</p>
          <a class="button wide" href="quillfen://signin-complete">Open Quillfen</a>`
      : html`<h1>Nobody was signed in.</h1>
          <p>If you asked for it yourself, start again in Quillfen.</p>`;
    return formPage(service, { title: isConfirmed ? 'Signed in' : 'Not signed in' }, content);
  }

  const ownerName = (): string => store.get<{ name: string }>("SELECT name FROM accounts WHERE role = 'owner'")!.name;

  /** For whoever has signed up in a browser alone: the boards are elsewhere. */
  function welcomePage(): Reply {
    return formPage(
      service,
      { title: 'Welcome' },
      html`<h1>Welcome to ${teamName(store)}.</h1>
        <p class="after-joining">The boards open in Quillfen. Copy this address, start Quillfen, click ${brand} at its top left, and paste it there.</p>
        <div class="address">
          <input readonly value="${service.origin}" aria-label="Address of your team" />
          <button class="primary wide" data-copies>Copy it</button>
        </div>
        <p class="after">No Quillfen on this computer yet? Ask ${ownerName()} for it.</p>`,
    );
  }

  function signInPage(wish: Wish, fields: Fields = {}, refusal?: Refusal): Reply {
    const isFirst = !hasOwner(service);
    const invitation = invitationOf(service, wish.invited);
    // Whoever comes by a link that has been used has an account already, as a rule.
    const isUsed = !!wish.invited && !invitation && !refusal && !isFirst;
    // For a member, an invitation is the way to a new password.
    const isReset = !!invitation && hasAccount(invitation);
    const isNew = isFirst || (!isUsed && Boolean(wish.create ?? wish.invited));
    const other = new URLSearchParams({
      ...(wish.desktop && { desktop: wish.desktop }),
      ...(wish.next && { next: wish.next }),
      ...(!isNew && { create: '1' }),
    });
    const hidden = (['desktop', 'next'] as const).map(
      (name) => wish[name] && html`<input type="hidden" name="${name}" value="${wish[name]}" />`,
    );
    const about = refusal && (refusal.about ?? 'password');
    const field = (name: keyof Fields, label: string, input: Markup) =>
      html`<label><span>${label}</span>${input}</label>
        ${about === name && html`<p class="field-error" role="alert">${refusal!.message}</p>`}`;
    const email = fields.email ?? invitation?.email ?? '';
    const title = isReset ? 'Set a new password' : isNew ? 'Create an account' : 'Sign in';
    const { name = '' } = isReset ? memberOf(invitation.email)! : fields;
    return formPage(
      service,
      { title, status: refusal?.status ?? 200 },
      html`<h1>${title}</h1>
        <p>
          ${
            isFirst
              ? 'You are the first here, so this workspace will be yours. If somebody has invited you, paste their link on Home instead.'
              : isUsed
                ? 'This invitation has been used. Sign in with the account that was made with it, or ask for a new one.'
                : isReset
                  ? `For your account at ${isolated(teamName(store))}. Whoever is signed in with the old one is signed out.`
                  : invitation
                    ? `${isolated(ownerName())} invites you to ${isolated(teamName(store))}.`
                    : 'Use your invited email address.'
          }
        </p>
        <form method="post" action="/auth/signin">
          ${hidden} ${isNew && html`<input type="hidden" name="create" value="1" />`}
          ${
            isNew &&
            field(
              'name',
              'Name',
              html`<input name="name" value="${name}" autocomplete="name" maxlength="100" required
                data-wrong="Enter a name."
                ${about === 'name' && html`class="invalid"`} ${!name && html`autofocus`} />`,
            )
          }
          ${field(
            'email',
            'Email',
            html`<input name="email" type="email" value="${email}" autocomplete="username" maxlength="254" required
              data-wrong="Enter an email address."
              ${!isNew && !email && html`autofocus`} ${about === 'email' && html`class="invalid"`} />`,
          )}
          ${field(
            'password',
            'Password',
            html`<input name="password" type="password" required ${isNew && html`minlength="8"`}
              data-wrong="${isNew ? 'A password has at least 8 characters.' : 'Enter your password.'}"
              autocomplete="${isNew ? 'new' : 'current'}-password" ${about === 'password' && html`class="invalid"`}
              ${(isReset || !isNew) && email && html`autofocus`} />`,
          )}
          ${
            isFirst &&
            field(
              'workspace',
              'Name of your studio or team',
              html`<input name="workspace" value="${fields.workspace ?? ''}" placeholder="Your own name will do"
                maxlength="100" />`,
            )
          }
          ${
            isNew && !isFirst && invitation && about !== 'invited'
              ? html`<input type="hidden" name="invited" value="${wish.invited}" />`
              : isNew &&
                !isFirst &&
                field(
                  'invited',
                  'Invitation link',
                  html`<input name="invited" value="${wish.invited ?? ''}" required
                    data-wrong="Paste the link that the owner of your workspace has sent you."
                    placeholder="From the owner of your workspace" ${about === 'invited' && html`class="invalid"`} />`,
                )
          }
          <button class="primary wide">${isReset ? 'Set password' : isNew ? 'Create account' : 'Sign in'}</button>
        </form>
        ${
          !isFirst &&
          html`<p class="after">
            ${isNew ? 'Have an account?' : 'First time here?'}
            <a href="/auth/signin?${other.toString()}">${isNew ? 'Sign in' : 'Create an account'}</a>
          </p>`
        }`,
    );
  }

  return [
    on(get('/')<{ query: { next?: string }; answer: Bytes }>(), visitor, ({ account, query }) => {
      // Home signs the user out when it arrives here.
      if (account) return redirect('/account');
      if (!hasOwner(service)) return redirect('/auth/signin');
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
      if (query.desktop && !findPairing(service, query.desktop)) return endedPage();
      // A link is often clicked once more, to get back to where it led.
      if (account && query.invited && !query.desktop && !invitationOf(service, query.invited))
        return redirect('/welcome');
      if (!account || query.another || query.invited) return signInPage(query);
      // A token is more than such a cookie is good for.
      if (query.desktop && !isSure(request, service)) return signInPage(query, { email: account.email });
      return query.desktop ? confirmPage(query.desktop, account.id) : redirect(nextPage(query));
    }),

    on(post('/auth/signin')<{ answer: Bytes }>(), visitor, async (request) => {
      const fields: Fields = await readForm(request, longestForm);
      const { desktop, ticket: shown, answer } = fields;
      if (desktop && shown) {
        const account = accountOn(shown, desktop);
        if (!account || !findPairing(service, desktop)) return endedPage();
        settlePairing(service, desktop, answer === 'yes' ? account : null);
        return settledPage(answer === 'yes');
      }
      try {
        const isJoining = !!fields.create && hasOwner(service) && !hasAccount(fields);
        const account = fields.create
          ? await signUp(service, fields, senderFor(request))
          : await signIn(request, fields);
        const headers = signedIn(account, request.message);
        if (desktop) return confirmPage(desktop, account, headers);
        return redirect(isJoining && !fields.next ? '/welcome' : nextPage(fields), headers);
      } catch (error) {
        if (!(error instanceof Refusal)) throw error;
        return signInPage(fields, fields, error);
      }
    }),

    on(get('/welcome')<{ answer: Bytes }>(), reader, welcomePage),

    on(accountRoutes.invitation, anyone, ({ query }) => ({ isOpen: !!invitationOf(service, query.code) })),

    on(post('/auth/logout')<{ answer: Bytes }>(), visitor, (request) => {
      const token = cookieToken(request);
      if (token) closeSession(service, token);
      return redirect('/', { 'Set-Cookie': cookie(sessionCookie, '', 0) });
    }),
  ];
}
