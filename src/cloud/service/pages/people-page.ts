// The members of the workspace, and invitations to it.

import { type Bytes, get, post } from '../../../bridge/route.ts';
import { html, type Markup } from '../../../service/html.ts';
import { Refusal } from '../../../service/refusal.ts';
import { Reply, redirect } from '../../../service/reply.ts';
import { readForm } from '../../../service/request.ts';
import { type Handler, on, type Service } from '../../../service/subject.ts';
import { isOnlyHere } from '../../team-link.ts';
import { profileOf, readName, teamName } from '../accounts.ts';
import { reader, workspaceOwnerOnPage } from '../guards.ts';
import { type Invitation, invitationLink, invitations, invite, withdraw } from '../invitations.ts';
import { people, removePerson } from '../members.ts';
import type { Account } from '../sessions.ts';
import { asks, copyRow, formPage, icon, moment, personLine, question } from './frame.ts';

/** The one place that says how to get an address for others. */
const noAddress = (origin: string): Markup =>
  html`<section class="card no-address">
    <div class="only-here">
      ${icon('alert')}
      <div>
        <strong>Only this computer can open your links.</strong>
        <p>Invitations and review links need an address that others can reach.</p>
      </div>
    </div>
    <ol class="steps">
      <li>
        Get an address with https:// in front that leads to port ${new URL(origin).port} of this computer. A tunnel gives
        you one, or whoever looks after your web server.
      </li>
      <li>Start the service with it: ${copyRow('npm run service -- --address https://…', 'Command that starts the service')} It keeps the address.</li>
    </ol>
  </section>`;

/**
 * Builds the four handlers around one renderer. Inviting, withdrawing and renaming all arrive as a
 * POST to /people and are told apart by their fields, while removal has a path of its own that
 * carries the person's id. Those pages need workspaceOwnerOnPage; the picture needs only reader.
 */
