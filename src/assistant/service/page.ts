// The page "Assistant", where the owner of the workspace names the model and says what members may ask of it.

import { type Bytes, get, post } from '../../bridge/route.ts';
import { teamName } from '../../cloud/service/accounts.ts';
import { workspaceOwnerOnPage } from '../../cloud/service/guards.ts';
import { people } from '../../cloud/service/members.ts';
import { formPage } from '../../cloud/service/pages/frame.ts';
import { html, type Markup } from '../../service/html.ts';
import { Refusal, refusalOf } from '../../service/refusal.ts';
import { type Reply, redirect } from '../../service/reply.ts';
import { readForm } from '../../service/request.ts';
import { type Handler, on, type Service } from '../../service/subject.ts';
import type { CallKind } from '../routes.ts';
import { accountCards, accountPages, type Entered } from './accounts-page.ts';
import { poolOf, readBudget, setPool, spent } from './allowance.ts';
import type { Links } from './links.ts';
import {
  forgetModel,
  hasAnswered,
  hasKey,
  keepModel,
  type ModelSettings,
  modelSettings,
  providerWith,
} from './model.ts';
import { tryModel } from './trial.ts';

/**
 * Field names to their texts, either as posted or as formOf makes them from the stored settings,
 * so the page draws both alike.
 */
type Form = Readonly<Record<string, string>>;

/**
 * The first of each pair becomes part of the field names, as in "read narrow"; formOf and
 * readSettings build the same names, so all have to change together.
 */
const kinds: readonly (readonly [CallKind, string])[] = [
  ['main', 'Conversations'],
  ['narrow', 'Single steps'],
  ['basic', 'Short texts'],
];
/**
 * The number is what the select posts and what is compared with the stored capabilities; the label
 * is only shown.
 */
const abilities = [
  [3, 'Everything'],
  [1, 'Text alone'],
  [0, 'Nothing'],
] as const;

/**
 * Every outcome is drawn by the one assistantPage: a plain visit gives it the query, a refused
 * post gives it the refusal, and a post that succeeds redirects instead, so that reloading the
 * page sends nothing again.
 */
