// The form to sign in, to sign up, and to set a new password.

import { isolated } from '../../../model/isolated.ts';
import { html, type Markup } from '../../../service/html.ts';
import type { Refusal } from '../../../service/refusal.ts';
import type { Reply } from '../../../service/reply.ts';
import type { Service } from '../../../service/subject.ts';
import { teamName } from '../accounts.ts';
import { hasOwner, invitationOf } from '../invitations.ts';
import { formPage } from './frame.ts';

/** What the form sends along from page to page. */
export type Wish = { desktop?: string; invited?: string; next?: string; create?: string; another?: string };
/**
 * All optional, since it is whatever a form happened to send. The page fills its inputs again from
 * name, email and workspace, but doesn't read password, which has to be typed anew after a
 * refusal.
 */
export type Fields = Wish & Partial<Record<'name' | 'email' | 'password' | 'workspace' | 'ticket' | 'answer', string>>;

/**
 * Needs an owner to exist. The page asks for the name only after the case isFirst has been ruled
 * out.
 */
export const ownerName = ({ store }: Service): string =>
  store.get<{ name: string }>("SELECT name FROM accounts WHERE role = 'owner'")!.name;

/**
 * Trimmed as in signIn, so blanks around a typed address don't hide its account.
 */
const memberOf = ({ store }: Service, email: string) =>
  store.get<{ name: string }>('SELECT name FROM accounts WHERE email = ?', email.trim());
export const hasAccount = (service: Service, { email = '' }: Fields): boolean => !!memberOf(service, email);

/**
 * Decides first which of five situations holds: nobody is here yet, the link no longer works, a
 * member sets a new password, somebody invited joins, or somebody comes without a link. Title,
 * text, fields and focus all follow from these few flags, so change a flag only with every place
 * in mind that reads it.
 */
export function signInPage(service: Service, wish: Wish, fields: Fields = {}, refusal?: Refusal): Reply {
  const isFirst = !hasOwner(service);
  const invitation = invitationOf(service, wish.invited);
  // Whoever comes by a link that has been used has an account already, as a rule.
  const isUsed = !!wish.invited && !invitation && !refusal && !isFirst;
  // For a member, an invitation is the way to a new password.
  const isReset = !!invitation && hasAccount(service, invitation);
  // A given create comes before the link, even if it is empty, because ?? passes over only null
  // and undefined. A working link without create gives the form for a new account, and so does
  // create=1 without a link, which then asks for one. A used link leads to signing in. After a
  // refusal isUsed is false, so the form that was sent stays on show with its message.
  const isNew = isFirst || (!isUsed && Boolean(wish.create ?? wish.invited));
  // The query for the link that switches between both forms. It takes desktop and next along, or
  // the pairing and the destination would be lost, but not the invitation. From signing in with
  // next=/account it becomes next=%2Faccount&create=1.
  const other = new URLSearchParams({
    ...(wish.desktop && { desktop: wish.desktop }),
    ...(wish.next && { next: wish.next }),
    ...(!isNew && { create: '1' }),
  });
  const hidden = (['desktop', 'next'] as const).map(
    (name) => wish[name] && html`<input type="hidden" name="${name}" value="${wish[name]}" />`,
  );
  // A refusal that names no field goes to the password, as the 403 of signIn does. Without a
  // refusal this is undefined and no field is marked.
  const about = refusal && (refusal.about ?? 'password');
  const field = (name: keyof Fields, label: string, input: Markup) =>
    html`<label><span>${label}</span>${input}</label>
      ${about === name && html`<p class="field-error" role="alert">${refusal!.message}</p>`}`;
  // A typed address wins over the invited one, even an empty one, so a correction isn't
  // overwritten.
  const email = fields.email ?? invitation?.email ?? '';
  // isReset has to be asked first, because setting a new password normally counts as isNew too and
  // is sent with create=1.
  const title = isReset ? 'Set a new password' : isNew ? 'Create an account' : 'Sign in';
  // The member is certain to be found here, since isReset has just looked him up by the same
  // address.
  const { name = '' } = isReset ? memberOf(service, invitation.email)! : fields;
  // The focus goes to the first thing left to do: the name if it is empty on a new account, the
  // email if it is empty when signing in, otherwise the password when signing in or resetting. A
  // working invitation travels hidden; if the refusal is about it, or there is none, its field is
  // shown to be filled in.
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
                ? `For your account at ${isolated(teamName(service.store))}. Whoever is signed in with the old one is signed out.`
                : invitation
                  ? `${isolated(ownerName(service))} invites you to ${isolated(teamName(service.store))}.`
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