export function peoplePages(service: Service): Handler[] {
  const { store, now } = service;
  // Worked out once, when the handlers are built. A later change of service.origin would not
  // switch the warnings on or off until peoplePages is called again.
  const onlyHere = isOnlyHere(service.origin);

  // Serves the plain view as well as a refused POST. With a refusal the page takes its status and
  // shows its message, and email puts the typed address back into the field so that it can be
  // corrected. Renaming and withdrawing send no invite field, so the default keeps the input
  // empty.
  function peoplePage(account: Account, refusal?: Refusal, email = ''): Reply {
    const invited = invitations(service);
    const members = people(store);
    // The Withdraw button stands outside a form of its own and belongs by its form attribute to
    // the single empty form with the id "withdraw". The pressed button's name and value are all
    // that this form sends, so one form serves every row. The link is built from the row's own
    // address and invited_at.
    const invitation = ({ email: address, invited_at }: Invitation) =>
      html`<div>
        <div class="line">
          <span class="who"><strong>${address}</strong><small>Invited ${moment(invited_at, now())}</small></span>
          <button class="bare" form="withdraw" name="withdraw" value="${address}">Withdraw</button>
        </div>
        <div class="link">
          ${copyRow(invitationLink(service, { email: address, invited_at }), `Invitation link for ${address}`)}
        </div>
      </div>`;
    // The forms have no action and so post to the address of the page, /people, which is also the
    // address after a refused POST. The owner's row gets a fixed label in place of Remove. The
    // other rows share the one question at the end, tied to it by the id remove-member: a member
    // with the id 7 brings /people/7/remove.
    return formPage(
      service,
      { title: 'Members and invitations', wide: true, status: refusal?.status },
      html`<h1>Members and invitations</h1>
        <p>${teamName(store)}</p>
        ${onlyHere && noAddress(service.origin)}
        <h2>Invite somebody</h2>
        <form method="post" class="card add">
          <input name="invite" type="email" value="${email}" placeholder="Email address" aria-label="Email address"
            maxlength="254" required data-wrong="Enter an email address." data-first
            ${refusal?.about === 'email' && html`class="invalid" autofocus`} />
          <button class="primary">Invite</button>
        </form>
        ${refusal && html`<p class="field-error" role="alert">${refusal.message}</p>`}
        ${
          invited.length > 0 &&
          html`<h2>Invited <small class="figure">${invited.length}</small></h2>
            <form method="post" id="withdraw"></form>
            <div class="card">${invited.map(invitation)}</div>
            <p class="hint">
              ${
                onlyHere
                  ? 'These links open on this computer alone.'
                  : 'Pass the link on yourself; no email is sent. It opens in a browser, and on Quillfen’s Home.'
              }
            </p>`
        }
        <h2>Members <small class="figure">${members.length}</small></h2>
        <div class="card">
          ${members.map((member) =>
            personLine(
              member,
              account.id,
              member.role === 'owner'
                ? html`<span class="fixed end">Owner</span>`
                : html`<button class="bare" ${asks('remove-member', member.name, `/people/${member.id}/remove`)}>
                    Remove
                  </button>`,
            ),
          )}
        </div>
        <p class="hint">Who has forgotten the password, or lost a computer, is invited again and keeps the account. The new password signs out
          whoever used the old one.</p>
        <h2>Name of the workspace</h2>
        <form method="post" class="card add">
          <input name="workspace" value="${teamName(store)}" aria-label="Name of the workspace" maxlength="100" required />
          <button>Rename</button>
        </form>
        <footer><a class="button" href="/account">Back to boards</a></footer>
        ${question(
          { id: 'remove-member', verb: 'Remove' },
          'Their boards and review links go to you, and what they have made stays. You can invite them again.',
          'Remove member',
        )}`,
    );
  }

  return [
    on(get('/people')<{ answer: Bytes }>(), workspaceOwnerOnPage, ({ account }) => peoplePage(account)),

    on(post('/people')<{ answer: Bytes }>(), workspaceOwnerOnPage, async (request) => {
      const form = await readForm(request);
      try {
        // The order and the tests matter. The workspace is compared with undefined because an
        // emptied name must still reach readName: as '' it would fail a plain truth test and be
        // taken for an invitation. Whatever has neither field counts as an invitation, even if
        // invite itself is absent.
        if (form['withdraw']) withdraw(service, form['withdraw']);
        else if (form['workspace'] !== undefined)
          store.run('UPDATE workspace SET name = ?', readName(form['workspace']));
        else invite(service, form['invite']);
      } catch (error) {
        // Only a Refusal has a sentence for the reader. Other errors go on to the caller instead
        // of being shown as a mistake in the form.
        if (!(error instanceof Refusal)) throw error;
        return peoplePage(request.account, error, form['invite']);
      }
      // After a success the browser is sent to the page anew, so reloading it doesn't send the
      // form a second time.
      return redirect('/people');
    }),

    on(post('/people/:person/remove')<{ answer: Bytes }>(), workspaceOwnerOnPage, async ({ path }) => {
      // Awaited so that the list which the browser loads next no longer has this person, and so
      // that a failure reaches the caller.
      await removePerson(service, path.person);
      return redirect('/people');
    }),

    on(get('/people/:person/picture')<{ answer: Bytes }>(), reader, ({ path }) => {
      // Takes a stored data URL apart: 'data:image/png;base64,AAAA' gives the type 'image/png' and
      // the data 'AAAA'. The empty first place skips the whole match. An unknown person, an empty
      // avatar or a text of another shape gives no match, so both stay undefined and the answer is
      // 404.
      const [, type, data] = /^data:([^;]+);base64,(.+)$/.exec(profileOf(store, path.person)?.avatar ?? '') ?? [];
      if (!type || !data) throw new Refusal(404, 'There is no such picture.');
      return new Reply(200, { 'Content-Type': type }, Buffer.from(data, 'base64'));
    }),
  ];
}
