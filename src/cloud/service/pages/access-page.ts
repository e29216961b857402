// Who may open a board. What is chosen is kept at once, but for one thing: the whole team may look once that was saved.

import { type Bytes, get, post } from '../../../bridge/route.ts';
import { isolated } from '../../../model/isolated.ts';
import { html, type Markup } from '../../../service/html.ts';
import { Refusal } from '../../../service/refusal.ts';
import { type Reply, redirect } from '../../../service/reply.ts';
import { readForm } from '../../../service/request.ts';
import { type Handler, on, type Service } from '../../../service/subject.ts';
import { isEmail, teamName } from '../accounts.ts';
import { type BoardRow, memberRoles } from '../board-access.ts';
import { boardOwnerOnPage } from '../guards.ts';
import { invitationLink, invitedTo, inviteTo } from '../invitations.ts';
import { type BoardMember, boardMembers, findPerson, people, setRole, setVisibility } from '../members.ts';
import type { Account } from '../sessions.ts';
import { copyRow, formPage, icon, personLine, roleNames } from './frame.ts';

/**
 * Serves the access page of one board: a GET draws it and a POST from its single form stores what
 * was chosen. The builders at the top make the markup and share the `service` and `store` of the
 * closure, while the two handlers at the end do the reading and writing. Controls marked
 * `data-keeps` are those whose value a POST stores without `save`; the team choice lacks the mark
 * because it counts only together with `save`. A refusal draws the same page again with what was
 * typed, and success redirects to the GET.
 */