export function assistantPages(service: Service, links: Links): Handler[] {
  const { store } = service;

  type Shown = { works?: string | undefined; form?: Form; refusal?: Refusal; entered?: Entered };
  // Without a form the stored settings fill the fields. After a refused save the caller hands in
  // what was typed, so the owner corrects it instead of starting again.
  function assistantPage({ works, form = formOf(modelSettings(service)), refusal, entered }: Shown): Reply {
    // `about` names the field that a refusal belongs to and decides where its message appears: at
    // that field, under the prices if the name has a space, in the members' card for "members", or
    // in the model form's footer if it is empty.
    const { about = '' } = refusal ?? {};
    const note = works === 'model' && form['model'] && `It works: ${form['model']} has answered.`;
    const error = html`<p class="field-error" role="alert">${refusal?.message}</p>`;
    const isKept = hasKey(service);
    // The message of a refusal takes the place of the hint, and the field it is about gets the
    // focus.
    const field = (name: string, type: string, look: Markup, hint: string | false = false) =>
      html`<label>
          <span>${name[0]!.toUpperCase() + name.slice(1)}</span>
          <input name="${name}" type="${type}" value="${form[name]}" autocomplete="off" spellcheck="false" ${look}
            ${about === name && html`class="invalid" autofocus`} />
        </label>
        ${about === name ? error : hint && html`<p class="hint">${hint}</p>`}`;
    // A cell has no space for a message of its own. It is only marked, and the message stands
    // below the whole table.
    const cell = (name: string, label: string, look: Markup) =>
      html`<input name="${name}" value="${form[name]}" aria-label="${label}" autocomplete="off" spellcheck="false" ${look}
        ${about === name && html`class="invalid" autofocus`} />`;
    const row = ([kind, label]: (typeof kinds)[number]) =>
      html`<span>${label}</span>
        ${cell(`model ${kind}`, `Model for ${label}`, html`maxlength="120" placeholder="${form['model']}"`)}
        ${cell(`read ${kind}`, `${label}: price of what is read`, html`inputmode="decimal"`)}
        ${cell(`written ${kind}`, `${label}: price of what is written`, html`inputmode="decimal"`)}`;
    // The names of the rows' fields have two words.
    const isUnfolded = Object.entries(form).some(([name, value]) => name.includes(' ') && value);
    // A page that shows a refusal also answers with that refusal's status, not as a success.
    return formPage(
      service,
      { title: 'Assistant', wide: true, status: (refusal ?? entered?.refusal)?.status },
      html`<h1>Assistant</h1>
        <p>${teamName(store)}</p>
        <h2>Model</h2>
        <form method="post" class="card model">
          ${field(
            'address',
            'text',
            html`placeholder="https://api.example.com/v1" maxlength="500" inputmode="url"`,
            'Your provider’s, or that of a model server of your own.',
          )}
          ${field(
            'key',
            'password',
            html`maxlength="2000" placeholder="${isKept && 'Stored. Write here to replace it.'}"`,
            !isKept && 'Kept encrypted, and never shown again.',
          )}
          ${field('model', 'text', html`maxlength="120" placeholder="As your provider writes it"`)}
          <details ${isUnfolded && html`open`}>
            <summary>Smaller models for small tasks, and prices</summary>
            <div class="prices">
              <span></span><span></span><span class="hint">Read, $</span><span class="hint">Written, $</span>
              ${kinds.map(row)}
            </div>
            ${about.includes(' ') ? error : html`<p class="hint">For a million tokens. Without prices, use counts as $0.</p>`}
          </details>
          <footer>
            ${refusal && !about ? error : html`<p class="done" role="status">${note}</p>`}
            <button class="primary" data-waiting="Asking…">Save and try it</button>
          </footer>
        </form>
        ${modelSettings(service) && people(store).length > 1 && membersCard(about === 'members' ? refusal : undefined)}
        ${accountCards(service, { works, entered })}
        <footer><a class="button" href="/account">Back to boards</a></footer>`,
    );
  }

  // The amount and the choice come from the stored pool even after a refusal; only the message is
  // new.
  function membersCard(refusal: Refusal | undefined): Markup {
    const { monthlyMicrousd, capabilities, revision } = poolOf(store);
    // Inside this function `kinds` are the stored prices, not the list of rows above.
    const kinds = Object.values(modelSettings(service)?.kinds ?? {});
    // One price above zero is enough to show a sum. Amounts are kept in millionths of a dollar, so
    // 1250000 is shown as $1.25.
    const use = kinds.some(({ read, written }) => read || written)
      ? `$${(spent(service) / 1e6).toFixed(2)} used this month.`
      : 'Without prices, nothing is ever used of it.';
    return html`<h2>What members may use</h2>
      <form method="post" action="/assistant/members" class="card model">
        <input type="hidden" name="revision" value="${revision}" />
        <div class="pair">
          <label>
            <span>For all together, $ a month</span>
            <input name="dollars" value="${dollars(monthlyMicrousd / 1e6)}" inputmode="decimal" autocomplete="off"
              ${refusal && html`class="invalid" autofocus`} />
          </label>
          <label>
            <span>To ask for</span>
            <select name="capabilities">
              ${abilities.map(
                ([value, label]) =>
                  html`<option value="${value}" ${value === capabilities && html`selected`}>${label}</option>`,
              )}
            </select>
          </label>
        </div>
        <footer>
          ${
            refusal
              ? html`<p class="field-error" role="alert">${refusal.message}</p>`
              : html`<p class="hint">${monthlyMicrousd ? use : 'With an amount here, members can ask as well.'}</p>`
          }
          <button>Save</button>
        </footer>
      </form>`;
  }

  return [
    on(get('/assistant')<{ query: { works?: string }; answer: Bytes }>(), workspaceOwnerOnPage, ({ query }) =>
      assistantPage(query),
    ),

    on(post('/assistant')<{ answer: Bytes }>(), workspaceOwnerOnPage, async (request) => {
      const form = await readForm(request);
      try {
        // Whoever empties the form takes the model and its key away.
        if (!form['address']?.trim() && !form['model']?.trim() && modelSettings(service)) {
          forgetModel(service);
          return redirect('/assistant');
        }
        const settings = readSettings(form);
        // This needs the settings first, since the stored key is only reused if no other site than
        // that of the new address has accepted it.
        const provider = providerWith(service, settings, readKey(form['key']));
        // What works stays until the new one does.
        if (!hasAnswered(service)) keepModel(service, settings, provider, false);
        // A refusal here skips the next line. A model that had answered before thus stays in use,
        // while a first attempt is already stored and can be tried again without entering the key
        // anew.
        await tryModel(provider, settings);
        // Passing true records the site of the address as the one that took the key, which
        // hasAnswered and providerWith read later.
        keepModel(service, settings, provider, true);
      } catch (error) {
        if (!(error instanceof Refusal)) throw error;
        // The typed key is blanked so that it isn't sent back within the page.
        return assistantPage({ form: { ...form, key: '' }, refusal: error });
      }
      return redirect('/assistant?works=model');
    }),

    on(post('/assistant/members')<{ answer: Bytes }>(), workspaceOwnerOnPage, async (request) => {
      const { dollars = '', capabilities, revision } = await readForm(request);
      // "12,50" becomes 12.5 and then 12500000. An empty field counts as 0, and what is no number
      // goes to readBudget as NaN.
      const monthlyMicrousd = Math.round(Number(dollars.trim().replace(',', '.')) * 1e6);
      try {
        setPool(service, readBudget({ monthlyMicrousd, capabilities: Number(capabilities) }), Number(revision));
      } catch (error) {
        const { status, message } = refusalOf(error);
        // The refusal is made anew to carry "members", which leads its message to that card.
        return assistantPage({ refusal: new Refusal(status, message, { about: 'members' }) });
      }
      return redirect('/assistant');
    }),

    ...accountPages(service, links, (entered) => assistantPage({ entered })),
  ];
}

