// Controls that the page holds and never shows: the Codex tool and the user's own key as ways to a model, and shortcuts
// for what stands in the settings.

import { fields, isText } from '../../../../model/reading.ts';
import { byId } from '../../../../page/elements.ts';
import { fillSelect } from '../../../../page/inputs.ts';
import { ask } from '../ask.ts';
import { refreshConnections } from '../connections.ts';
import { told } from '../notices.ts';
import { change, state, whenChanged } from '../state.ts';
import { changeApproval, openSettings } from './dialog.ts';
import { setError, toldThere } from './error.ts';

const selectById = (id: string): HTMLSelectElement => byId<HTMLSelectElement>(id);
const inputById = (id: string): HTMLInputElement => byId<HTMLInputElement>(id);

function draw(): void {
  const { connection, preferences } = state;
  const { allowance, allowanceError } = connection;
  // Without an allowance all of these fall to their defaults, which reads "Setup pending" and
  // leaves the meter empty.
  const { configured = false, unlimited = false, remainingPercent = 0 } = allowance ?? {};
  const left = unlimited ? 'Owner · unlimited' : `${remainingPercent}% left`;
  byId('allowanceLeft').textContent = allowanceError ? 'Unavailable' : configured ? left : 'Setup pending';
  // Each block stands for 20 percent and is filled as soon as anything of its share is left: at 45
  // the first three are (45 is above 0, 20 and 40), at 0 none. An owner without a cap has all of
  // them filled.
  for (const [at, block] of [...byId('allowanceMeter').children].entries())
    block.classList.toggle('filled', configured && (unlimited || remainingPercent > at * 20));
  selectById('quickApproval').value = preferences.approvalMode;
  selectById('provider').value = preferences.provider || 'openai';
}

/** What came of it stands in the settings. */
const saying = (done: string, work: () => Promise<unknown>) =>
  toldThere(async () => {
    // If the work fails, `done` is never said; `toldThere` puts the failure in the same place.
    await work();
    setError(done);
  });

/**
 * Saves a key with its model, or disconnects the provider, depending on `more`. The steps after
 * the request run only once the core has taken it.
 */
async function configure(more: { key: string; model: string } | { disconnect: true }): Promise<void> {
  const provider = selectById('keyProvider').value;
  await ask('configure', { provider, ...more });
  // Emptied after the request and not before, so that a key that was refused can be corrected and
  // sent again.
  inputById('key').value = '';
  // Setting the value from here fires no "change", so no preference is sent. The next `draw`
  // writes the stored provider into the list again.
  selectById('provider').value = provider;
  await refreshConnections();
}

async function choose(): Promise<void> {
  const choice = { model: selectById('model').value, effort: selectById('effort').value };
  // The choices are sent as a whole, so the ones already there are copied and just the entry of
  // the chosen provider is replaced, for example "chat:openai".
  const choices = { ...fields(state.preferences.choices), [`chat:${selectById('provider').value}`]: choice };
  change({ preferences: await ask('preferences', { choices }) });
}

export function installUnshown(): void {
  const approvals = [
    ['automatic', 'Automatic approval'],
    ['ask', 'Ask first'],
  ] as const;
  // As in the settings dialog, the options have to be there before `draw` selects one.
  fillSelect(selectById('quickApproval'), approvals, 'automatic');
  for (const id of ['provider', 'keyProvider']) fillSelect(selectById(id), [['openai', 'OpenAI']], 'openai');
  whenChanged(draw);
  // Goes through the same `changeApproval` as the list in the settings. Both lists are drawn from
  // the same preference and so stay alike.
  selectById('quickApproval').addEventListener('change', () => told(changeApproval)(selectById('quickApproval').value));
  for (const id of ['allowance', 'connectChat']) byId(id).addEventListener('click', openSettings);
  selectById('provider').onchange = told(async () =>
    change({ preferences: await ask('preferences', { provider: selectById('provider').value }) }),
  );
  for (const id of ['model', 'effort']) byId(id).addEventListener('change', told(choose));
  // Suggests the model that the state has for this provider. Anything but text leaves the field
  // empty.
  selectById('keyProvider').addEventListener('change', () => {
    const model = state.chat[selectById('keyProvider').value]?.model;
    inputById('keyModel').value = isText(model) ? model : '';
  });
  for (const button of document.querySelectorAll<HTMLElement>('.codex-signin'))
    button.onclick = saying('Complete Codex sign-in, then refresh connections.', () => ask('codex-signin', {}));
  byId('saveKey').onclick = saying('Key saved.', () =>
    configure({ key: inputById('key').value, model: inputById('keyModel').value }),
  );
  // The empty text hides the line in the settings, so an earlier "Key saved." goes away with the
  // key.
  byId('disconnectKey').onclick = saying('', () => configure({ disconnect: true }));
}