export function accessPages(service: Service): Handler[] {
  const { store } = service;

  // The select for a new member is named plain `role` and goes unmarked, since its value means
  // nothing before a name is added. Those of present members are named `role ` plus the account
  // id, which is how the POST finds them again.
  const roleSelect = (name: string, label: string, chosen: string): Markup =>
    html`<select name="${name}" aria-label="${label}" ${name !== 'role' && html`data-keeps`}>
      ${memberRoles.map(
        (role) => html`<option value="${role}" ${role === chosen && html`selected`}>${roleNames[role]}</option>`,
      )}
    </select>`;

  const choice = (board: BoardRow, value: string, label: string, text: string): Markup =>
    html`<label class="line">
      <input type="radio" name="visibility" value="${value}" ${value === 'private' && html`data-keeps`}
        ${board.visibility === value && html`checked`} />
      <span class="who"><strong>${label}</strong><small>${text}</small></span>
    </label>`;

  /** The owner of the workspace needn't go elsewhere to let somebody in. */
  const offer = (account: Account, who: string): Markup =>
    account.role === 'owner'
      ? html`<button name="invite" value="${who}">Invite ${who}</button>`
      : html`<p class="hint">The owner of your workspace can invite this address.</p>`;

  // `who` and `role` refill the row for adding after a refusal, and the refusal also gives the
  // page its status. After a 404 for a text that looks like an email address, an offer to invite
  // it follows.
  function accessPage(
    account: Account,
    board: BoardRow,
    note = '',
    refusal?: Refusal,
    { who = '', role = 'editor' }: { who?: string; role?: string } = {},
  ): Reply {
    const members = boardMembers(store, board.id);
    // These are suggestions only: the POST looks the text up among the whole workspace. The
    // address is the option's value because it still finds one person where two share a name.
    const others = people(store).filter(({ id }) => !members.some((member) => member.id === id));
    const invited = ({ email, invited_at, role }: ReturnType<typeof invitedTo>[number]): Markup =>
      html`<div>
        <div class="line">
          <span class="who"><strong>${email}</strong><small>Invited</small></span>
          <span class="fixed">${roleNames[role]}</span>
        </div>
        ${
          account.role === 'owner' &&
          html`<div class="link">
            ${copyRow(invitationLink(service, { email, invited_at }), `Invitation link for ${email}`)}
          </div>`
        }
      </div>`;
    // The board's owner gets no select and no remove button, so no field of the form names him and
    // the loop in the POST passes him by. `setRole` would refuse him and with that the whole form.
    const line = (member: BoardMember) =>
      personLine(
        member,
        account.id,
        member.role === 'owner'
          ? html`<span class="fixed">Owner</span>`
          : html`${roleSelect(`role ${member.id}`, `Role of ${isolated(member.name)}`, member.role)}
              <button class="icon-button" name="remove" value="${member.id}" aria-label="Remove ${member.name}"
                title="Remove">${icon('close')}</button>`,
      );
    // The hidden button must stay the first in the form: Enter in a text field presses the first
    // submit button, which would otherwise be the one that removes a member.
    return formPage(
      service,
      { title: `Members of ${isolated(board.name)}`, wide: true, status: refusal?.status },
      html`<h1>Members and access</h1>
        <p>${board.name}</p>
        <form method="post" class="sections">
          <button name="save" value="all" hidden></button>
          <section>
            <h2>Who can open it</h2>
            <div class="card">
              ${choice(board, 'private', 'Private', 'Only the members below')}
              ${choice(board, 'team', 'Team', `Everyone at ${isolated(teamName(store))} can view it`)}
            </div>
          </section>
          <section>
            <h2>Members</h2>
            <div class="card">
              ${members.map(line)} ${invitedTo(service, board.id).map(invited)}
              <div class="add">
                <input name="who" value="${who}" list="people" placeholder="Name or email" aria-label="Name or email"
                  autocomplete="off" data-first ${refusal && html`class="invalid" autofocus`} />
                <datalist id="people">
                  ${others.map(({ name, email }) => html`<option value="${email}">${name}</option>`)}
                </datalist>
                ${roleSelect('role', 'Role', role)}
                <button>Add</button>
              </div>
            </div>
            ${refusal && html`<p class="field-error" role="alert">${refusal.message}</p>`}
            ${refusal?.status === 404 && isEmail(who.trim()) && offer(account, who.trim())}
            <p class="hint">Assigned members edit only the records that are assigned to them.</p>
          </section>
          <footer>
            <span class="hint" role="status">${note}</span>
            <a class="button" href="/account">Back to boards</a>
            <button class="primary" name="save" value="all">Save changes</button>
          </footer>
        </form>`,
    );
  }

  return [
    on(get('/boards/:board/access')<{ query: { saved?: string }; answer: Bytes }>(), boardOwnerOnPage, (request) => {
      const { account, board, query } = request;
      if (query.saved !== 'members') return accessPage(account, board, query.saved && 'Saved.');
      // The choice is still to be saved, and still shows.
      return accessPage(account, { ...board, visibility: 'team' }, 'Save changes to let the whole team in.');
    }),

    on(post('/boards/:board/access')<{ answer: Bytes }>(), boardOwnerOnPage, async (request) => {
      const { account, board } = request;
      // Only the button that was pressed sends its name, so `save`, `remove` and `invite` tell the
      // cases apart. Add has no name and shows only through a filled `who`.
      const form = await readForm(request);
      const { who = '', remove } = form;
      const wish = form['visibility'];
      // On a private board with Team chosen, pressing Add sends no `save`: `visibility` stays
      // private while `shown` becomes team. A missing or unknown wish leaves the board as it is.
      const visibility = wish === 'private' || (wish === 'team' && form['save']) ? wish : board.visibility;
      const shown = wish === 'team' ? wish : visibility;
      try {
        store.write(() => {
          setVisibility(service, board, visibility);
          // Goes by the members in the store, not by the form's fields, so a field for somebody
          // who has left the board meanwhile is ignored.
          for (const { id, role } of boardMembers(store, board.id)) {
            // Null wins over the role that the same row's select sends along; undefined means no
            // such field and changes nothing.
            const wanted = id === remove ? null : form[`role ${id}`];
            if (wanted !== undefined && wanted !== role) setRole(service, board, id, wanted);
          }
        });
        // A mistyped name takes nothing else back.
        if (form['invite'] && account.role === 'owner')
          inviteTo(service, board.id, form['invite'], form['role'] ?? 'viewer');
        else if (who.trim()) setRole(service, board, findPerson(store, who).id, form['role'] ?? 'viewer');
      } catch (error) {
        if (!(error instanceof Refusal)) throw error;
        // The form itself serves as the last argument, of which only `who` and `role` are taken.
        // Members are read anew, so what was stored before the refusal shows.
        return accessPage(account, { ...board, visibility: shown }, '', error, form);
      }
      // In the example above `shown` and `visibility` differ, which gives `saved=members`, and the
      // GET shows Team as still unsaved. Where they agree it is `saved=1`.
      return redirect(`/boards/${board.id}/access?saved=${shown === visibility ? 1 : 'members'}`);
    }),
  ];
}
