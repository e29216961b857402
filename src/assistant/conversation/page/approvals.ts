// What the assistant waits for the user to allow or to answer: a card each, between the conversation and the composer.

import { isolated } from '../../../model/isolated.ts';
import { type Fields, fields, isList } from '../../../model/reading.ts';
import { setChildren } from '../../../page/children.ts';
import { byId, make, update } from '../../../page/elements.ts';
import { type Choice, selectOf } from '../../../page/inputs.ts';
import { isMeant } from '../../../page/startle.ts';
import type { Approval } from '../requests.ts';
import { ask } from './ask.ts';
import { open } from './conversations.ts';
import { told } from './notices.ts';
import { change, conversation, state, whenChanged } from './state.ts';

type Field = HTMLInputElement | HTMLSelectElement;
type Asked = { key: string; label: string; field: Field };

/**
 * Kept by approval, so that a redraw puts back the same element with whatever has been typed into
 * it.
 */
const cards = new Map<string, HTMLElement>();

/**
 * Approvals of the open conversation, and those that belong to none, become cards. The rest are
 * reduced to one button for each conversation that waits.
 */
function draw(): void {
  const shown = state.approvals.filter(({ sessionId }) => !sessionId || sessionId === state.current);
  // A card goes only when its approval has left the state. One that is merely out of sight stays
  // here, so a half-filled answer is still there when the user returns to that conversation.
  for (const id of cards.keys()) if (!state.approvals.some((approval) => approval.id === id)) cards.delete(id);
  const wanted = shown.map((approval) => {
    const card = cards.get(approval.id) ?? cardOf(approval);
    cards.set(approval.id, card);
    return card;
  });
  // What is to be done here is one thing at a time.
  for (const [at, card] of wanted.entries())
    card.querySelector('footer > :last-child')!.classList.toggle('primary', at === 0);
  const others = state.approvals.filter((approval) => !shown.includes(approval));
  // Whatever has no session id is shown above, so these all have one. Three approvals of one
  // conversation give one button.
  const ways = [...new Set(others.map(({ sessionId }) => sessionId!))].map(wayTo);
  byId('approvals').hidden = !wanted.length && !ways.length;
  setChildren(byId('approvals'), [...wanted, ...ways]);
}

/** To another conversation that waits. */
function wayTo(id: string): HTMLElement {
  const way =
    ways.get(id) ?? make('button', { type: 'button', className: 'waits', onclick: () => void told(open)(id) });
  ways.set(id, way);
  // The button is reused but the title may have changed, so the text is set at each draw.
  update(way, { textContent: `“${isolated(conversation(id)?.title ?? '')}” needs your input` });
  return way;
}
/**
 * The list in draw has the same name but is its own. This map keeps the buttons between draws.
 */
const ways = new Map<string, HTMLButtonElement>();

function cardOf({ id, title, board, kind, details }: Approval): HTMLElement {
  // The time at which the card was made, not last displayed. Each click is held against it by
  // isMeant before it counts.
  const shown = performance.now();
  const given = fields(details);
  // Questions and the properties of a requested form end up in one list, so they are drawn and
  // answered alike. For `toolInput` the questions are left out and appear only in the details.
  const questions = kind === 'toolInput' ? [] : records(given['questions']).map(questionOf);
  const form = kind === 'elicitation' ? Object.entries(fields(fields(given['requestedSchema'])['properties'])) : [];
  const asked = [...questions, ...form.map(([key, property]) => propertyOf(key, fields(property)))];

  // The button is off while the answer is on its way, so a second click can't send it twice. If
  // sending fails it comes back on, and the error is passed on to `told`.
  const answer = (button: HTMLButtonElement, allow: boolean) => async () => {
    button.disabled = true;
    try {
      const answers = Object.fromEntries(asked.map(({ key, field }) => [key, givenIn(field)]));
      await ask('approval', { id, allow, answers });
      // The list is read after the wait, so approvals that arrived meanwhile are kept.
      change({ approvals: state.approvals.filter((approval) => approval.id !== id) });
    } catch (error) {
      button.disabled = false;
      throw error;
    }
  };
  const button = (label: string, allow: boolean): HTMLButtonElement => {
    const element = make('button', { type: 'button' }, label);
    const give = told(answer(element, allow));
    element.addEventListener('click', (event) => isMeant(event, shown) && give());
    return element;
  };
  // Draw marks the last button of the first card as primary, so the one that allows or sends has
  // to stay last.
  const buttons = questions.length
    ? [button('Send answer', true)]
    : [button('Decline', false), button('Allow once', true)];

  // The parameters of the tool are shown if the details carry them, otherwise the details as a
  // whole. JSON.stringify gives undefined for undefined, hence the empty text at the end.
  return make(
    'section',
    { className: 'approval', ariaLabel: title },
    make('strong', { dir: 'auto' }, title),
    ...(board ? [make('span', { className: 'board' }, `On the board “${isolated(board)}”`)] : []),
    make('pre', { tabIndex: 0 }, JSON.stringify(fields(given['_meta'])['tool_params'] ?? details, null, 2) ?? ''),
    ...asked.map(({ label, field }) => make('label', {}, make('span', { dir: 'auto' }, label), field)),
    make('footer', {}, ...buttons),
  );
}

const records = (list: unknown): Fields[] => (isList(list) ? list.map(fields) : []);

function questionOf({ id, question, options }: Fields): Asked {
  const labels = records(options).map(({ label }): Choice => [String(label), String(label)]);
  // Without options the user writes freely. With them, the first entry has an empty value, so a
  // question left alone is sent as an empty text and not as the first option.
  const field = labels.length
    ? selectOf([['', 'Choose an answer…'], ...labels])
    : make('input', { type: 'text', autocomplete: 'off', placeholder: 'Your answer' });
  return { key: String(id), label: String(question), field };
}

function propertyOf(key: string, { type, title, description, enum: values, default: standard }: Fields): Asked {
  // An empty title falls through to the description, and an empty description to the key.
  const label = String(title || description || key);
  // Compared with undefined and null and not by truth, so that a default of 0 or false is kept, as
  // “0” or “false”.
  const value = standard === undefined || standard === null ? '' : String(standard);
  if (isList(values))
    return {
      key,
      label,
      field: selectOf(
        values.map((each): Choice => [String(each), String(each)]),
        value,
      ),
    };
  // Only a real true ticks the box; the text “true” doesn't.
  if (type === 'boolean') return { key, label, field: make('input', { type: 'checkbox', checked: standard === true }) };
  const isNumber = type === 'integer' || type === 'number';
  // With a step of “any” a number field takes decimals such as 2.5, which the default step of 1
  // would call invalid.
  return {
    key,
    label,
    field: make('input', { type: isNumber ? 'number' : 'text', autocomplete: 'off', step: 'any', value }),
  };
}

/**
 * A checkbox gives true or false, everything else text: a 12 in a number field is sent as “12”.
 */
const givenIn = (field: Field): string | boolean =>
  field instanceof HTMLInputElement && field.type === 'checkbox' ? field.checked : field.value;

export const installApprovals = (): void => whenChanged(draw);
