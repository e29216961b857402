// The part of the page "Assistant" where the workspace's owner enters its clients at Google and Dropbox, and the pages that
// a browser comes back to when a member links an account there.

import { type Bytes, get, post } from '../../bridge/route.ts';
import { anyone, visitor, workspaceOwnerOnPage } from '../../cloud/service/guards.ts';
import { copyRow, formPage, icon } from '../../cloud/service/pages/frame.ts';
import { isOneOf } from '../../model/reading.ts';
import { html, type Markup } from '../../service/html.ts';
import { Refusal } from '../../service/refusal.ts';
import { type Reply, redirect } from '../../service/reply.ts';
import { readForm } from '../../service/request.ts';
import { type Handler, on, type Service } from '../../service/subject.ts';
import { counted } from '../../text/counted.ts';
import { clientOf, enteredClient, forgetClient, isSetUp, keepClient, returnAddress, tryClient } from './clients.ts';
import type { Links } from './links.ts';
import { type Site, siteNames, sites } from './sites.ts';

/**
 * `satisfies` makes a site without an entry a type error, while `as const` keeps the literal
 * texts. The order of `labels` matters: the card uses the first for the client and the second for
 * the secret.
 */
const about = {
  google: {
    title: 'Gmail and Google Drive',
    picture: 'folder',
    maker: 'Google',
    labels: ['Client ID', 'Client secret'],
    help: 'Make a client of the type “Web application” at console.cloud.google.com, and enable the Gmail API and the Google Drive API there.',
  },
  dropbox: {
    title: 'Dropbox',
    picture: 'dropbox',
    maker: 'Dropbox',
    labels: ['App key', 'App secret'],
    help: 'Make an app with full access at www.dropbox.com/developers, and let it read the account’s info, and read and write files.',
  },
} as const satisfies Record<Site, object>;

/** What a refusal is about that the owner may overrule: an emptied field is easily saved by mistake. */
const removal = 'removal';

/** What was entered, and what is wrong with it. */
export type Entered = { site: Site; client: string; refusal: Refusal };

/**
 * `works` names the site whose client has just been tried with success, `entered` a form that was
 * refused. Either one opens the card of its site; the other cards stay closed and show what is
 * stored.
 */
export function accountCards(
  service: Service,
  { works, entered }: { works?: string | undefined; entered?: Entered | undefined },
): Markup {
  const card = (site: Site): Markup => {
    const { title, picture, maker, labels, help } = about[site];
    const known = clientOf(service, site)?.client;
    // The stored client stands in only where nothing was entered for this site. An emptied field
    // comes back as '' and stays empty, because a default replaces undefined alone; so pressing
    // the button again after the warning about removal sends the empty field once more.
    const { client = known, refusal } = entered?.site === site ? entered : {};
    // Marks the field that the refusal is about and puts the cursor there. A refusal about neither
    // field, such as the one about removal, marks none.
    const wrong = (name: string) => refusal?.about === name && html`class="invalid" autofocus`;
    return html`<details class="card site" ${(refusal || works === site) && html`open`}>
      <summary>
        ${icon(picture)}<span><strong>${title}</strong><small>${isSetUp(service, site) ? 'Members can link theirs' : 'Not set up'}</small></span>
      </summary>
      <form method="post" action="/assistant/clients" class="model">
        <input type="hidden" name="site" value="${site}" />
        ${refusal?.about === removal && html`<input type="hidden" name="confirmed" value="yes" />`}
        <p class="hint">${help}</p>
        <div>
          <span>Redirect URI, to enter at ${maker}</span>
          ${copyRow(returnAddress(service, site), `Redirect URI, to enter at ${maker}`)}
        </div>
        <label>
          <span>${labels[0]}</span>
          <input name="client" value="${client}" maxlength="300" autocomplete="off" spellcheck="false" ${wrong('client')} />
        </label>
        <label>
          <span>${labels[1]}</span>
          <input name="secret" type="password" maxlength="300" autocomplete="off" ${wrong('secret')}
            placeholder="${known && 'Stored. Write here to replace it.'}" />
        </label>
        <footer>
          ${
            refusal
              ? html`<p class="field-error" role="alert">${refusal.message}</p>`
              : html`<p class="done" role="status">${works === site && `It works: ${maker} knows this client.`}</p>`
          }
          <button data-waiting="Asking…">Save and try it</button>
        </footer>
      </form>
    </details>`;
  };
  return html`<h2>Accounts that members can link</h2>
    ${siteNames.map(card)}`;
}

/**
 * Linking ends here in two steps. The site sends the browser back by GET with a state and a code;
 * if the account that began the linking is signed in, finish runs at once, otherwise the question
 * is shown, and its form posts the same two values to finish. `page` draws the owner's page again
 * around a refused form.
 */
