// ChatGPT and Claude: the user's own keys, and which model answers.

import { button as openButton } from '../../../../page/dialog.ts';
import { make } from '../../../../page/elements.ts';
import { call } from '../../../../page/results.ts';
import type { Connections, Provider } from '../../requests.ts';
import { type Card, connectionRow, providerNames, type Strip, workButton } from './card.ts';
import { note } from './source-card.ts';

/**
 * Requests speak of openai where the strip speaks of chatgpt; this table joins the two names.
 */
const cards = {
  openai: { name: 'chatgpt', company: 'OpenAI', keys: 'https://platform.openai.com/api-keys' },
  anthropic: { name: 'anthropic', company: 'Anthropic', keys: 'https://console.anthropic.com/settings/keys' },
} as const;

/**
 * The card of the strip, with its model list and a way to show fresh connection news.
 */
export type KeyCard = Card & { model: HTMLSelectElement; draw(connections: Connections): void };

const field = <Input extends HTMLElement>(label: string, input: Input): HTMLElement =>
  make('label', {}, make('span', {}, label), input);

/** `refresh` reads what is connected anew, and draws both cards. */
export function keyCard(strip: Strip, provider: Provider, refresh: () => Promise<void>): KeyCard {
  const { name, company, keys } = cards[provider];
  const title = providerNames[name];
  const card = connectionRow(strip, name);
  // Stands in until the first draw, so the buttons can read it before any status has come.
  let known: Connections['providers'][Provider] = { connected: false, model: '' };
  // True once a list was loaded. From then on draw leaves the select alone, so a refresh doesn't
  // discard a choice not yet saved.
  let hasModels = false;

  const key = make('input', { type: 'password', autocomplete: 'off', placeholder: `Paste your ${company} API key` });
  key.ariaLabel = `${title} API key`;
  const model = make('select', { ariaLabel: `${title} model` });
  const custom = make('input', { placeholder: 'Custom model ID', ariaLabel: `${title} model ID` });
  const message = make('p', { role: 'status' });

  const button = (label: string, work: () => Promise<void>) => workButton(label, message, work);
  const showModels = (models: readonly { id: string; name: string }[], chosen: string): void => {
    // A select can't show a value that it has no option for. A chosen model that isn't in the
    // list, such as a custom ID, therefore gets an option of its own.
    const isMissing = chosen && !models.some(({ id }) => id === chosen);
    const all = [{ id: '', name: 'Choose a model' }, ...models, ...(isMissing ? [{ id: chosen, name: chosen }] : [])];
    model.replaceChildren(...all.map(({ id, name }) => make('option', { value: id }, name)));
    // Has to follow the new options, since replacing them loses the selection.
    model.value = chosen;
  };

  const models = button('Refresh models', async () => {
    // Read before the list is replaced: a choice in the select wins over the saved model.
    const chosen = model.value || known.model;
    // Sends the key as typed, so models can be listed before the key is saved. The key is empty
    // when the field is.
    showModels(await call(board.ai('models', { provider, key: key.value.trim() })), chosen);
    hasModels = true;
  });
  const use = button(`Use ${title}`, async () => {
    // Switches to this provider with the model last saved, not with an unsaved choice in the
    // select.
    await call(board.ai('configure', { provider, model: known.model }));
    await refresh();
  });
  const save = button(`Connect ${title}`, async () => {
    // An ID typed under Advanced wins over the select.
    const choice = { provider, key: key.value.trim(), model: custom.value.trim() || model.value };
    if (!choice.model) throw new Error('Choose a model or enter its ID in Advanced.');
    // With an empty key field only the settings change, so the model can be switched without
    // pasting the key again.
    await call(board.ai(choice.key ? 'connect' : 'configure', choice));
    // Reached only when the call succeeded, so after a failure the key is still there to try
    // again.
    key.value = '';
    await refresh();
    card.expand(false);
  });
  save.className = 'primary';
  const disconnect = button('Disconnect', async () => {
    await call(board.ai('disconnect', { provider }));
    // Must come before the refresh, or draw would keep the list loaded with the old key.
    hasModels = false;
    await refresh();
    // Set after the refresh, as the work of these buttons answers no text for workButton to show.
    message.textContent = 'Disconnected.';
  });
  // Fires when the field is left after an edit, not at each letter, and loads the models of the
  // new key.
  key.addEventListener('change', () => models.click());
  // Loads the models when a connected card is first used, so drawing the strip doesn't ask for
  // them.
  card.toggle.addEventListener('click', () => !hasModels && known.connected && models.click());

  card.body.append(
    make('h4', {}, `Connect ${title}`),
    make('p', {}, `Use ${title} as your assistant with an ${company} API key.`),
    note(`API usage is billed separately from your ${title} subscription.`),
    openButton('Get an API key ↗', () => call(board.openLink(keys)), { className: 'inline' }),
    field('API key', key),
    note('Your key is stored encrypted on this computer.'),
    field('Model', model),
    models,
    make('details', {}, make('summary', {}, 'Advanced'), custom),
    make('div', { className: 'assistant-buttons' }, use, save, disconnect),
    message,
  );

  return {
    ...card,
    model,
    // Takes the news for both providers and picks its own. The row is marked active only if this
    // provider is chosen and the assistant is connected.
    draw({ provider: active, connected, providers }) {
      known = providers[provider];
      const isActive = active === provider;
      card.linked(known.connected);
      card.row.classList.toggle('active', connected && isActive);
      card.row.title = isActive ? `${title} - active assistant` : title;
      save.textContent = known.connected ? 'Save settings' : `Connect ${title}`;
      disconnect.hidden = !known.connected;
      use.hidden = !known.connected || isActive;
      // Until a list is loaded, the select offers just the saved model beside the empty choice.
      if (!hasModels) showModels([], known.model);
    },
  };
}
