// What a member shows of himself to others.

import { type Bytes, get, post } from '../../../bridge/route.ts';
import { html } from '../../../service/html.ts';
import { Refusal } from '../../../service/refusal.ts';
import { type Reply, redirect } from '../../../service/reply.ts';
import { readForm } from '../../../service/request.ts';
import { type Handler, on, type Service } from '../../../service/subject.ts';
import { networks, readSocials } from '../../profile.ts';
import type { ProfileFields } from '../../routes.ts';
import { changeProfile, profileOf } from '../accounts.ts';
import { reader } from '../guards.ts';
import type { Account } from '../sessions.ts';
import { avatar, formPage } from './frame.ts';

/** With a picture, in bytes. */
const longestForm = 1024 * 1024;

/**
 * Both handlers work on the account that the guard has found, and no id is read from the form, so
 * a member reaches his own profile alone.
 */
export function profilePages(service: Service): Handler[] {
  const { store } = service;

  // sent and refusal are given only after a save that was refused. The note comes from the saved
  // mark in the query, which the redirect after a successful save adds.
  function profilePage(account: Account, note = '', sent?: ProfileFields, refusal?: Refusal): Reply {
    const known = profileOf(store, account.id);
    // What was sent lies over what is stored, so a refused form comes back as it was typed. The
    // picture is still drawn from known, since a refused one must not look as if it had been kept.
    const profile = { ...known, ...sent };
    // The POST handler writes socials as the same kind of JSON text that is stored, so links from
    // a refused form are read back in the same way.
    const links = readSocials(profile.socials);
    // The refusal shows at the field it is about: one about 'email' marks that input and puts the
    // message beneath it.
    const field = (name: 'name' | 'email' | 'website', label: string, type: string, length: number) =>
      html`<label>
          <span>${label}</span>
          <input name="${name}" type="${type}" value="${profile[name]}" maxlength="${length}"
            ${name === 'name' && html`required`} ${refusal?.about === name && html`class="invalid" autofocus`} />
        </label>
        ${refusal?.about === name && html`<p class="field-error" role="alert">${refusal.message}</p>`}`;
    // The hidden button has to stay first. Enter in a text field presses the first submit button
    // of a form, and without it that would be Remove, which deletes the picture. The file input
    // has no name and is never sent itself; the hidden avatar field is disabled, and thus left out
    // too, until a picture is put into it.
    return formPage(
      service,
      { title: 'Your profile', status: refusal?.status },
      html`<h1>Your profile</h1>
        <p>Visible to people who share a board with you.</p>
        <form method="post">
          <button hidden></button>
          <div class="card line picture">
            ${avatar({ ...known, hasPicture: known.avatar })}
            <input type="file" accept="image/png,image/jpeg,image/webp" data-into="avatar" aria-label="Picture" />
            <input type="hidden" name="avatar" disabled />
            ${known.avatar && html`<button class="bare" name="remove" value="avatar">Remove</button>`}
          </div>
          ${refusal?.about === 'avatar' && html`<p class="field-error" role="alert">${refusal.message}</p>`}
          ${field('name', 'Name', 'text', 100)} ${field('email', 'Contact email', 'email', 254)}
          ${field('website', 'Website', 'url', 500)}
          <details ${Object.keys(links).length > 0 && html`open`}>
            <summary>Social links</summary>
            ${networks.map(
              (name) =>
                html`<label>
                  <span>${name === 'Website' ? 'Additional website' : name}</span>
                  <input name="link ${name}" type="url" value="${links[name] ?? ''}" placeholder="https://" maxlength="220" />
                </label>`,
            )}
          </details>
          <footer>
            <span class="hint" role="status">${note}</span>
            <a class="button" href="/account">Back to boards</a>
            <button class="primary">Save profile</button>
          </footer>
        </form>
        <p class="after">You sign in as ${account.email}.</p>`,
    );
  }

  return [
    on(get('/profile')<{ query: { saved?: string }; answer: Bytes }>(), reader, ({ account, query }) =>
      profilePage(account, query.saved && 'Saved.'),
    ),

    on(post('/profile')<{ answer: Bytes }>(), reader, async (request) => {
      // The picture travels as base64 text inside the form, four signs for three bytes, so a form
      // of 1 MiB has room for less than 768 KiB of picture.
      const form = await readForm(request, longestForm);
      // Only names from networks are looked up, so other link fields are dropped. An emptied or
      // blank field yields no entry, and that is how a link is removed.
      const socials = Object.fromEntries(
        networks.flatMap((name) => {
          const link = form[`link ${name}`]?.trim();
          return link ? [[name, link]] : [];
        }),
      );
      const { name = '', email = '', website = '' } = form;
      // Three cases: Remove gives '' and wins over a picture sent along, a chosen picture gives
      // its text, and neither gives undefined. In the last case the key is left out below, so that
      // saving a new name doesn't touch the picture.
      const picture = form['remove'] ? '' : form['avatar'];
      const fields = {
        name,
        email,
        website,
        socials: JSON.stringify(socials),
        ...(picture !== undefined && { avatar: picture }),
      };
      try {
        changeProfile(service, request.account.id, fields);
      } catch (error) {
        if (!(error instanceof Refusal)) throw error;
        // No redirect here, as it would lose what was typed.
        return profilePage(request.account, '', fields, error);
      }
      return redirect('/profile?saved=1');
    }),
  ];
}