export function accountPages(service: Service, links: Links, page: (entered: Entered) => Reply): Handler[] {
  /** What the browser brings back, or what the person in front of it has confirmed. */
  async function finish(site: Site, state: string, code: string): Promise<Reply> {
    const email = await links.finish(site, state, code);
    return said(
      'Linked',
      html`<h1>${sites[site].name} is linked</h1><p>The assistant can now use ${email}. You can go back to Quillfen.</p>`,
    );
  }

  const said = (title: string, content: Markup): Reply => formPage(service, { title }, content);

  /** Somebody may have sent the link to another person, to read that one's mail. */
  function question(site: Site, account: string, state: string, code: string): Reply {
    // Reads the account that began the linking, not the one in the browser, because that is whose
    // assistant gets the access.
    const { name, email } = service.store.get<{ name: string; email: string }>(
      'SELECT name, email FROM accounts WHERE id = ?',
      account,
    )!;
    // The form has no action, so it posts to the path it was loaded from, where the POST handler
    // for the same site takes it.
    return said(
      'Link an account',
      html`<h1>Link this ${sites[site].name} account to ${name}?</h1>
        <p>The assistant of ${name} (${email}) can then read ${site === 'google' ? 'its mail and files' : 'its files and add others'}.</p>
        <form method="post">
          <input type="hidden" name="state" value="${state}" />
          <input type="hidden" name="code" value="${code}" />
          <button class="primary wide">Yes, that’s me</button>
        </form>
        <a class="button wide" href="/account">No</a>`,
    );
  }

  return [
    on(post('/assistant/clients')<{ answer: Bytes }>(), workspaceOwnerOnPage, async (request) => {
      // Fields that the form didn't send count as empty, and an empty client means removal.
      const { site, client = '', secret = '', confirmed } = await readForm(request);
      if (!isOneOf(site, siteNames)) throw new Refusal(400, 'There is no such site.');
      const id = client.trim();
      try {
        // Read once, before anything is stored, so that leaveOld still compares with the earlier
        // client after keepClient has run.
        const known = clientOf(service, site);
        // What the old one has linked can be revoked by it alone.
        const leaveOld = async () => known && known.client !== id && links.unlinkAll(site);
        // Does nothing if no client was stored or the ID is the same, so a new secret alone leaves
        // the members' links as they are.
        if (!id) {
          // Nobody has to confirm when no member has linked an account. Otherwise the 409 makes
          // the card carry a hidden confirmed=yes, and the second press gets past this check.
          const linked = links.count(site);
          if (linked && confirmed !== 'yes')
            throw new Refusal(
              409,
              `This takes ${sites[site].name} from the assistants of ${counted(linked, 'member')}. Press the button again to remove the client.`,
              { about: removal },
            );
          // Unlinking comes before forgetting, since revoking needs the client that made the
          // links.
          await leaveOld();
          forgetClient(service, site);
          return redirect('/assistant');
        }
        const entered = enteredClient(service, site, id, secret.trim());
        // What works stays until the new one does.
        if (!known?.accepted) {
          // With no accepted client there is nothing working to protect, so the entry is stored
          // before it is tried and is still there if the try fails.
          await leaveOld();
          keepClient(service, site, entered);
        }
        // If this throws, an accepted client stays stored and its links stay too, since both are
        // touched only in the lines after it.
        await tryClient(service, site, entered);
        await leaveOld();
        // The mark is set here, after the try has succeeded. The next save then leaves this client
        // in place until its successor has passed too.
        keepClient(service, site, { ...entered, accepted: 1 });
      } catch (error) {
        // Only refusals are shown in the card; other errors go on to the caller. The card gets the
        // client back but not the secret, which Entered has no field for.
        if (!(error instanceof Refusal)) throw error;
        return page({ site, client: id, refusal: error });
      }
      // A redirect, so that reloading the page doesn't send the form again.
      return redirect(`/assistant?works=${site}`);
    }),

    ...siteNames.flatMap((site) => [
      on(
        get(`/assistant/${site}`)<{ query: { state?: string; code?: string }; answer: Bytes }>(),
        visitor,
        ({ account, query: { state = '', code } }) => {
          // The state ties the browser's return to a linking that a member began; without such a
          // linking, nothing else here runs.
          const begun = links.linking(site, state);
          if (!begun) throw new Refusal(410, 'This link has ended. Start it again in Quillfen.');
          // The site may send the browser back without a code, as when the person declines. The
          // linking is then ended instead of being left open.
          if (!code) {
            links.endLinking(state);
            return said('Not linked', html`<h1>Nothing was linked</h1><p>You can go back to Quillfen.</p>`);
          }
          // The browser may be signed in as somebody else or not at all. Both cases lead to the
          // question, since `account` is then missing or has another ID.
          return account?.id === begun.account ? finish(site, state, code) : question(site, begun.account, state, code);
        },
      ),
      on(post(`/assistant/${site}`)<{ answer: Bytes }>(), anyone, async (request) => {
        // Sending the question's form is the confirmation, so this works without being signed in;
        // state and code come from its hidden fields.
        const { state = '', code = '' } = await readForm(request);
        return finish(site, state, code);
      }),
    ]),
  ];
}