/**
 * Grouping is off because a comma is read back as a decimal point: "1,234.50" would turn into
 * "1.234.50" and be refused. Six decimals reach down to a millionth of a dollar.
 */
const dollars = (amount: number): string =>
  amount.toLocaleString('en', { minimumFractionDigits: 2, maximumFractionDigits: 6, useGrouping: false });

/**
 * Zero becomes an empty text, so that unset prices don't unfold the details.
 */
const price = (amount: number): string => (amount ? dollars(amount) : '');

function formOf(settings: ModelSettings | undefined): Form {
  if (!settings) return {};
  const { address, model } = settings;
  const rows = kinds.flatMap(([kind]) => {
    const { model, read, written } = settings.kinds[kind];
    return [
      [`model ${kind}`, model],
      [`read ${kind}`, price(read)],
      [`written ${kind}`, price(written)],
    ];
  });
  // The key is left out, so a stored one never gets into the form.
  return { address, model, ...Object.fromEntries(rows) };
}

/**
 * The address is checked first, then the model, then the rows, and the first fault ends it: the
 * owner sees one message at a time.
 */
function readSettings(form: Form): ModelSettings {
  const text = (name: string) => form[name]?.trim() ?? '';
  const amount = (name: string) => {
    const dollars = Number(text(name).replace(',', '.'));
    // Written as a negation so that NaN is refused too, as each comparison with it is false. An
    // empty field is 0 and passes.
    if (!(dollars >= 0 && dollars <= 10_000)) throw new Refusal(400, 'Enter prices as numbers.', { about: name });
    return dollars;
  };
  // An empty model is allowed here; modelFor then falls back to the general one.
  const row = (kind: CallKind) => ({
    model: text(`model ${kind}`),
    read: amount(`read ${kind}`),
    written: amount(`written ${kind}`),
  });
  const address = readAddress(text('address'));
  if (!text('model')) throw new Refusal(400, 'Enter the name of a model.', { about: 'model' });
  return { address, model: text('model'), kinds: { main: row('main'), narrow: row('narrow'), basic: row('basic') } };
}

/** Providers show them shortened, with signs that no request can carry. */
function readKey(text = ''): string {
  const key = text.trim();
  // Printable ASCII without spaces. An empty text passes, since it means that no new key was
  // entered.
  if (!/^[!-~]*$/.test(key)) throw new Refusal(400, 'This is no whole key. Copy it again.', { about: 'key' });
  return key;
}

/** People copy it with and without its ends. */
function readAddress(text: string): string {
  const isNear = /^(localhost|\d+(\.\d+){3})(:|\/|$)/.test(text);
  const whole = /^https?:\/\//i.test(text) ? text : `http${isNear ? '' : 's'}://${text}`;
  if (!text || !URL.canParse(whole)) throw new Refusal(400, 'Enter the address of a model.', { about: 'address' });
  const { origin, pathname } = new URL(whole);
  // askModel appends "/responses" itself, so "/v1/responses/" is cut to "/v1" and a lone "/" to
  // nothing. A query or a fragment is dropped as well.
  return origin + pathname.replace(/\/*(responses)?\/*$/, '');
}
